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

/** A text while it is being written. */
export interface DoodleTextEdit {
  /** Of the text that is changed; a new one has none yet. */
  id?: string;
  /** Where its first line begins, which stays there however long it becomes. */
  corner: Point;
  value: string;
  /** The focus is shown again afterwards only to those who go by it. */
  isByKeys: boolean;
}

export interface DoodleState {
  tool: DoodleTool;
  settings: DoodleSettings;
  color: string;
  customColor: string;
  /** Cuts holes into the picture while its background is being removed. */
  pixelEraser: { isOn: boolean; size: number };
  selectedIds: readonly string[];
  textEdit?: DoodleTextEdit;
  lasso: readonly Point[];
  /** What the vector eraser has touched goes when it is lifted. */
  pendingEraseIds: readonly string[];
  eraserTrail: readonly Point[];
  /** Of those who draw with keys; it stays on its place of the picture. */
  keyPen?: { place: Point; isDown: boolean };
  /** The keys have come to what is drawn on. */
  isReachedByKeys: boolean;
  /** What is drawn on; it has the focus after a key has ended something. */
  surface?: HTMLCanvasElement;
}

export const NOTHING_IN_HAND = {
  selectedIds: [],
  textEdit: undefined,
  lasso: [],
  pendingEraseIds: [],
  eraserTrail: [],
};

/** How a person draws: none of it is part of the edit. */
export const doodlesOf = perEditor(({ session }: Editor) => {
  const store = createStore<DoodleState>(() => ({
    tool: 'ink',
    settings: DEFAULT_DOODLE_SETTINGS,
    color: DOODLE_COLORS[0].value,
    customColor: DEFAULT_CUSTOM_DOODLE_COLOR,
    pixelEraser: { isOn: false, size: 6 },
    isReachedByKeys: false,
    ...NOTHING_IN_HAND,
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

/** What the eraser of the background tool does is drawn like anything else. */
export const isErasingPixels = (editor: Editor) =>
  editor.session.store.getState().activeTool === 'remove-background' &&
  doodlesOf(editor).getState().pixelEraser.isOn;

export const isText = (object: DoodleObject | undefined): object is DoodleText =>
  object?.kind === 'text';

export const objectsOf = ({ session }: Editor) => session.store.getState().snapshot.doodleObjects;

/** One step to undo. */
export function commitObjects({ session }: Editor, doodleObjects: readonly DoodleObject[]) {
  const { snapshot } = session.store.getState();
  session.commitSnapshot({ ...snapshot, doodleObjects });
}

export const replaceObject = (
  objects: readonly DoodleObject[],
  changed: DoodleObject,
): readonly DoodleObject[] =>
  objects.map((object) => (object.id === changed.id ? changed : object));

/** The only thing that is selected, when that is a text and nothing is being written. */
export function selectedText(editor: Editor) {
  const { selectedIds, textEdit } = doodlesOf(editor).getState();
  const object = objectsOf(editor).find(({ id }) => id === selectedIds[0]);
  return selectedIds.length === 1 && !textEdit && isText(object) ? object : undefined;
}
