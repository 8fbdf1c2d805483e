/*
 * Checks the geometry of the coachmark with plain numbers, without a DOM. The table runs each
 * target through the order used on screen: it is fitted first, and the fitted rectangle then gives
 * both the frame and the place of the card. The later tests call `placeCoachmarkCard` directly,
 * for a missing target and for a second rectangle to keep in sight.
 */
import { expect, test } from 'vitest';
import { fitSpotlightTarget, padSpotlightRect, placeCoachmarkCard, type Rect } from './geometry.ts';

const VIEW = { width: 1280, height: 800 };
/**
 * With a margin of 16, this card's left edge may lie from 16 to 904 in `VIEW`, and its top from 16
 * to 514.
 */
const CARD = { width: 360, height: 270 };
/**
 * The order is top before left, so the vertical position comes first.
 */
const rect = (top: number, left: number, width: number, height: number): Rect => ({
  top,
  left,
  width,
  height,
});

// In the case that fills the window, the width is cut to 1280 - 360 - 32 - 16 = 872, and the frame
// lies 8 inside it, so 856. The card would start at 40 + 872 + 16 = 928, which is out of view, as
// are the other sides. The right has the most room, so the card is moved back to 904.
test.each([
  {
    what: 'a button gets a narrow frame and the card on its right',
    target: rect(100, 100, 40, 40),
    spotlight: rect(94, 94, 52, 52),
    card: { left: 156, top: 100 },
  },
  {
    what: 'a target in a corner is framed inside',
    target: rect(0, 0, 200, 100),
    spotlight: rect(8, 8, 184, 84),
    card: { left: 216, top: 16 },
  },
  {
    what: 'a target that fills the window is cut',
    target: rect(20, 40, 1200, 760),
    spotlight: rect(28, 48, 856, 744),
    card: { left: 904, top: 20 },
  },
  {
    what: 'at the right edge the card stands on the left',
    target: rect(10, 1220, 40, 40),
    spotlight: rect(4, 1214, 52, 52),
    card: { left: 844, top: 16 },
  },
  {
    what: 'near one edge the frame takes only the room that there is',
    target: rect(300, 3, 300, 200),
    spotlight: rect(297, 0, 306, 206),
    card: { left: 319, top: 300 },
  },
  {
    what: 'below a wide target',
    target: rect(40.4, 200, 900, 200),
    spotlight: rect(32, 192, 916, 216),
    card: { left: 200, top: 256.4 },
  },
  {
    what: 'above a wide target at the lower edge',
    target: rect(560, 200, 900, 200),
    spotlight: rect(552, 192, 916, 216),
    card: { left: 200, top: 274 },
  },
  {
    what: 'a narrow window has room for a large target only above the card',
    view: { width: 500, height: 800 },
    target: rect(0, 0, 500, 800),
    spotlight: rect(24, 24, 452, 466),
    card: { left: 16, top: 514 },
  },
  {
    what: 'a small window is shared as well as it can be',
    view: { width: 500, height: 400 },
    target: rect(0, 0, 500, 400),
    spotlight: rect(24, 24, 452, 164),
    card: { left: 16, top: 114 },
  },
])('$what', ({ view = VIEW, target, spotlight, card }) => {
  const fitted = fitSpotlightTarget(target, view, CARD)!;
  expect(padSpotlightRect(fitted, view)).toEqual(spotlight);
  expect(placeCoachmarkCard(fitted, view, CARD)).toEqual(card);
});

test('without a target the card is in the middle, and in view even when it is too large', () => {
  expect(placeCoachmarkCard(undefined, VIEW, CARD)).toEqual({ left: 460, top: 265 });
  // The largest left position would be 300 - 360 - 16 = -76, below the margin; the lower limit
  // wins and gives 16.
  const tiny = { width: 300, height: 200 };
  expect(placeCoachmarkCard(undefined, tiny, CARD)).toEqual({ left: 16, top: 16 });
});

test('the card leaves in sight what belongs to the target', () => {
  const send = rect(740, 1180, 80, 36);
  const words = rect(650, 850, 410, 80);
  // There is no room on the right, so the card goes left: 1180 - 16 - 360 = 804. That would cover
  // `words`, which the next call prevents by measuring from the rectangle around both.
  expect(placeCoachmarkCard(send, VIEW, CARD).left).toBe(804);
  expect(placeCoachmarkCard(send, VIEW, CARD, words).left).toBe(850 - 16 - 360);
});

test('in an enlarged window without room for all, the card leaves in sight what is to be pressed', () => {
  const view = { width: 550, height: 350 };
  const entry = rect(221, 207, 208, 30);
  const picture = rect(88, 200, 210, 118);
  // No side of both together has room. Above `entry` alone the top is 221 - 16 - 178 = 27, so the
  // card ends at 205.
  const { top } = placeCoachmarkCard(entry, view, { width: 360, height: 178 }, picture);
  expect(top + 178).toBeLessThanOrEqual(entry.top);

  const panel = rect(0, 110, 440, 350);
  const agree = rect(294, 148, 365, 44);
  // The panel leaves no room on any side, so `agree` decides: 294 - 16 - 178 = 100.
  const place = placeCoachmarkCard(panel, view, { width: 360, height: 178 }, agree);
  expect(place.top + 178).toBeLessThanOrEqual(agree.top);
});
