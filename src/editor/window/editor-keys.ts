import { type RefObject, useEffect } from 'react';
import { isTextEntryTarget } from '../../ui/key-target.ts';
import type { Editor } from '../editor-context.tsx';
import { redo, undo } from './undo.ts';

const FOCUSABLE_SELECTOR =
  ':is(button, input, select, textarea):enabled, [href], [tabindex]:not([tabindex="-1"])';

/** The keyboard shortcuts of the editor. Controls with keys of their own handle them first. */
export function useEditorKeys(editor: Editor, root: RefObject<HTMLElement | null>) {
  useEffect(() => {
    let focused: Element | undefined;
    const onFocus = ({ target }: FocusEvent) => {
      if (target instanceof Element) focused = target;
    };
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.defaultPrevented || !root.current) return;
      const isHandled =
        event.key === 'Tab'
          ? wrapFocus(root.current, event.shiftKey, focused)
          : handleEditorKeyDown(event, editor, root.current);
      if (isHandled) event.preventDefault();
    };
    window.addEventListener('focusin', onFocus);
    window.addEventListener('keydown', onKeyDown);
    return () => {
      window.removeEventListener('focusin', onFocus);
      window.removeEventListener('keydown', onKeyDown);
    };
  }, [editor, root]);
}

function handleEditorKeyDown(event: KeyboardEvent, editor: Editor, root: HTMLElement) {
  const { key, shiftKey, ctrlKey, metaKey, altKey, target } = event;
  const { view } = editor;
  if (key === 'Escape') return goBack(editor, root);
  if (isTyping(target)) return false;
  if ((ctrlKey || metaKey) && key.toLowerCase() === 'z') {
    if (shiftKey) redo(editor);
    else undo(editor);
    return true;
  }
  // As on the canvas.
  if (ctrlKey && !metaKey && key.toLowerCase() === 'y') {
    redo(editor);
    return true;
  }
  // Otherwise the browser would select all text of the page, also behind the editor.
  if ((ctrlKey || metaKey) && key.toLowerCase() === 'a') return true;
  if (ctrlKey || metaKey || altKey) return false;
  if (key === '+' || key === '=') view.stepZoom(1);
  else if (key === '-') view.stepZoom(-1);
  else if (key === '0') view.resetView();
  else return false;
  return true;
}

/** Whether the keys are for a text field. A slider is an input too, but takes no text. */
const isTyping = (target: EventTarget | null) =>
  isTextEntryTarget(target) && !(target instanceof HTMLInputElement && target.type === 'range');

/**
 * Keeps the Tab key inside the editor: after the last control comes the first. The focused control may
 * have been disabled, and so have lost the focus.
 */
function wrapFocus(root: HTMLElement, isBackwards: boolean, focused: Element | undefined) {
  const stops = [...root.querySelectorAll<HTMLElement>(FOCUSABLE_SELECTOR)].filter((element) =>
    element.checkVisibility({ visibilityProperty: true }),
  );
  const [first, last] = [stops[0], stops.at(-1)];
  const { activeElement } = document;
  const isInside = root.contains(activeElement) && activeElement !== root;
  if (isInside && activeElement !== (isBackwards ? first : last)) return false;
  const lost = activeElement === document.body && root.contains(focused ?? null) && focused;
  const isAfter = (stop: Element) =>
    lost && lost.compareDocumentPosition(stop) & Node.DOCUMENT_POSITION_FOLLOWING;
  const next = isBackwards
    ? (stops.findLast((stop) => lost && !isAfter(stop)) ?? last)
    : (stops.find(isAfter) ?? first);
  (next ?? root).focus({ preventScroll: true });
  return true;
}

function goBack({ session, escapes, openConfirmation }: Editor, root: HTMLElement) {
  // The browser closes open popovers itself.
  if (root.querySelector(':popover-open:not([role="tooltip"])')) return false;
  const close = [...escapes].at(-1);
  if (close) close();
  else if (!session.store.getState().busyWith) openConfirmation('close');
  return true;
}
