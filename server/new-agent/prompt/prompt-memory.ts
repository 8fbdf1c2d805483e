/*
 * Writes what is remembered of earlier turns as lines for the prompt. `describeMemory` covers
 * goals, known nodes, edges and tool results; `describeProduction` covers queue jobs, reviews and
 * video projects. Both read the same stored state as unchecked fields, and cut lists and long
 * texts to fixed limits so that the prompt does not grow with the history.
 */
import { type Fields, fieldsOf, listOf } from '../../../shared/fields.ts';
import { formatGraphEdges } from './prompt-canvas.ts';
import { compact, labelled, labelledQuote, listed, oneLine, section, word } from './prompt-text.ts';

/**
 * Applied to the end of the list, after repeats are removed, whereas the canvas description keeps
 * the first edges.
 */
const MOST_EDGES = 40;
const MOST_TOOL_SUMMARIES = 6;
const MOST_JOBS = 8;
const MOST_REVIEWS = 8;
const MOST_PROJECTS = 6;
const LONGEST_ERROR = 120;
const LONGEST_REASON = 80;
const LONGEST_STATE = 100;

/**
 * Keeps the end of a list: of ten summaries with a limit of six, the fifth to the tenth. A limit
 * of 0 would keep all, because `slice(-0)` starts at the beginning.
 */
const lastOf = (value: unknown, most: number) => listOf(value).slice(-most).map(fieldsOf);
/**
 * Tells the model that a result exists without putting its address into the prompt.
 */
const presence = (url: unknown) => (url ? ' result=present' : '');

/** Describes the goals and results of earlier turns on this canvas. */
export function describeMemory(state: Fields) {
  const evidence = fieldsOf(state.evidence);
  // Each entry is a reference and its node id, written as "reference=id".
  const created = Object.entries(fieldsOf(evidence.createdNodeIds));
  const edges = formatGraphEdges(listOf(evidence.graphEdges));
  return [
    `Active goal: ${oneLine(state.activeGoal) || 'none'}.`,
    `Last concrete request: ${oneLine(state.lastConcreteRequest) || 'none'}.`,
    `Known created node refs: ${listed(created.map((pair) => pair.map(word).join('=')))}.`,
    `Known queued nodes: ${listed(listOf(evidence.queuedNodeIds).map(word))}.`,
    `Known durable graph edges: ${listed(edges.slice(-MOST_EDGES))}.`,
    ...section(
      'Recent tool evidence:',
      lastOf(evidence.latestToolSummaries, MOST_TOOL_SUMMARIES).map(
        ({ toolName, ok, summary, error }) =>
          `${toolName}: ${ok ? 'ok' : 'failed'} ${oneLine(summary)}` +
          labelledQuote('error', oneLine(error).slice(0, LONGEST_ERROR)),
      ),
    ),
  ];
}

/**
 * The defaults in the parameters apply to missing fields only; a stored null is passed on as null.
 * Projects are kept in an object, so "recent" there means last in the order of its keys.
 */
export const describeProduction = (state: Fields) => [
  ...section(
    'Durable recent queue jobs:',
    lastOf(fieldsOf(state.queueLedger).jobs, MOST_JOBS).map(
      ({ nodeId, status, model, resultUrl, errorMessage }) =>
        `${word(nodeId)}:${word(status)}${labelled('model', model)}${presence(resultUrl)}` +
        labelledQuote('error', compact(errorMessage, LONGEST_REASON)),
    ),
  ),
  ...section(
    'Durable recent take reviews:',
    lastOf(state.takeReviews, MOST_REVIEWS).map(
      ({ nodeId, verdict = 'needs_human_review', modelId, resultUrl, reason }) =>
        `${word(compact(nodeId))}:${word(verdict)}${labelled('model', modelId)}${presence(resultUrl)}` +
        labelledQuote('reason', compact(reason, LONGEST_REASON)),
    ),
  ),
  ...section(
    'Durable video project capsules:',
    lastOf(Object.values(fieldsOf(state.videoProjects)), MOST_PROJECTS).map(
      ({ projectId = 'project', stateRevision = 0, currentClipId, currentActualState }) =>
        `${word(compact(projectId))} rev=${word(stateRevision)}${labelled('clip', currentClipId)}` +
        labelledQuote('state', compact(currentActualState, LONGEST_STATE)),
    ),
  ),
];
