/*
 * Asks the person to approve or reject one tool call, and passes that call back through
 * `onApprove` or `onReject`. The tool name `deleteNodes` selects the deletion wording, and any
 * other tool is treated as a generation with a count of results and a charge. The labels, the
 * canvas index and the nodes are worked out again on each render and feed the list, the numbers
 * and the button texts. The question is also spoken after the card is mounted. Once everything is
 * settled, the list, the notes and the reject button go away, and the remaining button still
 * answers through `onApprove`.
 */
import { Hand } from 'lucide-react';
import { useEffect, useEffectEvent } from 'react';
import {
  type AgentToolNodeLabels,
  mergeAgentToolNodeLabels,
} from '../../../shared/agent/agent-node-labels.ts';
import { presentAgentTool } from '../../../shared/agent/agent-tool-presentation.ts';
import type { AgentToolCall } from '../../../shared/agent/run.ts';
import { countWithNoun } from '../../../shared/count.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { canvas } from '../../document/store.ts';
import { countResults, describeCharge } from '../../queue/describe-cost.ts';
import { Button } from '../../ui/button.tsx';
import { ignoreDoubleClick } from '../../ui/ignore-double-click.ts';
import { useSounds } from '../../ui/sounds/use-sounds.ts';
import { speak } from '../../ui/spoken-news.tsx';
import { readObjection } from '../run/approval.ts';
import type { ToolCard } from '../trace/tool-cards.ts';
import { approvalTargets } from './approval-targets.ts';
import styles from './generation-approval-card.module.css';

interface GenerationApprovalCardProps {
  /**
   * Supplies the tool call, its own node labels and the reason for asking, and is handed whole to
   * `presentAgentTool`.
   */
  card: ToolCard;
  /** The names of nodes that other cards know. */
  sharedNodeLabels: AgentToolNodeLabels;
  /** All nodes that would be deleted, or generated and paid for, even if the assistant hasn't named them. */
  nodes: readonly WorkflowNode[];
  /** The nodes that the assistant has changed in this turn, as they were before. */
  originals?: ReadonlyMap<string, WorkflowNode>;
  /** Whether the person has done all of it already. */
  isSettled: boolean;
  /**
   * Also called by "Continue" when nothing is left to do, so a handler must accept an approval for
   * work that is already done.
   */
  onApprove(toolCall: AgentToolCall): void;
  /**
   * Can't be called from a settled card, because its button isn't rendered then.
   */
  onReject(toolCall: AgentToolCall): void;
  /**
   * Without this the names in the list are still shown, but their buttons are disabled.
   */
  onFocusNode?(nodeId: string): void;
}

/** Asks the person before nodes are deleted or generated, which costs money. */
export function GenerationApprovalCard({
  card,
  sharedNodeLabels,
  nodes,
  originals,
  isSettled,
  onApprove,
  onReject,
  onFocusNode,
}: GenerationApprovalCardProps) {
  const { toolCall } = card;
  const labels = mergeAgentToolNodeLabels(sharedNodeLabels, card.nodeLabels);
  const { primaryAction, secondaryAction } = presentAgentTool({ ...card, labels });
  // One index serves the targets, the count and the charge, so all three describe the same state
  // of the canvas within a render.
  const onCanvas = canvas.getNodeIndex();
  // If `nodes` is empty, `approvalTargets` falls back to what the tool's input names, so an
  // unsettled card can list targets while its heading shows no count.
  const targets = isSettled
    ? []
    : approvalTargets(toolCall, labels, { nodes, originals }, onCanvas);
  const isDeletion = toolCall.toolName === 'deleteNodes';
  // A deletion is counted by node. A generation is counted by what `countResults` finds for these
  // nodes on the canvas, not by the length of the list.
  const count = isDeletion
    ? countWithNoun(nodes.length, 'node')
    : countWithNoun(countResults(nodes, onCanvas), 'generation');
  const charge = isDeletion ? '' : describeCharge(nodes, onCanvas);
  // Empty parts are dropped before joining, so a lone charge gets no leading space. If neither
  // part has text, `notes` is an empty string and its paragraph isn't rendered.
  const notes = [readObjection(card.approvalReason), charge].filter(Boolean).join(' ');
  // Serves as both the accessible name of the section and the start of the spoken text. The
  // visible heading has its own, shorter wording for a generation.
  const question = isDeletion ? 'Delete node(s)?' : 'Generation needs approval to run';
  // The focus stays in the message field, which comes after the answers.
  const ask = useEffectEvent(() =>
    speak(`${question} ${count}. ${notes} Shift+Tab leads to the answers.`),
  );
  // The empty list ties the announcement to mounting: later changes to the count or the charge
  // aren't spoken. A following question is announced only if it mounts a new card instead of
  // updating this one. `ask` is an effect event and so doesn't belong in the list.
  useEffect(() => ask(), []);
  const { playClickSound, playHoverSound, stopHoverSound } = useSounds();
  // Makes the props that both answer buttons spread, so they share their sounds and the guard
  // against double clicks. Passing `act` as a function delays the answer until the click.
  const withSound = (act: () => void) => ({
    onPointerEnter: playHoverSound,
    onPointerLeave: stopHoverSound,
    // A second click could answer the next question, which appears in the same place.
    onClick: ignoreDoubleClick(() => {
      // Comes before `act`, which may lead to this card being removed.
      playClickSound();
      act();
    }),
  });
  return (
    <section
      className={styles.card}
      aria-label={question}
      data-testid="new-agent-generation-approval"
    >
      <header className={styles.header}>
        <Hand size={16} aria-hidden />
        <h3>
          {isDeletion ? 'Delete node(s)?' : 'Approve'} {nodes.length > 0 && <small>{count}</small>}
          {isSettled && <small>Nothing is left to {isDeletion ? 'delete' : 'generate'}</small>}
        </h3>
        {!isSettled && (
          <Button
            testId="new-agent-generation-reject"
            look="quiet"
            {...withSound(() => onReject(toolCall))}
          >
            {secondaryAction}
          </Button>
        )}
        <Button
          testId="new-agent-generation-approve"
          look={isDeletion && !isSettled ? 'danger' : 'primary'}
          {...withSound(() => onApprove(toolCall))}
        >
          {isSettled ? 'Continue' : primaryAction}
        </Button>
      </header>
      {notes && !isSettled && <p className={styles.notes}>{notes}</p>}
      {targets.length > 0 && (
        <ul className={styles.targets} data-testid="new-agent-generation-approval-nodes">
          {targets.map(({ nodeId, label, modelLabel, changes }, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: one node may be named twice.
            <li key={index}>
              <button
                type="button"
                className={styles.target}
                disabled={!nodeId || !onFocusNode}
                data-testid="new-agent-generation-approval-node"
                onClick={() => {
                  playClickSound();
                  // The button is already disabled without an id; the check also narrows the type
                  // for the call.
                  if (nodeId) onFocusNode?.(nodeId);
                }}
              >
                <span className={styles.label}>{label}</span>
                {modelLabel && <span className={styles.model}>{modelLabel}</span>}
              </button>
              {changes && <p className={styles.changes}>{changes}</p>}
            </li>
          ))}
        </ul>
      )}
    </section>
  );
}
