/*
 * Turns a played round and its faults into one text to read. The nodes of the first message give
 * the opening canvas, each log entry then becomes one or more lines in the order of the log, and
 * the faults close the text.
 */
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import type { Fault } from './checks.ts';
import type { Happening, Round } from './round.ts';

/**
 * Non-strings are shown as JSON, so `value` must be something JSON can express. A text of 450
 * characters keeps its first 400, followed by “… (450 characters)”.
 */
const short = (value: unknown, most = 400) => {
  const text = typeof value === 'string' ? value : JSON.stringify(value);
  return text.length > most ? `${text.slice(0, most)}… (${text.length} characters)` : text;
};

/** The round as a story: what was there, what was said and done, and what is wrong with it. */
export function describeRound({ seed, isCareful, mode, log }: Round, faults: readonly Fault[]) {
  // Only the first entry is asked for the canvas, so cards that appear later show up through the
  // log alone. An empty log lists no cards.
  const [first] = log;
  const nodes = first?.type === 'message' ? first.nodes : [];
  return [
    `Seed ${seed}, ${isCareful ? 'a careful' : 'a careless'} model, ${mode === 'auto' ? 'without questions ("Yolo")' : 'with questions'}`,
    'On the canvas:',
    ...nodes.map((node) => `  ${describeNode(node)}`),
    ...log.flatMap((one) => describe(one)),
    'Wrong:',
    ...faults.map(({ kind, told }) => `  ${kind}: ${told}`),
  ].join('\n');
}

const describeNode = ({ id, type, title, status, prompt, parentIds }: WorkflowNode) =>
  `${id}: ${type} "${title}", ${status}${parentIds.length ? `, from ${parentIds.join()}` : ''}: ${short(prompt, 100)}`;

function describe(one: Happening): string | readonly string[] {
  switch (one.type) {
    case 'message':
      return [
        '',
        `PERSON: ${one.text}${one.selected.length ? ` [selected: ${one.selected}]` : ''}`,
      ];
    case 'answer': {
      const { text, toolCalls = [] } = one.reply;
      return [
        `  MODEL${one.mistakes.length ? ` (${one.mistakes.join(', ')})` : ''}:${text === undefined ? '' : ` "${text}"`}`,
        ...toolCalls.map(({ id, name, input }) => `    ${id} ${name} ${short(input)}`),
      ];
    }
    case 'call': {
      const { ok, error, createdNodeIds, queuedNodeIds, warnings = [] } = one.result;
      // Drops warnings whose code ends in “Queue”; one with that word elsewhere in its code stays.
      const news = warnings.filter(({ code }) => !/Queue$/.test(code));
      const told = ok ? { createdNodeIds, queuedNodeIds, news } : { error };
      return `    → ${one.call.toolCallId} ${ok ? 'ok' : 'refused'} ${short(told)}`;
    }
    case 'question':
      return `    ? ${one.call.toolName} ${one.nodeIds}: ${one.isAllowed ? 'Yes' : 'No'}`;
    case 'order':
      return `    $ ${one.byHand ? 'by hand, ' : ''}${one.node.id} ${short(one.node.prompt, 100)}`;
    case 'delivery':
      // Prints what stands between the first and second colon: “a:b:c” gives “b”.
      return `    ${one.isMade ? 'made' : 'FAILED'}: ${one.jobId.split(':')[1]}`;
    case 'hand':
      return `  BY HAND: ${one.deed} ${one.nodeId ?? ''} ${one.text ?? ''}`;
    case 'end':
      return [
        ...one.lines.map(({ text, status }) => `  [${status}] ${text}`),
        `  ANSWER: ${short(one.said)}`,
      ];
  }
}
