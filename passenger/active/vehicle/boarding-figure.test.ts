/*
 * Takes the figure's place at both ends of its walk and holds it against the door that
 * splitDoorTriangle finds.
 */
import {expect, test} from 'vitest';
import {splitDoorTriangle} from '../../boarding-door/boarding-door.ts';
import {BoardingFigure} from './boarding-figure.ts';

test('the passenger walks up to the side on which the car opens its door', () => {
  const figure = new BoardingFigure();
  const at = (progress: number) => {
    figure.show({kind: 'boarding', progress, active: true});
    return figure.position.x;
  };
  const [start, end] = [at(0), at(1)];
  expect(Math.abs(end)).toBeLessThan(Math.abs(start));
  // The triangle gets its x, -1.65, from the walk's start, which ties figure and door to one side.
  const besideDoor = [0.6, 0.7, 0.8].map(y => [start, y, -0.6] as const);
  expect(splitDoorTriangle(besideDoor).door).toHaveLength(1);
});
