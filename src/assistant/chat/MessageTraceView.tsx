import { isHiddenAgentToolCall } from '../../../shared/agent/agent-tool-presentation.ts';
import type { RunTrace } from '../trace/replay.ts';
import styles from './message.module.css';
import { ProgressList } from './ProgressList.tsx';
import { Reasoning } from './Reasoning.tsx';
import { ToolCallCard } from './ToolCallCard.tsx';
import type { FocusActions } from './ToolDetailText.tsx';

/** The steps and thoughts behind an answer of a saved conversation. */
export const MessageTraceView = ({
  trace: { tasks, reasoningText, toolCards },
  ...focus
}: { trace: RunTrace } & FocusActions) => (
  <div className={styles.trace}>
    {tasks.length > 0 && <ProgressList tasks={tasks} />}
    {reasoningText && <Reasoning text={reasoningText} />}
    {toolCards
      .filter(({ toolCall, result }) => !isHiddenAgentToolCall(toolCall, result))
      .map((card) => (
        <ToolCallCard key={card.toolCall.toolCallId} card={card} {...focus} />
      ))}
  </div>
);
