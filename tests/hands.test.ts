/*
 * Records the pointer events behind the kit's gestures on one shared canvas page, checking that a
 * click imitates a hand and that a gesture is rejected when the view moves under it. The page is
 * reset before each test.
 */
import { beforeEach, expect, test } from 'vitest';
import { openCanvas } from './kit/open-canvas.ts';

const { page, reset, ...opened } = await openCanvas('canvas=states&view=80,80,0.5');
beforeEach(reset);

const card = () => opened.card('image-empty').getByTestId('canvas-node-card');

test('tests press as a person does: from elsewhere, for a moment, and not quite steadily', async () => {
  // Undeclared, seen becomes a global of the page that the later script can read; capturing
  // records events before handlers further in could stop them.
  await page.evaluate(`
    seen = [];
    for (const type of ['pointermove', 'pointerdown', 'pointerup'])
      addEventListener(type, (event) => seen.push(event), { capture: true });
  `);
  await card().click();
  const press = await page.evaluate<object>(`(() => {
    const [down, up] = ['pointerdown', 'pointerup'].map((type) => seen.find((one) => one.type === type));
    return {
      comesFromElsewhere: seen[0].type === 'pointermove' && seen[0].clientX !== down.clientX,
      takesMoment: up.timeStamp - down.timeStamp > 50,
      drift: up.clientX - down.clientX,
    };
  })()`);
  expect(press).toEqual({ comesFromElsewhere: true, takesMoment: true, drift: 1 });
});

test.each<[string, () => Promise<unknown>]>([
  ['press', () => card().click()],
  ['double click', () => card().dblclick()],
  ['right click', () => card().click({ button: 'right' })],
  [
    'drag',
    () =>
      card().dragTo(card(), {
        sourcePosition: { x: 20, y: 20 },
        targetPosition: { x: 150, y: 70 },
      }),
  ],
])('a %s that carries the view away fails its test', async (_, deed) => {
  // Fires at the first release and then removes itself, so a double click has its view moved
  // between its two presses.
  await page.evaluate(`
    const moveAway = () => canvas.edit({ kind: 'viewport', viewport: { x: 0, y: 0, zoom: 0.5 } });
    addEventListener('pointerup', moveAway, { once: true });
  `);
  await expect(deed()).rejects.toThrow('the view moved');
});
