import { Lock, TextInitial } from 'lucide-react';
import { useId, useRef } from 'react';
import { flushSync } from 'react-dom';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { canvas } from '../../document/store.ts';
import { cardOf } from '../keyboard/card-focus.ts';
import { focusPrompt } from '../keyboard/prompt-cursor.ts';
import { revealNodes } from '../view/focus.ts';
import styles from './prompt-editor.module.css';

/** The first words of a connected text, which is sent with the prompt. Hovering shows the whole text. */
export function ConnectedText({ node }: { node: WorkflowNode }) {
  const whole = useRef<HTMLDivElement>(null);
  const anchor = `--text-${useId().replace(/\W/g, '')}`;
  const show = () => whole.current?.showPopover();
  const hide = () => whole.current?.hidePopover();
  const words = node.prompt.trim();
  return (
    <li onPointerEnter={show} onPointerLeave={hide}>
      <button
        type="button"
        className={`${styles.chip} ${styles.text}`}
        style={{ anchorName: anchor }}
        aria-label={`Connected text: ${words}`}
        data-testid="prompt-connected-text"
        onFocus={show}
        onBlur={hide}
        onClick={() => {
          // Zoomed out, only a selected card has its field.
          flushSync(() => canvas.select([node.id]));
          revealNodes([node]);
          focusPrompt(cardOf(node.id));
        }}
      >
        <Lock size={11} aria-hidden />
        <TextInitial size={13} aria-hidden />
        <span>{words}</span>
      </button>
      <div
        ref={whole}
        popover="manual"
        role="tooltip"
        className={styles.whole}
        style={{ positionAnchor: anchor }}
        data-testid="prompt-connected-text-whole"
      >
        <p>{words}</p>
      </div>
    </li>
  );
}
