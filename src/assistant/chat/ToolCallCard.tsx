/*
 * Shows a tool call as a foldable card, with texts that `presentAgentTool` derives from the card
 * and its own node labels. The card's `status` decides whether it starts open, looks bright and
 * offers buttons, while the icon and the note come from the presented result. Clicks on names
 * inside the texts go out through the focus callbacks, and answers through `onApprove` and
 * `onReject`.
 */
import { Check } from 'lucide-react';
import { presentAgentTool } from '../../../shared/agent/agent-tool-presentation.ts';
import type { AgentToolCall } from '../../../shared/agent/run.ts';
import { Button } from '../../ui/button.tsx';
import type { ToolCard } from '../trace/tool-cards.ts';
import { Foldable } from './Foldable.tsx';
import { StateIcon } from './StateIcon.tsx';
import { type FocusActions, ToolDetailText } from './ToolDetailText.tsx';
import styles from './tool-call-card.module.css';

interface ToolCallCardProps extends FocusActions {
  card: ToolCard;
  /**
   * Has an effect only together with `onReject`: with just one of the two, no buttons are shown.
   */
  onApprove?(toolCall: AgentToolCall): void;
  onReject?(toolCall: AgentToolCall): void;
}

/** One step of the assistant on the canvas. If it needs a permission, the card asks for it. */
export function ToolCallCard({ card, onApprove, onReject, ...focus }: ToolCallCardProps) {
  const { toolCall, status } = card;
  const shown = presentAgentTool({ ...card, labels: card.nodeLabels });
  // Leaves early with a title that can't be unfolded, so for this tool neither details nor an
  // error nor buttons are shown, whatever its status.
  if (toolCall.toolName === 'loadSkill') {
    const dot = <span className={styles.dot} />;
    return <Foldable icon={dot} title={shown.title} expandable={false} />;
  }
  // A caller that passes no callbacks, such as `MessageTraceView`, gets the card without buttons
  // even while its status is `approval`.
  const isQuestion = status === 'approval' && onApprove && onReject;
  return (
    <Foldable
      icon={<StateIcon state={shown.status} />}
      title={shown.title}
      note={shown.statusLabel}
      defaultOpen={status === 'approval' || status === 'error'}
      isBright={status === 'running' || status === 'approval'}
    >
      <ToolDetailText text={shown.description} segments={shown.descriptionSegments} {...focus} />
      {shown.details.map((detail, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: two nodes may have one name.
        <ToolDetailText key={index} {...detail} {...focus} />
      ))}
      {shown.approvalText && <p className={styles.question}>{shown.approvalText}</p>}
      {shown.error && <p className={styles.error}>{shown.error}</p>}
      {isQuestion && (
        <div className={styles.buttons}>
          <Button
            testId="agent-tool-approve"
            look="primary"
            icon={<Check size={14} aria-hidden />}
            onClick={() => onApprove(toolCall)}
          >
            {shown.primaryAction}
          </Button>
          <Button testId="agent-tool-reject" look="quiet" onClick={() => onReject(toolCall)}>
            {shown.secondaryAction}
          </Button>
        </div>
      )}
    </Foldable>
  );
}
