import { useEffect, useEffectEvent, useMemo } from 'react';
import { useStore } from 'zustand';
import { Window } from '../../ui/window.tsx';
import { doodlesOf } from '../doodle/doodle-state.ts';
import { createEditor, type Editor } from '../editor-context.tsx';
import { normalizeEditImageUrl } from '../model/edit-image.ts';
import { openConfirmation } from './Confirmations.tsx';
import { EditorContents, type EditorContentsProps } from './EditorContents.tsx';
import styles from './image-edit-modal.module.css';

export interface ImageEditModalProps extends Omit<EditorContentsProps, 'editor'> {
  isOpen: boolean;
  imageUrl: string;
  /** Identifies the edit. Opening the editor with the same object continues an unfinished edit. */
  subject: object;
  /** Told whether there are unsaved edits. */
  onEdited?(isEdited: boolean): void;
}

/** The editor for a picture, in a window over the whole application. */
export function ImageEditModal({ isOpen, ...rest }: ImageEditModalProps) {
  const isShown = isOpen && normalizeEditImageUrl(rest.imageUrl) !== '';
  return (
    <Window
      isOpen={isShown}
      className={styles.window}
      aria-label="Edit image"
      testId="image-edit-modal"
      closedBy="none"
      firstFocus='[data-testid="image-edit-title"]'
      onClose={() => {}}
    >
      {isShown && <OpenEditor key={JSON.stringify([rest.imageUrl, rest.sourceTitle])} {...rest} />}
    </Window>
  );
}

/**
 * The unfinished edits. The whole page may be replaced for a while, such as when the person has to sign
 * in again.
 */
const editors = new WeakMap<object, Editor>();

function editorOf(subject: object, imageUrl: string) {
  const editor = editors.get(subject) ?? createEditor(imageUrl, openConfirmation);
  editors.set(subject, editor);
  return editor;
}

function OpenEditor({
  imageUrl,
  subject,
  onEdited = () => {},
  ...rest
}: Omit<ImageEditModalProps, 'isOpen'>) {
  const editor = useMemo(() => editorOf(subject, imageUrl), [subject, imageUrl]);
  const hasUndoSteps = useStore(editor.session.store, ({ undoStack }) => undoStack.length > 0);
  const isWriting = useStore(doodlesOf(editor), ({ textEdit }) => Boolean(textEdit?.value.trim()));
  const isEdited = hasUndoSteps || isWriting;
  const tell = useEffectEvent(onEdited);
  useEffect(() => tell(isEdited), [isEdited]);
  return <EditorContents editor={editor} {...rest} />;
}
