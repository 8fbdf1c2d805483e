/*
 * Puts the editor's window together and provides the editor to everything inside it. The title
 * field belongs to the heading, but its ref is held here, so that saving can read the name at the
 * moment of accepting. The button and the closing of the editor share that one path.
 */
import { useRef } from 'react';
import { useStore } from 'zustand';
import { type Editor, EditorContext, useEdit } from '../editor-context.tsx';
import { AcceptGroup } from './AcceptGroup.tsx';
import { useAcceptOnClosing } from './accept-on-closing.ts';
import { Confirmations } from './Confirmations.tsx';
import styles from './editor-contents.module.css';
import { useEditorKeys } from './editor-keys.ts';
import { Heading } from './Heading.tsx';
import { Stage } from './Stage.tsx';
import { type EditedImage, type SaveEditedImage, saveEdits } from './save-edits.ts';
import { EDITOR_TOOLS } from './tools.tsx';

/** An enlarged picture that is higher than this reaches behind the controls at the top. */
const TOP_BAR_HEIGHT = 100;

export interface EditorContentsProps {
  editor: Editor;
  sourceTitle: string;
  sourcePrompt: string;
  onClose(): void;
  onSave: SaveEditedImage;
}

/** Everything in the editor's window. */
export function EditorContents({
  editor,
  sourceTitle,
  sourcePrompt,
  onClose,
  onSave,
}: EditorContentsProps) {
  const root = useRef<HTMLDivElement>(null);
  const title = useRef<HTMLInputElement>(null);
  useEditorKeys(editor, root);
  // Read from the store directly, because the context is only provided further down. With a stage
  // of 1000, content 688 high leaves 156 above it, which is clear of the controls; content 820
  // high leaves 90 and reaches behind them.
  const isOverPicture = useStore(
    editor.view,
    ({ stage, zoomLayout }) => (stage.height - zoomLayout.contentHeight) / 2 < TOP_BAR_HEIGHT,
  );
  const accept = (mode: EditedImage['mode']) => {
    // A title of nothing but spaces counts as empty. The original title is used then, and the
    // fixed name only if that is empty too.
    const name = title.current?.value.trim() || sourceTitle || 'Edited Image';
    saveEdits(editor, { mode, title: name }, onSave);
  };
  // Nobody chooses a mode on this path, so it saves as new and leaves the source image alone.
  useAcceptOnClosing(editor, () => accept('new-node'));
  return (
    <EditorContext value={editor}>
      <div
        ref={root}
        className={styles.editor}
        data-over-picture={isOverPicture || undefined}
        tabIndex={-1}
      >
        <header className={styles.top}>
          <Heading title={title} sourceTitle={sourceTitle} sourcePrompt={sourcePrompt} />
          <AcceptGroup onAccept={accept} />
        </header>
        <Stage />
        <BottomPanel />
        <Confirmations onDiscard={onClose} />
      </div>
    </EditorContext>
  );
}

/** The panel of the chosen tool. */
function BottomPanel() {
  // When no tool has the active ID, this is undefined and the panel stays empty.
  const tool = useEdit(({ activeTool }) => EDITOR_TOOLS.find(({ id }) => id === activeTool));
  const isSaving = useEdit(({ busyWith }) => busyWith === 'saving');
  return (
    <div className={styles.panel} data-saving={isSaving || undefined}>
      {tool && <tool.Panel />}
    </div>
  );
}
