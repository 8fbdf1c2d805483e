import { createContext, useContext, useEffect, useEffectEvent } from 'react';
import { useStore } from 'zustand';
import { createEditSession, type EditorToolId, type EditState } from './model/edit-session.ts';
import { createEditorView, type EditorView } from './view-state.ts';

export type ConfirmationKind = 'close' | 'reset-effects' | 'reset-pixel-erasures';

/** The parts of the open editor that all tools use: its session, its view and its dialogs. */
export type Editor = ReturnType<typeof createEditor>;

export function createEditor(
  imageUrl: string,
  openConfirmation: (kind: ConfirmationKind) => void = () => {},
) {
  const session = createEditSession(imageUrl);
  const view = createEditorView(session);
  return {
    session,
    view,
    selectTool(id: EditorToolId) {
      const { busyWith, activeTool } = session.store.getState();
      if (busyWith || id === activeTool) return;
      session.settleGesture();
      view.markViewTransition();
      session.store.setState({ activeTool: id });
      view.change({ pan: { x: 0, y: 0 }, ...(id === 'outpaint' && { zoomPercent: 100 }) });
    },
    openConfirmation,
    /** The functions that Escape calls before it closes the editor. Only the newest one runs. */
    escapes: new Set<() => void>(),
  };
}

export const EditorContext = createContext<Editor | undefined>(undefined);

export function useEditor(): Editor {
  const editor = useContext(EditorContext);
  if (!editor) throw new Error('This is a part of the image editor');
  return editor;
}

export const useEdit = <Selected,>(select: (state: EditState) => Selected) =>
  useStore(useEditor().session.store, select);

export const useView = <Selected,>(select: (view: EditorView) => Selected) =>
  useStore(useEditor().view, select);

/** Lets Escape close something that is open, wherever the focus is. Popovers do that themselves. */
export function useEscape(isOpen: boolean, onClose: () => void) {
  const { escapes } = useEditor();
  const onEscape = useEffectEvent(onClose);
  useEffect(() => {
    if (!isOpen) return;
    const close = () => onEscape();
    escapes.add(close);
    return () => {
      escapes.delete(close);
    };
  }, [isOpen, escapes]);
}

/**
 * Creates a tool's own state, such as its colour, once for each open editor. It outlasts a change to
 * another tool.
 */
export function perEditor<State>(create: (editor: Editor) => State) {
  const states = new WeakMap<Editor, State>();
  return (editor: Editor): State => {
    const state = states.get(editor) ?? create(editor);
    states.set(editor, state);
    return state;
  };
}
