import { fieldsOf, listOf } from '../fields.ts';
import type { AgentToolCall, NamedControl, TurnIntent } from './run.ts';

type Call = Pick<AgentToolCall, 'toolName' | 'input'>;

/**
 * The wishes of a message that a tool call has to fulfil. One that is certain goes before what the
 * assistant chose, if that concerns a single node. All others only fill in what it left out, and where
 * the message names several values, only the assistant can tell which node each is meant for.
 */
export function turnIntentForCall(
  { named = {}, certain = [], ...wishes }: TurnIntent,
  call: Call,
  earlierCalls: readonly Call[] = [],
): TurnIntent {
  // Some models make a call for each node, so the earlier calls of the answer count as well.
  const chosen = [...earlierCalls, call].flatMap(settingsInCall);
  const mayReplace = (field: string) =>
    chosen.length === 1 && certain.includes(field as NamedControl);
  const mayFillIn = (field: string) =>
    // An update leaves out what is to stay as it is.
    call.toolName !== 'updateNodes' &&
    !(field in named) &&
    chosen.every((settings) => settings[field] === undefined);
  return Object.fromEntries(
    Object.entries(wishes).filter(([field]) => mayReplace(field) || mayFillIn(field)),
  );
}

/** The settings that a call gives to its pictures and clips, one entry for each. */
function settingsInCall({ toolName, input }: Call) {
  const { nodes, updates } = fieldsOf(input);
  if (toolName === 'updateNodes') {
    return listOf(updates).map((update) => fieldsOf(fieldsOf(update).patch));
  }
  return listOf(toolName === 'createNodes' && nodes)
    .map(fieldsOf)
    .filter(({ type }) => type === 'Image' || type === 'Video')
    .map(({ settings }) => fieldsOf(settings));
}
