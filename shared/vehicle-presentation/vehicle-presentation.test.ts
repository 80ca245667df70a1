// @vitest-environment happy-dom
import {expect, test} from 'vitest';
import {createVehiclePresentation} from './vehicle-presentation.ts';

/**
 * All tests can share it, since it keeps nothing but the registry's frozen answers.
 */
const cars = createVehiclePresentation();

// A written make outweighs the model: a Toyota Ioniq loses its model and borrows the Corolla. An
// Ioniq 5 is no fleet model and gets the Ioniq only through its make. The Auris is recognised but
// has no entry, so the Corolla may stand for it while the picture's text doesn't name it.
test.each([
  // typed by the operator          drawn as          match      recognised  company  named
  ['хюндай', 'айоник', 'hyundai-ioniq', 'model', 'ioniq', true, true],
  ['Hyndai', 'aionik', 'hyundai-ioniq', 'model', 'ioniq', true, true],
  ['Hyundai', 'IONIQ Hybrid', 'hyundai-ioniq', 'model', 'ioniq', true, true],
  ['Hyundai', 'Ioniq Electric', 'hyundai-ioniq', 'model', 'ioniq', false, true],
  ['Hyundai', 'Ioniq 5', 'hyundai-ioniq', 'make', null, false, false],
  ['Hyundai', 'i30', 'hyundai-ioniq', 'make', null, false, false],
  ['Toyota', 'Ioniq', 'toyota-corolla', 'make', null, false, false],
  ['ТОЙОТА', 'КОРОЛА', 'toyota-corolla', 'model', 'corolla', true, true],
  ['Toyota', 'Auris', 'toyota-corolla', 'make', 'auris', true, false],
  ['', 'Приус', 'toyota-corolla', 'make', 'prius', true, false],
  ['', 'Yaris', 'toyota-corolla', 'make', null, false, false],
  ['', 'Kona', 'hyundai-ioniq', 'make', null, false, false],
  ['Skoda', 'Octavia', 'hyundai-ioniq', 'default', null, false, false],
])('%s %s is drawn as %s by its %s', (make, model, key, match, recognized, company, named) => {
  const car = {make, model};
  expect(cars.vehicleModel(car)).toMatchObject({key, match, recognized, exact: match === 'model'});
  // No company car is null, which the optional key turns into undefined.
  expect(cars.companyVehicleModel(car)?.key).toBe(company ? key : undefined);
  expect(cars.vehicleImageAlt(car).startsWith('Острелно такси')).toBe(named);
});

// The Cyrillic й folds to i, so the make comes out as toiota, a spelling the make's pattern has to
// allow.
test('the text folds to Latin words', () => {
  expect(cars.vehicleText({make: 'ТОЙОТА', model: 'КОРОЛА'})).toBe('toiota korola');
  expect(cars.vehicleText(' Hyundai-i30 ')).toBe('hyundai i30');
});

// Green has to come first and be a word of its own; only white may follow, and only after a
// separator. Blank text counts as unrecorded, but a value that isn't text, such as 0, does not.
test.each([
  {inLivery: true, colours: [undefined, null, '', '  ', 'Зелен', 'зелено-бяло', 'GREEN / white', 'зелена и бяла']},
  {inLivery: false, colours: ['бяло-зелено', 'светлозелен', 'light green', 'зелени и сиви', 0, 'зеленибяла']},
])('colours that count as the company’s: $inLivery', ({inLivery, colours}) => {
  for (const color of colours) {
    const car = {make: 'Toyota', model: 'Corolla', color: color as string};
    // The colour stands on both sides only so that a failure tells which one it was.
    expect([color, cars.companyVehicleModel(car) !== null]).toEqual([color, inLivery]);
  }
});

test('a car without a description shows no picture', () => {
  const picture = document.createElement('img');
  for (const car of [null, {}, {make: null, model: 7} as unknown as {model: string}]) {
    expect(cars.paintVehicleImage(picture, car)).toBeNull();
    expect(cars.companyVehicleModel(car)).toBeNull();
    expect(picture.hidden).toBe(true);
  }
  // vehicleModel always answers, with the first entry if need be, whereas the painting above asks
  // for a description first.
  expect(cars.vehicleModel(null)).toMatchObject({key: 'hyundai-ioniq', match: 'default'});
  expect(['null', 'NULL  undefined', ' Corolla '].map(model => cars.modelLabel({model}))).toEqual(['', '', 'Corolla']);
});

test('a picture that already shows the car is not loaded again', () => {
  const picture = document.createElement('img');
  picture.src = 'https://taxi.example/models/passenger-toyota-corolla-preview.png?v=1';
  const car = {make: 'Toyota', model: 'Corolla'};
  // Both spellings resolve to the same key, match and model, so the registry returns the identical
  // object.
  expect(cars.paintVehicleImage(picture, car)).toBe(cars.vehicleModel('тойота корола'));
  expect([picture.src.endsWith('?v=1'), picture.alt]).toEqual([true, 'Острелно такси Corolla']);
  // Without describe only the source changes, and the text still names the car before.
  cars.paintVehicleImage(picture, {model: 'Ioniq'}, {describe: false});
  expect([picture.src, picture.alt]).toEqual([
    expect.stringContaining('/models/passenger-hyundai-preview.png'),
    'Острелно такси Corolla',
  ]);
});

test('a picture that could not be fetched shows no frame, and is asked for anew', () => {
  const picture = document.createElement('img');
  cars.paintVehicleImage(picture, {model: 'Ioniq'});
  // The handler must remove the source as well as hide the picture: if the address stayed, the
  // next painting would take the car for already shown and never ask again.
  picture.dispatchEvent(new Event('error'));
  expect([picture.hidden, picture.hasAttribute('src')]).toEqual([true, false]);
  cars.paintVehicleImage(picture, {model: 'Ioniq'});
  expect([picture.hidden, picture.hasAttribute('src')]).toEqual([false, true]);
});

test('a registry needs an entry with assets', () => {
  expect(() => cars.createModelRegistry([])).toThrow('A model registry needs at least one entry with assets.');
});
