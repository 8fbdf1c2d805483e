/*
 * Builds CSS cursors from small SVG pictures held in data URLs. The brush and eraser cursors are
 * made for a given diameter, while the select and text cursors are built once, when the module
 * loads.
 */
import { clamp } from '../../../shared/clamp.ts';

const cursor = (
  picture: string,
  size: [number, number],
  spot: [number, number],
  instead: string,
) => {
  const [width, height] = size;
  // The markup is encoded as a whole below, since a bare `#` from a colour would end the data of
  // the URL.
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${picture}</svg>`;
  return `url("data:image/svg+xml,${encodeURIComponent(svg)}") ${spot.join(' ')}, ${instead}`;
};

/**
 * The picture is 2px larger than the disc, which leaves 1px around it for the outline. A brush of
 * 10 gives a 12px picture with its middle at 6 and a radius of 4.5.
 */
function disc(diameter: number, look: string, inset: number, instead: string) {
  const size = clamp(Math.round(diameter), 1, 128);
  const middle = (size + 2) / 2;
  const radius = Math.max(0.5, (size - inset) / 2);
  const circle = `<circle cx="${middle}" cy="${middle}" r="${radius}" ${look}/>`;
  return cursor(circle, [size + 2, size + 2], [middle, middle], instead);
}

export const brushCursor = (color: string, diameter: number) => {
  // Drops quotes and angle brackets, which could end the attribute. If nothing is left, the disc
  // is white.
  const fill = color.replace(/[^\w#(),.%\s-]/g, '') || '#ffffff';
  return disc(diameter, `fill="${fill}" stroke="#0a0a0a"`, 1, 'crosshair');
};

export const eraserCursor = (diameter: number) =>
  disc(diameter, 'fill="rgba(255,255,255,0.5)" stroke="rgba(0,0,0,0.35)"', 0, 'cell');

const lines = (path: string, color: string, width: number) =>
  `<path d="${path}" fill="none" stroke="${color}" stroke-width="${width}" stroke-linecap="round"/>`;

const PLUS = 'M12 4v16M4 12h16';
/**
 * The wide dark stroke lies under the narrow light one, so the plus shows on light and dark
 * pictures.
 */
export const selectCursor = cursor(
  lines(PLUS, '#18181b', 4) + lines(PLUS, '#d4d4d8', 2),
  [24, 24],
  [12, 12],
  'crosshair',
);

const BEAM = 'M6 3q4 0 4 3v12q0 3 -4 3M14 3q-4 0 -4 3v12q0 3 4 3';
export const textCursor = cursor(
  lines(BEAM, 'rgba(0,0,0,0.55)', 4) + lines(BEAM, '#fafafa', 1.5),
  [20, 24],
  [10, 12],
  'text',
);
