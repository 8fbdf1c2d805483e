import type {
  AgentRunEvent,
  AgentToolResult,
  GenerationEvidence,
} from '../../../shared/agent/run.ts';
import { isUserRejectedResult } from '../../../shared/agent/tool-error-text.ts';
import { SERVER_EXECUTED_TOOLS } from '../../../shared/agent/tool-names.ts';
import { lookUp } from '../../../shared/fields.ts';
import { agentModelDisplayName } from '../agent-models.ts';

/** A line in the list of the assistant's steps. */
export interface ProgressTask {
  id: string;
  text: string;
  status: 'approval' | 'pending' | 'running' | 'completed' | 'skipped' | 'error';
  /** For the line of the canvas tools: whether one of them has changed the canvas so far. */
  hasChangedCanvas?: boolean;
  /** For the line of the generations: the nodes that still lack their result because one has failed. */
  missingNodeIds?: readonly string[];
}

type Tasks = readonly ProgressTask[];

const LEFT_OUT = 'left-out-';

/** Whether the line tells of something that the assistant didn't get. */
export const isAboutLeftOut = ({ id }: ProgressTask) => id.startsWith(LEFT_OUT);

const isOpen = ({ status }: ProgressTask) => status === 'running' || status === 'pending';

/**
 * Adds a line, or changes the one with the same id. The newest news stand last, and below them what still
 * runs or waits, since only the end of a long list is in sight.
 */
export function upsertProgressTask(tasks: Tasks, task: ProgressTask): Tasks {
  const known = tasks.find(({ id }) => id === task.id);
  const next = { ...known, ...task };
  if (known?.text === next.text && known.status === next.status) {
    return tasks.map((other) => (other === known ? next : other));
  }
  const lines = [...tasks.filter((other) => other !== known), next];
  return [...lines.filter((line) => !isOpen(line)), ...lines.filter(isOpen)];
}

const WORKING = { id: 'working', text: 'Working', status: 'running' } as const;
const ASKING = { id: 'question', text: 'Waiting for your answer', status: 'approval' } as const;

/** The lines with one at the end that tells whether the assistant works or waits for the person. */
export function withPresentState(
  tasks: Tasks,
  { isRunning, isAsking }: { isRunning: boolean; isAsking: boolean },
): Tasks {
  if (isAsking) return [...tasks.filter(({ status }) => status !== 'running'), ASKING];
  return isRunning && tasks.at(-1)?.status !== 'running' ? [...tasks, WORKING] : tasks;
}

function toolResultProgressTask(result: AgentToolResult): ProgressTask {
  if (isUserRejectedResult(result)) return task('tools', 'Tool skipped by user', 'skipped');
  if (result.skipped) return task('tools', 'Step skipped', 'skipped');
  if (result.ok === false) return task('tools', 'Canvas change failed', 'error');
  if (result.toolName === 'readImageNodes') return task('tools', 'Images reviewed', 'completed');
  if (result.toolName === 'queueNodes' && result.queuedNodeIds?.length === 0) {
    return task('tools', 'Nothing was left to generate', 'skipped');
  }
  return { ...task('tools', 'Canvas updated', 'completed'), hasChangedCanvas: true };
}

/** The last lines of an answer. Whatever the assistant says, only its calls show what it has done. */
function endingLines(tasks: Tasks): ProgressTask[] {
  const lineOf = (wanted: string) => tasks.find(({ id }) => id === wanted);
  const isMissing = (lineOf('generation')?.missingNodeIds ?? []).length > 0;
  const hasFailed =
    isMissing || ['tools', 'generation'].some((id) => lineOf(id)?.status === 'error');
  const outcome = hasFailed
    ? task('model', 'Some steps failed', 'error')
    : task('model', 'Canvas work complete', 'completed');
  return [
    lineOf('tools')?.hasChangedCanvas ? outcome : task('model', 'Canvas unchanged', 'skipped'),
    task('response', hasFailed ? 'Response written' : 'Done', 'completed'),
  ];
}

const task = (id: string, text: string, status: ProgressTask['status']) => ({ id, text, status });

const WAITING = task('model', 'Waiting for model output', 'running');

/** The lines after a new event of a running answer. */
export const followProgress = (tasks: Tasks, event: AgentRunEvent) =>
  linesOf(tasks, event, { isReplay: false }).reduce(upsertProgressTask, tasks);

