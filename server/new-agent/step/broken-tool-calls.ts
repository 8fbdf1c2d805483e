/*
 * Rebuilds the nodes of a malformed call by writing each one as JSON, removing the escapes and
 * searching the result for the missing fields. A field that already has the right type is kept,
 * and the search only fills gaps. Reference, type and position are not searched for, so they must
 * be intact.
 */
import { type Fields, fieldsOf, withoutUndefined } from '../../../shared/fields.ts';

const REPAIRED_TEXTS = ['imageModel', 'videoModel', 'aspectRatio', 'resolution'] as const;

export const REPAIR_REASON =
  'Recovered malformed createNodes arguments from escaped tool-call keys.';

/**
 * Repairs a call of `createNodes`. Some models write a node's fields as escaped text into one of
 * its keys. Undefined when the nodes can't be completed.
 */
export function repairBrokenCreateNodesInput(input: unknown) {
  const { nodes } = fieldsOf(input);
  if (!Array.isArray(nodes) || !nodes.length) return undefined;
  const repaired = nodes.map(repairNode);
  // One node without a reference, type or position gives up the whole call, since the others may
  // refer to it. At least one node must also have a title, prompt or setting.
  const isWhole = repaired.every(({ clientRef, type, position }) => clientRef && type && position);
  const hasFound = repaired.some(({ title, prompt, settings }) => title || prompt || settings);
  return isWhole && hasFound ? { nodes: repaired } : undefined;
}

function repairNode(given: unknown) {
  const node = fieldsOf(given);
  // Each pass removes one level of escaping. A key that holds \" becomes \\\" in JSON, then \"
  // after the first pass and a bare quote after the second.
  const text = unescaped(unescaped(JSON.stringify(node)));
  const found = (name: string, known: unknown) =>
    typeof known === 'string' ? known : textIn(text, name);

  // Real setting names consist of word characters. Keys with quotes, colons or spaces hold the
  // escaped text and are left out.
  const known = Object.fromEntries(
    Object.entries(fieldsOf(node.settings)).filter(([name]) => /^\w+$/.test(name)),
  );
  const settings: Fields = withoutUndefined({
    ...known,
    ...Object.fromEntries(REPAIRED_TEXTS.map((name) => [name, found(name, known[name])])),
    videoDuration: Number.isFinite(known.videoDuration)
      ? known.videoDuration
      : numberIn(text, 'videoDuration'),
  });
  // Empty settings become undefined, because an empty object is truthy and would pass for a
  // recovered field.
  const { clientRef, type, position, referenceAssetId } = node;
  return withoutUndefined({
    clientRef,
    type,
    title: found('title', node.title),
    prompt: found('prompt', node.prompt),
    position,
    settings: Object.keys(settings).length ? settings : undefined,
    referenceAssetId: typeof referenceAssetId === 'string' ? referenceAssetId : undefined,
  });
}

const unescaped = (text: string) => text.replace(/\\([\\"])/g, '$1');
const textIn = (text: string, name: string) =>
  new RegExp(`"${name}"\\s*:\\s*"([^"]*)"`, 'i').exec(text)?.[1];

/**
 * Accepts the number with or without an opening quote. Something like 1.2.3 matches the pattern
 * but isn't a number, so it gives undefined.
 */
function numberIn(text: string, name: string) {
  const found = new RegExp(`"${name}"\\s*:\\s*"?([\\d.]+)`, 'i').exec(text)?.[1];
  return found && Number.isFinite(Number(found)) ? Number(found) : undefined;
}
