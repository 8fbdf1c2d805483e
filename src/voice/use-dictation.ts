import { type RefObject, useEffect, useRef } from 'react';
import { followCursor, insertTextAtCursor } from './insert-text.ts';
import { useVoiceInput } from './use-voice-input.ts';

interface DictatedText {
  /** The current text; undefined once it no longer exists. */
  read(): string | undefined;
  write(text: string, cursor: number): void;
  /**
   * Called while the words are on their way. The returned function changes the text if `read` no longer finds
   * it.
   */
  rememberPlace(): (change: (text: string) => string) => void;
}

/**
 * Voice input for a text field. The text is inserted at the cursor, even if the field's text has changed
 * meanwhile.
 */
export function useDictation(
  field: RefObject<HTMLTextAreaElement | null>,
  { read, write, rememberPlace }: DictatedText,
) {
  const voice = useVoiceInput();
  const begun = useRef({ text: '', cursor: 0 });
  /**
   * Whether the field had the focus before. If not, its cursor is at the start, but text belongs at the
   * end.
   */
  const wasEntered = useRef(false);
  useEffect(() => {
    const { current } = field;
    const enter = () => {
      wasEntered.current = true;
    };
    current?.addEventListener('focus', enter, { once: true });
    return () => current?.removeEventListener('focus', enter);
  }, [field]);

  return {
    ...voice,
    start() {
      const text = read() ?? '';
      const cursor = wasEntered.current ? field.current?.selectionEnd : undefined;
      begun.current = { text, cursor: cursor ?? text.length };
      voice.start();
    },
    async confirm() {
      const changeLater = rememberPlace();
      const words = await voice.confirm();
      if (!words) return;
      const insertInto = (text: string) => {
        const cursor = followCursor(begun.current.text, text, begun.current.cursor);
        return insertTextAtCursor(text, cursor, words);
      };
      const text = read();
      if (text === undefined) return changeLater((left) => insertInto(left).value);
      const inserted = insertInto(text);
      write(inserted.value, inserted.cursor);
    },
  };
}