/** The lines after an event of a saved run, which say how the step has ended. */
export const replayProgress = (tasks: Tasks, event: AgentRunEvent) =>
  linesOf(tasks, event, { isReplay: true }).reduce(upsertProgressTask, tasks);

function linesOf(
  tasks: Tasks,
  event: AgentRunEvent,
  { isReplay }: { isReplay: boolean },
): ProgressTask[] {
  switch (event.type) {
    case 'run_started': {
      const { modelName } = event.model ?? {};
      const by = modelName ? ` with ${agentModelDisplayName(modelName)}` : '';
      const start = task('start', `Run started${by}`, 'completed');
      const leftOut = (event.leftOut ?? []).map((text, index) =>
        task(`${LEFT_OUT}${index}`, text, 'skipped'),
      );
      return isReplay ? [start, ...leftOut] : [start, ...leftOut, WAITING];
    }
    case 'model_request_started':
      return [WAITING];
    case 'model_waiting':
      return isReplay ? [WAITING] : [];
    case 'model_stream_started':
      return [task('model', 'Model output received', 'completed')];
    case 'model_first_event_timeout':
    case 'model_stream_idle_timeout':
      return [
        task('model', event.detail || `Model stream timed out${isReplay ? '' : '.'}`, 'error'),
      ];
    case 'reasoning_start':
      return [task('reasoning', 'Receiving model reasoning', 'running')];
    case 'reasoning_end':
      return [task('reasoning', 'Reasoning received', 'completed')];
    case 'reasoning_unavailable': {
      const text = isReplay ? 'Reasoning received' : 'No visible reasoning tokens returned';
      return [task('reasoning', event.detail || text, 'completed')];
    }
    case 'assistant_delta':
      return [task('response', 'Writing response', 'running')];
    case 'tool_call':
      return event.frontendExecuted ? [task('model', 'Working on the canvas', 'completed')] : [];
    case 'tool_result':
      // Reading a skill or a picture changes no canvas.
      return event.result.ok && SERVER_EXECUTED_TOOLS.has(event.toolName)
        ? []
        : [toolResultProgressTask(event.result)];
    case 'awaiting_tool_results':
      return [...writtenLines(tasks), task('tools', 'Applying canvas changes', 'running')];
    case 'awaiting_generation':
      return [
        ...writtenLines(tasks),
        task('generation', event.detail || 'Waiting for generated media', 'running'),
      ];
    case 'generation_observed': {
      const text = isReplay ? 'Waiting for generated media' : 'Generation settled';
      const status = lookUp(GENERATION_ENDINGS, event.status) ?? 'skipped';
      const missingNodeIds = findMissing(tasks, event.jobs);
      return [{ ...task('generation', event.detail || text, status), missingNodeIds }];
    }
    case 'run_completed':
      return endingLines(tasks);
    case 'run_cancelled':
      return [...stoppedLines(tasks, STOPPED_WAIT), task('model', 'Run cancelled', 'error')];
    case 'run_error': {
      const text = event.error || 'Run failed';
      const texts = isReplay ? STOPPED_WAIT : { response: text };
      return [...stoppedLines(tasks, texts), task('model', text, 'error')];
    }
    default:
      return [];
  }
}

/** The line of the words that came before a wait, which nobody writes on now. */
const writtenLines = (tasks: Tasks) =>
  tasks.some(({ id, status }) => id === 'response' && status === 'running')
    ? [task('response', 'Response written', 'completed')]
    : [];

/** The nodes whose generation has failed, and that no later one has made. */
function findMissing(tasks: Tasks, jobs: GenerationEvidence['jobs'] = []) {
  const earlier = tasks.find(({ id }) => id === 'generation')?.missingNodeIds ?? [];
  const idsOf = (wanted: string) =>
    jobs.filter(({ status }) => status === wanted).map(({ nodeId }) => nodeId);
  const made = idsOf('succeeded');
  return [...new Set([...earlier, ...idsOf('failed')])].filter((id) => !made.includes(id));
}

const GENERATION_ENDINGS = { succeeded: 'completed', failed: 'error' } as const;

const STOPPED_WAIT = { generation: 'Agent generation wait stopped' };

/**
 * The unfinished lines of a run that has ended, shown as errors. `texts` holds other texts for some of
 * them.
 */
const stoppedLines = (tasks: Tasks, texts: Readonly<Record<string, string>>) =>
  tasks.filter(isOpen).map(({ id, text }) => task(id, lookUp(texts, id) ?? text, 'error'));
