/*
 * Renders a connected text node as a locked chip in the prompt. The words can't be edited here; a
 * click selects the node, brings it into view and puts the focus into its own prompt.
 */
import { Lock, TextInitial } from 'lucide-react';
import { flushSync } from 'react-dom';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { canvas } from '../../document/store.ts';
import { cardOf } from '../focus/card-focus.ts';
import { focusPrompt } from '../focus/prompt-cursor.ts';
import { revealNodes } from '../view/focus.ts';
import styles from './prompt-editor.module.css';
import { SentWords } from './SentWords.tsx';

/** The first words of a connected text, which is sent with the prompt. */
export function ConnectedText({ node }: { node: WorkflowNode }) {
  const words = node.prompt.trim();
  return (
    <SentWords words={words}>
      <button
        type="button"
        className={`${styles.chip} ${styles.text}`}
        aria-label={`Connected text: ${words}`}
        data-testid="prompt-connected-text"
        onClick={() => {
          // Zoomed out, only a selected card has its field.
          flushSync(() => canvas.select([node.id]));
          // Runs after flushSync has rendered the selection. With an ordinary update, the card
          // might not have its field yet when focusPrompt looks for it.
          revealNodes([node]);
          focusPrompt(cardOf(node.id));
        }}
      >
        <Lock size={11} aria-hidden />
        <TextInitial size={13} aria-hidden />
        <span>{words}</span>
      </button>
    </SentWords>
  );
}
