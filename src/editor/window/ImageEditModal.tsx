import { useEffect, useEffectEvent, useMemo } from 'react';
import { useStore } from 'zustand';
import { Window } from '../../ui/window.tsx';
import { createEditor, type Editor } from '../editor-context.tsx';
import { normalizeEditImageUrl } from '../model/edit-image.ts';
import { openConfirmation } from './Confirmations.tsx';
import { EditorContents, type EditorContentsProps } from './EditorContents.tsx';
import styles from './image-edit-modal.module.css';

interface ImageEditModalProps extends Omit<EditorContentsProps, 'editor'> {
  isOpen: boolean;
  imageUrl: string;
  /** What is edited. An edit that was not ended goes on when the same comes again. */
  subject: object;
  /** Hears whether there is anything to lose. */
  onEdited?(isEdited: boolean): void;
}

/** Edits one picture over the whole window. Another picture or title begins a new edit. */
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

/** The whole page may have to go for a while, as when somebody has to sign in anew. */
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
  const isEdited = useStore(editor.session.store, ({ undoStack }) => undoStack.length > 0);
  const tell = useEffectEvent(onEdited);
  useEffect(() => tell(isEdited), [isEdited]);
  return <EditorContents editor={editor} {...rest} />;
}
