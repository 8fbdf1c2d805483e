import {
  type ClipboardEvent,
  type KeyboardEvent,
  type RefObject,
  useEffect,
  useLayoutEffect,
} from 'react';
import { splitModelTagSegments } from '../../../shared/model-tags.ts';
import { forgetHistoryOf, keepHistoryOf } from '../../ui/field-history.ts';
import styles from './agent-prompt-editor.module.css';
import {
  readComposerSelection,
  readComposerText,
  renderComposerContent,
  type Selection,
  setComposerCaret,
} from './composer-text.ts';

interface AgentPromptEditorProps {
  editor: RefObject<HTMLDivElement | null>;
  value: string;
  cursorIndex: number;
  placeholder: string;
  testId: string;
  onChange(value: string, cursorIndex: number): void;
  onSelectionChange(selection: Selection): void;
  onKeyDown(event: KeyboardEvent, selection: Selection): void;
}

/** Sends the event before an `execCommand`, which sends none. The field's undo history needs it. */
const announceInput = (editor: HTMLElement, inputType: string) =>
  editor.dispatchEvent(new InputEvent('beforeinput', { bubbles: true, inputType }));

/**
 * Inserts plain text as one step for undo. The browser's own command for text inserts line by line and
 * takes minutes for a long text.
 */
function insertPlain(editor: HTMLElement, text: string) {
  if (!text) return;
  announceInput(editor, 'insertFromPaste');
  const plain = text.replace(/\r\n?/g, '\n').replaceAll('&', '&amp;').replaceAll('<', '&lt;');
  document.execCommand('insertHTML', false, plain);
}

/** A text field in which the tags of models are shown as chips. */
export function AgentPromptEditor({
  editor,
  value,
  cursorIndex,
  placeholder,
  testId,
  onChange,
  onSelectionChange,
  onKeyDown,
}: AgentPromptEditorProps) {
  useLayoutEffect(() => {
    const element = editor.current!;
    // The content is only replaced when it differs, since that would lose the cursor and unfinished
    // input.
    if (readComposerText(element) === value) return;
    if (!value) forgetHistoryOf(element);
    renderComposerContent(element, value, styles.chip);
    if (document.activeElement === element) setComposerCaret(element, cursorIndex);
  }, [editor, value, cursorIndex]);

  useEffect(() => {
    const element = editor.current!;
    keepHistoryOf(element, {
      read: () => ({ text: readComposerText(element), ...readComposerSelection(element) }),
      write({ text, end }) {
        renderComposerContent(element, text, styles.chip);
        setComposerCaret(element, end);
      },
    });
  }, [editor]);

  /** Copies the whole tags of models, of which the browser would take no letter. */
  function copySelected(event: ClipboardEvent, { isCut = false } = {}) {
    const element = editor.current!;
    const { start, end } = readComposerSelection(element);
    if (start === end) return;
    event.preventDefault();
    event.clipboardData.setData('text/plain', readComposerText(element).slice(start, end));
    if (!isCut) return;
    announceInput(element, 'deleteByCut');
    document.execCommand('delete');
  }

  function paste(text: string) {
    const element = editor.current!;
    insertPlain(element, text);
    if (splitModelTagSegments(text).every(({ type }) => type === 'text')) return;
    const { start } = readComposerSelection(element);
    renderComposerContent(element, readComposerText(element), styles.chip);
    setComposerCaret(element, start);
  }

  const tellSelection = () => onSelectionChange(readComposerSelection(editor.current!));
  return (
    <div className={styles.field}>
      {!value && (
        <span className={styles.placeholder} aria-hidden>
          {placeholder}
        </span>
      )}
      {/* biome-ignore lint/a11y/useSemanticElements: no field of the browser can hold chips. */}
      <div
        ref={editor}
        className={styles.editor}
        dir="auto"
        contentEditable
        suppressContentEditableWarning
        role="textbox"
        aria-multiline
        aria-label={placeholder}
        tabIndex={0}
        spellCheck={false}
        data-gramm="false"
        data-gramm_editor="false"
        data-enable-grammarly="false"
        data-testid={testId}
        onInput={() => {
          const element = editor.current!;
          onChange(readComposerText(element), readComposerSelection(element).start);
        }}
        onClick={tellSelection}
        onFocus={tellSelection}
        onKeyUp={tellSelection}
        onMouseUp={tellSelection}
        onPaste={(event) => {
          event.preventDefault();
          paste(event.clipboardData.getData('text/plain'));
        }}
        onCopy={copySelected}
        onCut={(event) => copySelected(event, { isCut: true })}
        onDrop={(event) => {
          const { types } = event.dataTransfer;
          const text = !types.includes('Files') && event.dataTransfer.getData('text/plain');
          if (!text) return;
          event.preventDefault();
          event.stopPropagation();
          editor.current!.focus();
          paste(text);
        }}
        onKeyDown={(event) => onKeyDown(event, readComposerSelection(editor.current!))}
      />
    </div>
  );
}
