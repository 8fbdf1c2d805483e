/*
 * Checks reading, writing and converting of colours, mostly by comparing hex text, which hides
 * tiny differences between decimals. Only the pure functions are covered; nothing here needs a
 * canvas.
 */
import { expect, test } from 'vitest';
import { hsvToRgb, oklchToRgb, rgbaToHex, rgbToHsl, rgbToHsv, rgbToOklch } from './color-model.ts';
import { buildColorValue, parseColorString } from './color-text.ts';

// The rows hold the edge cases: five or seven digits are refused, channels out of range are
// clamped, and 50% of red counts as 50, which is 32 in hex.
test.each([
  { text: 'fff', hex: '#ffffff' },
  { text: ' #F80c ', hex: '#ff8800cc' },
  { text: '#80808080', hex: '#80808080' },
  { text: '#12345', hex: undefined },
  { text: '1234567', hex: undefined },
  { text: '', hex: undefined },
  { text: 'RGB( 255 0 0 / 50%)', hex: '#ff000080' },
  { text: 'rgba(300, -5, 0)', hex: '#ff0000' },
  { text: 'rgb(50%, 0, 0)', hex: '#320000' },
  { text: 'rgb(1, 2)', hex: undefined },
  { text: 'rgb(1, 2, x)', hex: undefined },
  { text: 'rgb(1, 2, 3, x)', hex: undefined },
  { text: 'hsl(120, 100%, 50%)', hex: '#00ff00' },
  { text: 'hsl(-240deg 1 0.5)', hex: '#00ff00' },
  { text: 'hsl(Infinity 1 0.5)', hex: undefined },
  { text: 'oklch(62.8% 0.258 29.2 / 0.5)', hex: '#ff000080' },
  { text: 'oklcha(62.8% 0.258 29.2)', hex: undefined },
  { text: 'constructor(1, 2, 3)', hex: undefined },
])('"$text" is $hex', ({ text, hex }) => {
  const color = parseColorString(text);
  // Unreadable text passes its undefined through to the comparison.
  expect(color && rgbaToHex(color)).toBe(hex);
});

test.each([
  {
    text: '#6B97FF',
    hex: '#6b97ff',
    rgb: 'rgb(107, 151, 255)',
    hsl: 'hsl(222, 100%, 71%)',
    oklch: 'oklch(69.3% 0.161 265.2)',
  },
  {
    text: 'rgb(255 0 0 / 0.5)',
    hex: '#ff000080',
    rgb: 'rgba(255, 0, 0, 0.5)',
    hsl: 'hsla(0, 100%, 50%, 0.5)',
    oklch: 'oklch(62.8% 0.258 29.2 / 0.5)',
  },
])('$text is written in four ways', ({ text, ...written }) => {
  const color = parseColorString(text)!;
  // The builder takes HSV, so the expected texts also depend on this conversion being undone
  // exactly enough.
  const { h, s, v } = rgbToHsv(color);
  expect(buildColorValue(h, s, v, color.a)).toMatchObject(written);
});

test('colours come back from each model as they went', () => {
  // Steps of 30 degrees meet both the start and the middle of each sixth of the colour circle.
  // Saturation stays above 0, as a grey would have no hue to compare.
  for (let hue = 0; hue < 360; hue += 30) {
    const color = hsvToRgb(hue, 0.6, 0.8);
    expect(rgbToHsv(color).h).toBeCloseTo(hue);
    expect(rgbToHsl(color).h).toBeCloseTo(hue);
    const { l, c, h } = rgbToOklch(color);
    expect(rgbaToHex(oklchToRgb(l, c, h))).toBe(rgbaToHex(color));
  }
});
