/*
 * Asks before edits are thrown away. The questions are all in the page from the start as hidden
 * popovers, and a plain function, callable from outside React, finds one by its test ID and shows
 * it. Confirming hides the question and, after a short wait, runs the action for its kind:
 * discarding through the parent, or committing a snapshot with one part emptied.
 */
import { createDefaultImageEffectsState } from '../../../shared/image-edit-effects.ts';
import { Button } from '../../ui/button.tsx';
import popupStyles from '../../ui/popup.module.css';
import { speak } from '../../ui/spoken-news.tsx';
import { type ConfirmationKind, useEdit, useEditor } from '../editor-context.tsx';
import styles from './confirmations.module.css';

/**
 * The test IDs do more than serve tests: opening, closing and moving the focus depend on them. An
 * ID in "returnsTo" has to match the button that the focus should go back to, or the focus is not
 * moved there first.
 */
const CONFIRMATIONS = {
  close: {
    label: 'Confirm discarding image edits',
    testId: 'image-edit-cancel-confirmation',
    text: 'Are you sure you want to discard all changes made to this image?',
    action: 'Discard Changes',
    actionTestId: 'image-edit-cancel-discard',
    returnsTo: 'image-edit-cancel',
  },
  'reset-effects': {
    label: 'Confirm resetting image effects',
    testId: 'image-edit-reset-effects-confirmation',
    text: 'Reset all adjustments and filters? Other image edits will stay unchanged.',
    action: 'Reset Effects',
    actionTestId: 'image-edit-reset-effects-confirm',
    returnsTo: 'image-edit-effect-trash',
  },
  'reset-pixel-erasures': {
    label: 'Confirm resetting pixel erasures',
    testId: 'image-edit-reset-pixel-erasures-confirmation',
    text: 'Reset all pixel erasures? This restores every erased pixel.',
    action: 'Reset erasures',
    actionTestId: 'image-edit-reset-pixel-erasures-confirm',
    returnsTo: 'image-edit-reset-pixel-erasures',
  },
} as const;

const FADES_FOR_MS = 150;

/**
 * Takes the first match in the document, so a test ID must be unique on the page. The result is
 * null when the element isn't there, which callers pass over.
 */
const find = (testId: string) => document.querySelector<HTMLElement>(`[data-testid="${testId}"]`);

/** Opens a question. A press elsewhere or Escape closes it; only one is open at a time. */
export function openConfirmation(kind: ConfirmationKind) {
  const { testId, actionTestId, returnsTo } = CONFIRMATIONS[kind];
  // When the popover closes, the browser returns the focus to this element.
  find(returnsTo)?.focus({ preventScroll: true });
  find(testId)?.showPopover();
  // This has to follow showPopover, since an element in a hidden popover can't take the focus.
  find(actionTestId)?.focus({ preventScroll: true });
}

/** The questions that are asked before edits are lost. */
export function Confirmations({ onDiscard }: { onDiscard(): void }) {
  const { session } = useEditor();
  const isBusy = useEdit(({ busyWith }) => busyWith !== undefined);
  // The record type demands an action for each kind, so a new kind without one doesn't compile.
  const confirm: Record<ConfirmationKind, () => void> = {
    close: onDiscard,
    'reset-effects': () => {
      // The snapshot is read when the action runs, not when the question is drawn, so edits made
      // in between are kept.
      const { snapshot } = session.store.getState();
      session.commitSnapshot({ ...snapshot, effects: createDefaultImageEffectsState() });
      speak('All effects are reset');
    },
    'reset-pixel-erasures': () => {
      const { snapshot } = session.store.getState();
      session.commitSnapshot({ ...snapshot, pixelEraseStrokes: [] });
      speak('All erasures are reset');
    },
  };
  return Object.entries(CONFIRMATIONS).map(([kind, { label, testId, ...words }]) => (
    <div
      key={kind}
      popover="auto"
      role="alertdialog"
      aria-label={label}
      aria-describedby={`${testId}-text`}
      data-testid={testId}
      data-kind={kind}
      className={`${popupStyles.popup} ${styles.confirmation}`}
    >
      <p id={`${testId}-text`}>{words.text}</p>
      <Button
        look="danger"
        testId={words.actionTestId}
        disabled={isBusy}
        onClick={() => {
          find(testId)?.hidePopover();
          // The action is chosen at the click but runs 150 ms later, when the question has had
          // time to disappear.
          setTimeout(confirm[kind as ConfirmationKind], FADES_FOR_MS);
        }}
      >
        {words.action}
      </Button>
    </div>
  ));
}
