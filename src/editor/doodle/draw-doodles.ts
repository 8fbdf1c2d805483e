import type { DoodleObject, DoodleStroke, DoodleText, PenPoint } from '../model/doodles.ts';
import type { Size } from '../model/geometry.ts';
import { curveOf, isCurved } from './stroke-curve.ts';
import {
  LINE_STEP,
  outlineOf,
  paddingOf,
  TEXT_FONT_STACKS,
  TEXT_OUTLINE_COLOR,
} from './text-style.ts';

type Context = CanvasRenderingContext2D | OffscreenCanvasRenderingContext2D;

/**
 * Draws an object on a picture of this size. The context may be turned, mirrored and scaled. The editor
 * and the saved picture both use these functions, so that they look the same.
 */
export function drawDoodleObject(
  context: Context,
  object: DoodleObject,
  width: number,
  height: number,
) {
  if (object.kind === 'text') drawTextObject(context, object, width, height);
  else drawStroke(context, object, width, height);
}

/**
 * Draws the new points of a stroke that has grown. Answers false when all of it has to be drawn again.
 */
export function drawStrokeGrowth(
  context: Context,
  stroke: DoodleObject,
  before: DoodleObject,
  { width, height }: Size,
) {
  if (stroke.kind !== 'stroke' || before.kind !== 'stroke' || stroke.id !== before.id) return false;
  const known = before.points.length;
  const hasGrown =
    stroke.color === before.color &&
    known > 0 &&
    stroke.points[known - 1] === before.points[known - 1];
  if (!hasGrown || isCurved(stroke) || !OPAQUE_COLOR.test(stroke.color)) return false;
  const added = stroke.points.slice(known - 1);
  if (added.length > 1) drawStroke(context, { ...stroke, points: added }, width, height);
  return true;
}

/** Erases the strokes from the context's picture. */
export function drawPixelErasures(
  context: Context,
  strokes: readonly DoodleStroke[],
  width: number,
  height: number,
) {
  context.save();
  context.globalCompositeOperation = 'destination-out';
  for (const stroke of strokes) drawStroke(context, stroke, width, height);
  context.restore();
}

function drawStroke(context: Context, stroke: DoodleStroke, width: number, height: number) {
  if (stroke.points.length === 0) return;
  const longerSide = Math.max(width, height);
  const at = ({ x, y }: PenPoint) => [x * width, y * height] as const;
  context.save();
  context.strokeStyle = context.fillStyle = stroke.color;
  context.lineCap = context.lineJoin = 'round';
  if (isCurved(stroke)) {
    const { start, bends, end } = curveOf(stroke);
    context.beginPath();
    context.moveTo(...at(start));
    for (const { control, end } of bends) context.quadraticCurveTo(...at(control), ...at(end));
    context.lineTo(...at(end));
    context.lineWidth = stroke.size * longerSide;
    context.stroke();
  } else {
    // One path makes the colour even where the stroke crosses itself, but its time grows with the square
    // of its length.
    const isOpaque = context.globalAlpha === 1 && OPAQUE_COLOR.test(stroke.color);
    context.beginPath();
    stroke.points.forEach((point, index) => {
      const before = stroke.points[index - 1] ?? point;
      if (before === point && stroke.points.length > 1) return;
      const radius = ((before.width + point.width) / 4) * longerSide;
      addRoundedLine(context, at(before), at(point), radius);
      if (!isOpaque || index % PIECES_AT_ONCE > 0) return;
      context.fill();
      context.beginPath();
    });
    context.fill();
  }
  context.restore();
}

/** Fills so many pieces of an opaque stroke together. With fewer or with more, it takes twice as long. */
const PIECES_AT_ONCE = 8;

const OPAQUE_COLOR = /^#([\da-f]{3}|[\da-f]{6})$/i;

type Place = readonly [x: number, y: number];

function addRoundedLine(context: Context, from: Place, to: Place, radius: number) {
  const across = Math.atan2(to[1] - from[1], to[0] - from[0]) + Math.PI / 2;
  context.moveTo(from[0] + radius * Math.cos(across), from[1] + radius * Math.sin(across));
  context.arc(...from, radius, across, across + Math.PI);
  context.arc(...to, radius, across + Math.PI, across + 2 * Math.PI);
  context.closePath();
}

/**
 * Text is always drawn in this size and then scaled: in other sizes, the browser spaces letters
 * differently.
 */
const FONT_PX = 100;

function drawTextObject(context: Context, text: DoodleText, width: number, height: number) {
  const { family, align, color } = text;
  const scale = (text.fontSize * Math.max(width, height)) / FONT_PX;
  const inset = (text.width * width) / 2 / scale - paddingOf(text) * FONT_PX;
  const anchor = { left: -inset, center: 0, right: inset }[align];
  const lines = text.text.split('\n');
  context.save();
  context.translate(text.x * width, text.y * height);
  context.rotate((text.rotation * Math.PI) / 180);
  context.scale(text.isMirrored ? -scale : scale, scale);
  context.font = fontOf(family);
  context.textRendering = 'geometricPrecision';
  context.textAlign = align;
  context.textBaseline = 'middle';
  context.lineJoin = 'round';
  context.lineWidth = outlineOf(text) * FONT_PX;
  context.strokeStyle = TEXT_OUTLINE_COLOR;
  context.fillStyle = color;
  lines.forEach((line, index) => {
    const y = (index - (lines.length - 1) / 2) * LINE_STEP * FONT_PX;
    context.strokeText(line, anchor, y);
    context.fillText(line, anchor, y);
  });
  context.restore();
}

const fontOf = (family: DoodleText['family']) => `${FONT_PX}px ${TEXT_FONT_STACKS[family]}`;

/** The width of the longest line, as a share of the font size. */
export function measureText(text: string, family: DoodleText['family']) {
  const context = document.createElement('canvas').getContext('2d');
  if (!context) return 0;
  context.font = fontOf(family);
  context.textRendering = 'geometricPrecision';
  return Math.max(...text.split('\n').map((line) => context.measureText(line).width)) / FONT_PX;
}
