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
    {/* An answer that was stopped or has failed says so. */}
    {tasks.length > 0 && (
      <ProgressList tasks={tasks} defaultOpen={tasks.at(-1)?.status === 'error'} />
    )}
    {reasoningText && <Reasoning text={reasoningText} />}
    {toolCards
      .filter(({ toolCall, result }) => !isHiddenAgentToolCall(toolCall, result))
      .map((card) => (
        <ToolCallCard key={card.toolCall.toolCallId} card={card} {...focus} />
      ))}
  </div>
);
