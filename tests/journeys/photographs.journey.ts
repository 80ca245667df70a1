/*
 * Switches the map between drawing and aerial photographs, first through the button of the booking
 * page and then directly on a scene on a test bench. The button tests read its accessible name,
 * description and pressed state, which tell what is being shown. The bench test compares the order
 * of the map's layers before, during and after.
 */
import {openBench} from './map-bench.ts';
import {expect, test} from './service.ts';

test.setTimeout(120_000);

test('the booking map changes to photographs and back', async ({page, context, signIn, consoleProblems}) => {
  await context.grantPermissions(['geolocation']);
  await context.setGeolocation({latitude: 42.1437, longitude: 24.7496, accuracy: 12});
  await signIn(page);
  await page.goto('/');
  const button = page.locator('#passenger-map-satellite');
  await expect(button).toHaveAccessibleName('Сателитна карта в 2D', {timeout: 20_000});
  await button.tap();
  await expect(button).toHaveAccessibleDescription('Ортофото · МЗХ', {timeout: 20_000});
  await button.tap();
  await expect(button).toHaveAttribute('aria-pressed', 'false');
  expect(consoleProblems).toEqual([]);
});

test('photographs that are switched on without a connection come with it', async ({page, context, signIn}) => {
  await context.grantPermissions(['geolocation']);
  await context.setGeolocation({latitude: 42.1437, longitude: 24.7496, accuracy: 12});
  await signIn(page);
  await page.goto('/');
  const button = page.locator('#passenger-map-satellite');
  await expect(button).toHaveAccessibleName('Сателитна карта в 2D', {timeout: 20_000});
  await button.tap(); // their script has to be there
  await expect(button).toHaveAccessibleDescription('Ортофото · МЗХ', {timeout: 20_000});
  await button.tap();

  // The first round with a connection has loaded what the switch needs, so this tap tests the
  // missing pictures alone.
  await context.setOffline(true);
  await button.tap();
  await expect(button).toHaveAccessibleDescription(/^(Няма снимка офлайн|Sentinel-2 · общ изглед)$/);
  // No tap follows: the photographs have to arrive by themselves once the connection is back.
  await context.setOffline(false);
  await expect(button).toHaveAccessibleDescription('Ортофото · МЗХ', {timeout: 20_000});
});

test('photographs cover the streets, and neither a name nor the route', async ({page, consoleProblems}) => {
  await page.setViewportSize({width: 300, height: 420});
  await openBench(page, consoleProblems);
  const {before, shown, after} = await page.evaluate(async () => {
    const {open, still} = bench;
    const scene = open({displayMode: '2d', zoom: 16});
    await still(scene);
    const map = scene.getMap();
    // The layer order runs from the bottom up, so a later place in the list means drawn on top.
    const look = () => ({layers: map?.getLayersOrder() ?? [], most: map?.getMaxZoom()});
    const before = look();
    await scene.setSatellite(true);
    await still(scene);
    const shown = look();
    scene.setSatellite(false);
    return {before, shown, after: look()};
  });
  // Splits the list at the topmost photograph layer. Roads and buildings belong below it, while
  // names and journey lines belong above: street-names or journey-route-line in the lower part
  // would be hidden.
  const photographs = shown.layers.lastIndexOf('satellite-orthophoto');
  const below = shown.layers.slice(0, photographs);
  expect(below).toEqual(expect.arrayContaining(['roads', 'building-flat', 'satellite-background']));
  expect(below.filter(id => /names|^journey/.test(id))).toEqual([]);
  expect(shown.layers.slice(photographs)).toEqual(
    expect.arrayContaining(['flat-river-names', 'street-names', 'journey-completed-line', 'journey-route-line']),
  );
  expect(after).toEqual(before);
  expect(consoleProblems).toEqual([]);
});
