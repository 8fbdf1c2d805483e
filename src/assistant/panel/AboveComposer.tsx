import type { AgentToolNodeLabels } from '../../../shared/agent/agent-node-labels.ts';
import { countWithNoun } from '../../../shared/count.ts';
import { assistantTools } from '../../agents/index.ts';
import { useNodes, useScene } from '../../document/store.ts';
import { useLingering } from '../../ui/use-lingering.ts';
import { assistant } from '../assistant.ts';
import { GenerationApprovalCard } from '../chat/GenerationApprovalCard.tsx';
import {
  isGenerationApprovalCard,
  keyOfCard,
  mergeCardNodeLabels,
  type ToolCard,
} from '../trace/tool-cards.ts';
import { focusActions } from './focus-actions.ts';
import styles from './new-agent-panel.module.css';
import { useConversation } from './use-conversation.ts';

/**
 * The questions that wait for an answer, or else the number of selected nodes that the next message is
 * about.
 */
export function AboveComposer() {
  const toolCards = useConversation((state) => state.toolCards);
  const waiting = toolCards.filter(isGenerationApprovalCard).toSorted((a, b) => a.order - b.order);
  if (waiting.length === 0) return <SelectedNodesTab />;
  const labels = mergeCardNodeLabels(toolCards);
  return (
    <div className={styles.questions}>
      {waiting.map((card) => (
        <Question key={keyOfCard(card)} card={card} labels={labels} />
      ))}
    </div>
  );
}

function Question({ card, labels }: { card: ToolCard; labels: AgentToolNodeLabels }) {
  // The canvas may change before the person answers, so the nodes are counted again after each change.
  useNodes((nodes) => nodes);
  return (
    <GenerationApprovalCard
      card={card}
      sharedNodeLabels={labels}
      {...assistantTools.findConcernedNodes(card.toolCall, card.runId, card.asked)}
      onApprove={assistant.runCanvasToolCall}
      onReject={assistant.rejectToolCall}
      onFocusNode={focusActions.onFocusNode}
    />
  );
}

/**
 * Shows how many nodes are selected. It covers the end of the conversation, which doesn't move when it
 * appears.
 */
function SelectedNodesTab() {
  const selected = useScene(({ selectedNodeIds, workflowId }) =>
    workflowId ? selectedNodeIds.length : 0,
  );
  const { shown, isLeaving } = useLingering(selected || undefined, 200);
  if (!shown) return null;
  const nodes = countWithNoun(shown, 'node');
  return (
    <div className={styles.tabPlace}>
      <p
        role="status"
        // The canvas has told it already.
        aria-live="off"
        className={styles.selected}
        aria-label={`${nodes} selected for the agent`}
        data-leaving={isLeaving || undefined}
        data-testid="new-agent-selected-nodes-tab"
      >
        {nodes} selected
      </p>
    </div>
  );
}
