/*
 * Lays a textarea over the picture where the text will stand, and stores each change in the shared
 * doodle state, from which the field is drawn again. Enter or leaving the field commits the text,
 * while Escape cancels it. Positions and sizes are kept as fractions of the picture and become
 * pixels here.
 */
import { type KeyboardEvent, useLayoutEffect, useRef } from 'react';
import { useEdit, useEditor, useView } from '../editor-context.tsx';
import styles from './doodle-grips.module.css';
import { type DoodleTextEdit, doodlesOf, useDoodles } from './doodle-state.ts';
import {
  cancelTextEditor,
  commitOpenTextEditor,
  cornerOf,
  textBeingWritten,
} from './text-edits.ts';
import {
  LINE_STEP,
  outlineOf,
  paddingOf,
  TEXT_FONT_STACKS,
  TEXT_OUTLINE_COLOR,
} from './text-style.ts';

/**
 * Leaves room to type in while the text is still empty or very narrow.
 */
const MIN_WIDTH_PX = 72;

/** The field for writing a text, at the place and in the style that the text will have. */
export function DoodleTextField({ textEdit }: { textEdit: DoodleTextEdit }) {
  const editor = useEditor();
  const doodles = doodlesOf(editor);
  const field = useRef<HTMLTextAreaElement>(null);
  const displaySize = useView((view) => view.displaySize);
  // A new text is not stored yet, so the field follows these choices itself.
  useDoodles(({ settings }) => settings);
  // The results of these calls aren't used. They only make the field render again, so that
  // `textBeingWritten` is worked out from the latest choices.
  useDoodles(({ color }) => color);
  useEdit(({ snapshot }) => snapshot.doodleObjects);
  // Runs once, when the field appears, so later renders don't select the words again while someone
  // types.
  useLayoutEffect(() => {
    field.current?.focus({ preventScroll: true });
    field.current?.select();
  }, []);

  const text = textBeingWritten(editor, textEdit);
  const corner = cornerOf(text, displaySize);
  // The font size is a fraction of the longer side: 0.05 on a picture shown at 800 by 600 gives
  // 40px, in either orientation.
  const font = text.fontSize * Math.max(displaySize.width, displaySize.height);
  // The room that the lines leave free in this height is halved for the top padding, which keeps
  // them in the vertical middle.
  const height = text.height * displaySize.height;
  const write = (value: string) => doodles.setState({ textEdit: { ...textEdit, value } });
  const backToPicture = () => {
    const { surface } = doodles.getState();
    // The focus moves before the field disappears: afterwards something else may have it.
    surface?.focus({ preventScroll: true, focusVisible: textEdit.isByKeys });
  };

  function onKeyDown(event: KeyboardEvent<HTMLTextAreaElement>) {
    // Keeps typed keys from handlers further up, which could take Delete or an arrow key as meant
    // for a drawing.
    event.stopPropagation();
    const { key, shiftKey, currentTarget } = event;
    if (key === 'Escape') cancelTextEditor(editor);
    else if (key === 'Enter' && !shiftKey) commitOpenTextEditor(editor);
    else if (key === 'End' && shiftKey) {
      const { selectionStart, selectionEnd } = currentTarget;
      currentTarget.setRangeText('\n', selectionStart, selectionEnd, 'end');
      // `setRangeText` fires no input event, so `onChange` doesn't run and the value is stored by
      // hand.
      write(currentTarget.value);
      return event.preventDefault();
    } else return;
    event.preventDefault();
    // Comes after the edit has ended, because moving the focus blurs the field and `onBlur`
    // commits an open text. The other way round, Escape would store what it should drop.
    backToPicture();
  }

  return (
    <textarea
      ref={field}
      className={styles.textField}
      style={{
        left: corner.x * displaySize.width,
        top: corner.y * displaySize.height,
        width: Math.max(MIN_WIDTH_PX, text.width * displaySize.width),
        height,
        padding: `${(height - textEdit.value.split('\n').length * LINE_STEP * font) / 2}px ${paddingOf(text) * font}px 0`,
        transform: `rotate(${text.rotation}deg) scaleX(${text.isMirrored ? -1 : 1})`,
        color: text.color,
        font: `${font}px / ${LINE_STEP} ${TEXT_FONT_STACKS[text.family]}`,
        textAlign: text.align,
        WebkitTextStroke: `${outlineOf(text) * font}px ${TEXT_OUTLINE_COLOR}`,
      }}
      aria-label="Edit doodle text"
      data-testid="image-edit-doodle-text-input"
      wrap="off"
      spellCheck={false}
      value={textEdit.value}
      onChange={({ currentTarget }) => write(currentTarget.value)}
      onBlur={() => commitOpenTextEditor(editor)}
      onKeyDown={onKeyDown}
      onPointerDown={(event) => event.stopPropagation()}
      onDoubleClick={(event) => event.stopPropagation()}
    />
  );
}
