import { useStore } from 'zustand';
import { createStore } from 'zustand/vanilla';
import { type Editor, perEditor, useEditor } from '../editor-context.tsx';
import type { DoodleObject, DoodleText } from '../model/doodles.ts';
import type { Point } from '../view-layout.ts';
import {
  DEFAULT_CUSTOM_DOODLE_COLOR,
  DEFAULT_DOODLE_SETTINGS,
  DOODLE_COLORS,
  type DoodleSettings,
  type DoodleTool,
} from './doodle-tools.ts';

/** The text that is being written. */
export interface DoodleTextEdit {
  /** The id of the changed text; undefined for a new one. */
  id?: string;
  /** Where the first line begins. This corner stays in place while the text grows. */
  corner: Point;
  value: string;
  /** Whether the text was opened by keyboard, so that the focus ring is shown again afterwards. */
  isByKeys: boolean;
}

export interface DoodleState {
  tool: DoodleTool;
  settings: DoodleSettings;
  color: string;
  customColor: string;
  /** The eraser of the background tool, which cuts holes into the picture. */
  pixelEraser: { isOn: boolean; size: number };
  selectedIds: readonly string[];
  textEdit?: DoodleTextEdit;
  lasso: readonly Point[];
  /** The drawings that the vector eraser has touched. They are deleted when it is lifted. */
  pendingEraseIds: readonly string[];
  eraserTrail: readonly Point[];
  /** Whether the drawing layer got its focus by keyboard. */
  isReachedByKeys: boolean;
  /** The element of the drawing layer, which takes the focus when a key has ended something. */
  surface?: HTMLCanvasElement;
}

export const NO_DOODLE_EDITING = {
  selectedIds: [],
  textEdit: undefined,
  lasso: [],
  pendingEraseIds: [],
  eraserTrail: [],
};

/** The state of the drawing tools. It is not part of the undo steps. */
export const doodlesOf = perEditor(({ session }: Editor) => {
  const store = createStore<DoodleState>(() => ({
    tool: 'ink',
    settings: DEFAULT_DOODLE_SETTINGS,
    color: DOODLE_COLORS[0].value,
    customColor: DEFAULT_CUSTOM_DOODLE_COLOR,
    pixelEraser: { isOn: false, size: 6 },
    isReachedByKeys: false,
    ...NO_DOODLE_EDITING,
  }));
  session.store.subscribe(({ snapshot: { doodleObjects } }, before) => {
    if (doodleObjects === before.snapshot.doodleObjects) return;
    const { selectedIds } = store.getState();
    const left = selectedIds.filter((id) => doodleObjects.some((object) => object.id === id));
    if (left.length < selectedIds.length) store.setState({ selectedIds: left });
  });
  return store;
});

export const useDoodles = <Selected>(select: (state: DoodleState) => Selected) =>
  useStore(doodlesOf(useEditor()), select);

/** Whether the background tool's eraser is in use. Its strokes are drawn like those of a pen. */
export const isErasingPixels = (editor: Editor) =>
  editor.session.store.getState().activeTool === 'remove-background' &&
  doodlesOf(editor).getState().pixelEraser.isOn;

export const isText = (object: DoodleObject | undefined): object is DoodleText =>
  object?.kind === 'text';

export const objectsOf = ({ session }: Editor) => session.store.getState().snapshot.doodleObjects;

/** Stores the drawings as one undo step. */
export function commitObjects({ session }: Editor, doodleObjects: readonly DoodleObject[]) {
  const { snapshot } = session.store.getState();
  session.commitSnapshot({ ...snapshot, doodleObjects });
}

export const replaceObject = (
  objects: readonly DoodleObject[],
  changed: DoodleObject,
): readonly DoodleObject[] =>
  objects.map((object) => (object.id === changed.id ? changed : object));

/** The selected text, if nothing else is selected and no text is being written. */
export function selectedText(editor: Editor) {
  const { selectedIds, textEdit } = doodlesOf(editor).getState();
  const object = objectsOf(editor).find(({ id }) => id === selectedIds[0]);
  return selectedIds.length === 1 && !textEdit && isText(object) ? object : undefined;
}
