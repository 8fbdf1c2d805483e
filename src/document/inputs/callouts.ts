import type { WorkflowNode } from '../../../shared/workflow-node.ts';

/** The letters of the suffixes, without those that look like digits. */
export const CALLOUT_SUFFIX_ALPHABET = 'ABCDEFGHJKLMNPQRSTUVWXYZ';
const BASE = CALLOUT_SUFFIX_ALPHABET.length;
const CODE = new RegExp(`^([1-9][0-9]*)([${CALLOUT_SUFFIX_ALPHABET}]*)$`);

/** The counters for new codes. They are saved with the project, so that no code is used twice. */
export interface CalloutState {
  nextCalloutNumber: number;
  /** For each number, the ordinal of its next suffix. */
  calloutSuffixCursor: Record<string, number>;
}

export const INITIAL_CALLOUTS: CalloutState = { nextCalloutNumber: 1, calloutSuffixCursor: {} };

export function parseCalloutCode(text: string | undefined) {
  const match = CODE.exec(text?.trim() ?? '');
  return match ? { stem: Number(match[1]), suffix: match[2] ?? '' } : undefined;
}

export function formatCalloutCode(stem: number, suffix: string) {
  if (!Number.isInteger(stem) || stem < 1) throw new Error(`Invalid callout stem: ${stem}`);
  calloutSuffixOrdinal(suffix);
  return `${stem}${suffix}`;
}

export function calloutSuffixForOrdinal(ordinal: number) {
  if (!Number.isInteger(ordinal) || ordinal < 0) {
    throw new Error(`Invalid callout suffix ordinal: ${ordinal}`);
  }
  let suffix = '';
  for (let rest = ordinal; rest > 0; rest = Math.floor((rest - 1) / BASE)) {
    suffix = CALLOUT_SUFFIX_ALPHABET[(rest - 1) % BASE] + suffix;
  }
  return suffix;
}

export function calloutSuffixOrdinal(suffix: string) {
  let ordinal = 0;
  for (const letter of suffix) {
    const position = CALLOUT_SUFFIX_ALPHABET.indexOf(letter);
    if (position < 0) throw new Error(`Invalid callout suffix: ${suffix}`);
    ordinal = ordinal * BASE + position + 1;
  }
  return ordinal;
}

export function compareCalloutCodes(a: string, b: string) {
  const [first, second] = [parseCalloutCode(a), parseCalloutCode(b)];
  if (!first || !second) return a < b ? -1 : Number(a > b);
  return (
    first.stem - second.stem ||
    calloutSuffixOrdinal(first.suffix) - calloutSuffixOrdinal(second.suffix)
  );
}

/** The counters after this code, so that it isn't given out again. */
export function reserveCalloutCode(state: CalloutState, code: string | undefined): CalloutState {
  const parsed = parseCalloutCode(code);
  if (!parsed) return state;
  const { stem, suffix } = parsed;
  const cursor = state.calloutSuffixCursor;
  const isReserved =
    stem < state.nextCalloutNumber && calloutSuffixOrdinal(suffix) < (cursor[stem] ?? 1);
  if (isReserved) return state;
  return {
    nextCalloutNumber: Math.max(state.nextCalloutNumber, stem + 1),
    calloutSuffixCursor: suffix
      ? { ...cursor, [stem]: Math.max(cursor[stem] ?? 1, calloutSuffixOrdinal(suffix) + 1) }
      : cursor,
  };
}

export const allocateIndependentCode = (state: CalloutState) => ({
  code: formatCalloutCode(state.nextCalloutNumber, ''),
  state: { ...state, nextCalloutNumber: state.nextCalloutNumber + 1 },
});

/**
 * The code for a copy: the original's number with the next suffix. Changes the cursor, so that the next
 * copy gets another one.
 */
function takeDuplicateCode(cursor: Record<string, number>, source: string) {
  const parsed = parseCalloutCode(source);
  if (!parsed) throw new Error(`Invalid source callout code: ${source}`);
  const ordinal = cursor[parsed.stem] ?? 1;
  cursor[parsed.stem] = ordinal + 1;
  return formatCalloutCode(parsed.stem, calloutSuffixForOrdinal(ordinal));
}

export function allocateDuplicateCode(state: CalloutState, source: string) {
  const calloutSuffixCursor = { ...state.calloutSuffixCursor };
  const code = takeDuplicateCode(calloutSuffixCursor, source);
  return { code, state: { ...state, calloutSuffixCursor } };
}

/** Gives codes to nodes without one, avoiding all codes that are in use. */
export function fillCalloutCodes(state: CalloutState, nodes: readonly WorkflowNode[]) {
  let next = nodes.reduce((reached, node) => reserveCalloutCode(reached, node.calloutCode), state);
  const coded = nodes.map((node) => {
    if (node.calloutCode) return node;
    const { code, state: after } = allocateIndependentCode(next);
    next = after;
    return { ...node, calloutCode: code };
  });
  return { nodes: coded, state: next };
}

/** Gives new codes to all of these nodes. */
export const assignIndependentCodes = (state: CalloutState, nodes: readonly WorkflowNode[]) =>
  fillCalloutCodes(
    state,
    nodes.map((node) => ({ ...node, calloutCode: undefined })),
  );

/** Gives codes to copies, each derived from its original's code. */
export function assignDuplicateCodes(
  state: CalloutState,
  nodes: readonly WorkflowNode[],
  sourceCodes: readonly string[],
) {
  if (nodes.length !== sourceCodes.length) {
    throw new Error('Duplicate callout assignment requires one source code per node');
  }
  const calloutSuffixCursor = { ...state.calloutSuffixCursor };
  const coded = nodes.map((node, index) => ({
    ...node,
    calloutCode: takeDuplicateCode(calloutSuffixCursor, sourceCodes[index] as string),
  }));
  return { nodes: coded, state: { ...state, calloutSuffixCursor } };
}
