import { clamp } from '../../../shared/clamp.ts';
import type { Editor } from '../editor-context.tsx';
import type { DoodleText } from '../model/doodles.ts';
import { normalizeAngle, rotatedBounds, type Size } from '../model/geometry.ts';
import type { Point } from '../view-layout.ts';
import type { EditorView } from '../view-state.ts';
import {
  commitObjects,
  type DoodleTextEdit,
  doodlesOf,
  isText,
  objectsOf,
  replaceObject,
} from './doodle-state.ts';
import { measureText } from './draw-doodles.ts';
import { fromFullViewPixels, fromMiddle, pictureToScreen, turnPoint } from './picture-space.ts';
import { paddingOf, TEXT_SIZE_PX } from './text-style.ts';

const DEFAULT_TEXT_BOX_WIDTH = 0.28;
const LINE_HEIGHT = 1.35;

/** Opens a text for writing, or a new one that begins at this point. */
export function openTextEditor(editor: Editor, point: Point, text?: DoodleText) {
  commitOpenTextEditor(editor);
  const { displaySize } = editor.view.getState();
  const doodles = doodlesOf(editor);
  const { settings } = doodles.getState();
  doodles.setState({
    selectedIds: text ? [text.id] : [],
    textEdit: {
      id: text?.id,
      corner: text ? cornerOf(text, displaySize) : point,
      value: text?.text ?? '',
      isByKeys: document.activeElement?.matches(':focus-visible') ?? false,
    },
    ...(text && {
      color: text.color,
      settings: {
        ...settings,
        textSize: text.size,
        textFamily: text.family,
        textAlign: text.align,
        textAutoSize: text.autoSize,
      },
    }),
  });
}

export const cancelTextEditor = (editor: Editor) =>
  doodlesOf(editor).setState({ textEdit: undefined });

/** Stores the text that is being written. An empty text is deleted. */
export function commitOpenTextEditor(editor: Editor) {
  const doodles = doodlesOf(editor);
  const { textEdit } = doodles.getState();
  if (!textEdit) return;
  const value = textEdit.value.trim();
  const written = textBeingWritten(editor, { ...textEdit, value });
  // Closing comes first: the change below takes the focus from the field, which calls this function
  // again.
  cancelTextEditor(editor);
  const objects = objectsOf(editor);
  const isThere = objects.some(({ id }) => id === written.id);
  if (value) {
    commitObjects(editor, isThere ? replaceObject(objects, written) : [...objects, written]);
    doodles.setState({ selectedIds: [written.id] });
  } else if (isThere) {
    commitObjects(
      editor,
      objects.filter(({ id }) => id !== written.id),
    );
  }
}

/** The text object with the words that are in the field now. */
export function textBeingWritten(
  editor: Editor,
  { id, corner, value }: DoodleTextEdit,
): DoodleText {
  const view = editor.view.getState();
  const { displaySize } = view;
  const known = objectsOf(editor).find((object) => object.id === id);
  if (isText(known) && known.text === value) return known;
  const text = isText(known) ? { ...known, text: value } : newText(editor, value);
  const box = {
    width: text.autoSize ? measureAutoTextWidth(text, displaySize) : text.width,
    height: measureTextHeight(text, displaySize),
  };
  return placeAt(corner, { ...text, ...box }, view, !isText(known));
}

function newText(editor: Editor, value: string): DoodleText {
  const { settings, color } = doodlesOf(editor).getState();
  const view = editor.view.getState();
  return {
    id: crypto.randomUUID(),
    kind: 'text',
    text: value,
    x: 0,
    y: 0,
    width: DEFAULT_TEXT_BOX_WIDTH,
    height: 0,
    rotation: uprightRotation(view),
    color,
    fontSize: fromFullViewPixels(TEXT_SIZE_PX[settings.textSize], view),
    size: settings.textSize,
    family: settings.textFamily,
    align: settings.textAlign,
    autoSize: settings.textAutoSize,
    ...(isMirrored(view) && { isMirrored: true }),
  };
}

type Lie = Pick<EditorView, 'angle' | 'mirror'>;

const isMirrored = ({ mirror }: Lie) => mirror.x * mirror.y < 0;

/**
 * The rotation with which a new text is upright on the screen, however the picture is turned and
 * mirrored.
 */
const uprightRotation = (view: Lie) =>
  normalizeAngle((isMirrored(view) ? view.angle : -view.angle) + (view.mirror.y < 0 ? 180 : 0));

/** The width that the text needs, as a share of the picture's width and at most 1. */
export function measureAutoTextWidth(text: DoodleText, picture: Size) {
  const font = text.fontSize * Math.max(picture.width, picture.height);
  const widest = measureText(text.text, text.family) + 2 * paddingOf(text);
  return Math.min(1, (widest * font) / picture.width);
}

/** The height that the lines need, as a share of the picture's height. */
export function measureTextHeight({ text, fontSize }: DoodleText, { width, height }: Size) {
  const font = fontSize * Math.max(width, height);
  return (font * LINE_HEIGHT * text.split('\n').length) / height;
}

/**
 * The distance in pixels from the middle of the text's box to the corner where its first line begins.
 */
function toCorner({ width, height, rotation, isMirrored }: DoodleText, picture: Size) {
  const x = (width * picture.width) / 2;
  return turnPoint({ x: isMirrored ? x : -x, y: (-height * picture.height) / 2 }, rotation);
}

export function cornerOf(text: DoodleText, picture: Size): Point {
  const away = toCorner(text, picture);
  return { x: text.x + away.x / picture.width, y: text.y + away.y / picture.height };
}

/**
 * Places a text at its corner, but inside the picture. A new text is placed inside the visible part,
 * since most of the picture may be cropped away.
 */
function placeAt(corner: Point, text: DoodleText, view: EditorView, isNew: boolean): DoodleText {
  const { displaySize, viewScale, angle, mirror, frame, frameScale, frameOffset } = view;
  const { imageWidth, imageHeight } = view.zoomLayout;
  const away = toCorner(text, displaySize);
  const middle = pictureToScreen(view, {
    x: corner.x - away.x / displaySize.width,
    y: corner.y - away.y / displaySize.height,
  });
  const room = isNew
    ? { ...view.pan, width: imageWidth, height: imageHeight }
    : { ...frameOffset, width: frame.width * frameScale, height: frame.height * frameScale };
  const box = rotatedBounds(
    {
      width: text.width * displaySize.width * viewScale,
      height: text.height * displaySize.height * viewScale,
    },
    angle + text.rotation * mirror.x * mirror.y,
  );
  // If the text doesn't fit, its beginning is visible.
  const within = (wanted: number, middle: number, spare: number) =>
    clamp(wanted, middle - spare / 2, Math.max(middle - spare / 2, middle + spare / 2));
  const place = {
    x: within(middle.x, room.x, room.width - box.width),
    y: within(middle.y, room.y, room.height - box.height),
  };
  return { ...text, ...fromMiddle(view, place) };
}
