import type { AgentRunEvent } from '../../../shared/agent/run.ts';
import type { AgentRunRecord } from '../store/run-record.ts';

const MAX_CONTINUATION_STEPS = 12;
/** The limit for all steps, including those that only read something, because they cost money too. */
const MOST_STEPS = 40;

export const STEP_LIMIT_REACHED = `The agent reached the ${MAX_CONTINUATION_STEPS}-step tool continuation limit.`;

/** The tools that change nothing on the canvas. */
const LOOKING_TOOLS = [
  'loadSkill',
  'read_image',
  'analyze_video',
  'readImageNodes',
  'reviewGeneratedTake',
  'updateVideoProjectState',
];

/**
 * Counts the step that has just ended. Returns whether the model can only write its last message now.
 */
export function countStep(run: AgentRunRecord) {
  const { events } = run;
  if (hasWorked(events)) run.continuationSteps += 1;
  const steps = events.filter(({ type }) => type === 'model_request_started').length;
  return run.continuationSteps >= MAX_CONTINUATION_STEPS || steps >= MOST_STEPS;
}

/**
 * Whether the last step has changed the canvas, generated a node again or failed. A step that looks
 * at results or waits for the first ones doesn't count, or a careful film would never be finished.
 */
function hasWorked(events: readonly AgentRunEvent[]) {
  const start = events.findLastIndex(({ type }) => type === 'model_request_started');
  const madeBefore = new Set(
    resultsIn(events.slice(0, start)).flatMap(({ result }) => result.queuedNodeIds ?? []),
  );
  return resultsIn(events.slice(start)).some(({ toolName, result }) => {
    if (!result.ok) return true;
    return toolName === 'queueNodes'
      ? result.queuedNodeIds?.some((id) => madeBefore.has(id))
      : !LOOKING_TOOLS.includes(toolName);
  });
}

const resultsIn = (events: readonly AgentRunEvent[]) =>
  events.filter((event) => event.type === 'tool_result');
