import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { type Fields, fieldsOf } from '../../../shared/fields.ts';
import { parseJson } from '../../../shared/parse-json.ts';
import type { ModelMessage, ModelPart, ModelRequest } from '../model-parts.ts';
import { checkInput } from './check-input.ts';
import { endless } from './server-events.ts';

/** The most tool calls in one answer. Services have the same limit. */
const MOST_CALLS = 128;

/**
 * The most errors that are reported for one call. They are sent again with each step, and the first
 * ones are enough to see the mistake.
 */
const MOST_OBJECTIONS = 10;

interface Call {
  index: unknown;
  id: string;
  name: string;
  written: string;
}

/** Assembles tool calls from the pieces in which they arrive. */
export function createToolCallReader({ tools = {}, messages }: ModelRequest) {
  const calls: Call[] = [];
  const usedIds = new Set(messages.flatMap(callIdsOf));

  /**
   * The call that a piece belongs to. Some gateways give all calls the same index or none, so a new
   * id also begins a new call.
   */
  function callOf({ index, id }: Fields) {
    const call = calls.findLast((one) => one.index === index);
    if (call && (!id || id === call.id)) return call;
    if (calls.length === MOST_CALLS) throw endless();
    const begun = { index, id: String(id ?? ''), name: '', written: '' };
    calls.push(begun);
    return begun;
  }

  /**
   * A unique id for a call. A model may reuse the id of an earlier call, whose result would then be
   * taken for the new one's.
   */
  function uniqueId(id: string) {
    const unique = id && !usedIds.has(id) ? id : `call_${randomUUID()}`;
    usedIds.add(unique);
    return unique;
  }

  return {
    add(piece: Fields) {
      const call = callOf(piece);
      const { name, arguments: written } = fieldsOf(piece.function);
      if (typeof name === 'string' && name) call.name = name;
      if (typeof written === 'string') call.written += written;
    },
    finish: () =>
      calls.map(({ id, name, written }): ModelPart => {
        const call = { type: 'tool-call', toolCallId: uniqueId(id), toolName: name } as const;
        return { ...call, ...readInput(tools, name, written) };
      }),
  };
}

const callIdsOf = ({ role, content }: ModelMessage) =>
  role === 'assistant' && typeof content !== 'string' ? content.map((one) => one.toolCallId) : [];

function readInput(tools: NonNullable<ModelRequest['tools']>, name: string, written: string) {
  const invalid = (input: unknown, reason: string) =>
    ({ input, invalid: true, error: new Error(reason) }) as const;
  const input = parseJson(written || '{}');
  if (input === undefined) {
    return invalid(written, `The arguments of ${name} are not valid JSON.`);
  }
  if (!Object.hasOwn(tools, name)) {
    const offered = Object.keys(tools).join(', ') || 'none';
    return invalid(input, `There is no tool "${name}" in this step. Available: ${offered}.`);
  }
  const checked = checkInput(tools[name]!.inputSchema, input);
  if (checked.success) return { input: checked.data };
  const first = new z.ZodError(checked.error.issues.slice(0, MOST_OBJECTIONS));
  return invalid(input, `The arguments of ${name} are not valid.\n${z.prettifyError(first)}`);
}
