import type { CanvasDraft, KeptDraft } from '../../shared/draft.ts';
import { textOf } from '../../shared/fields.ts';
import { openingThatSaved } from '../../shared/opening.ts';
import { type CanvasDocument, EMPTY_DOCUMENT } from '../document/document.ts';
import { readDocument, readDraft } from '../document/files/read-document.ts';
import { indexNodes } from '../document/node-index.ts';
import { withCleared, writeProject } from './project-file.ts';

/** The changes between two states for the draft file. Unchanged nodes are left out. */
export function draftOf(before: CanvasDocument, after: CanvasDocument): CanvasDraft {
  const { nodes, ...fields } = after;
  const isChanged = ([name, value]: [string, unknown]) =>
    value !== before[name as keyof CanvasDocument];
  const known = indexNodes(before.nodes);
  const changed = nodes.filter((node) => known.get(node.id) !== node);
  const isReordered =
    before.nodes.length !== nodes.length ||
    nodes.some((node, index) => node.id !== before.nodes[index]?.id);
  return {
    ...(changed.length > 0 && { nodes: changed }),
    ...(isReordered && { order: nodes.map(({ id }) => id) }),
    ...withCleared(Object.fromEntries(Object.entries(fields).filter(isChanged))),
  };
}

function applyDraft(document: CanvasDocument, draft: CanvasDraft): CanvasDocument {
  const { nodes = [], order, ...fields } = readDraft(draft);
  // Without an order, the draft has neither added nor removed nodes, but another window may have.
  const index = new Map([...document.nodes, ...nodes].map((node) => [node.id, node]));
  const ids = order ?? [...index.keys()];
  return { ...document, ...fields, nodes: ids.flatMap((id) => index.get(id) ?? []) };
}

/** The canvas from a draft that contains all of it, without a project. */
export const wholeCanvas = ({ changes }: KeptDraft) =>
  changes.reduce((document, { draft }) => applyDraft(document, draft), EMPTY_DOCUMENT);

interface Restored {
  canvas: CanvasDocument;
  /**
   * Whether the project was changed somewhere else meanwhile. Then the person decides which version to
   * keep.
   */
  isChangedElsewhere: boolean;
}

/** The project together with its draft. Undefined when the draft contains nothing new. */
export function restoreDraft(
  document: CanvasDocument,
  stored: Record<string, unknown>,
  draft: KeptDraft,
): Restored | undefined {
  const later = changesSince(stored, draft);
  const missing = later ?? draft.changes;
  if (missing.length === 0) return undefined;
  const isAll = missing.length === draft.changes.length;
  const own =
    draft.isWhole && isAll
      ? wholeCanvas(draft)
      : missing.reduce((changed, change) => applyDraft(changed, change.draft), document);
  if (!later && hasSameContent(own, document)) return undefined;
  return { canvas: own, isChangedElsewhere: !later };
}

/** Whether two canvases differ in no more than the part of them that is in view. */
function hasSameContent(one: CanvasDocument, other: CanvasDocument) {
  // In the form in which a saved project is read, since the draft knows more about running generations.
  const contentOf = (canvas: CanvasDocument) => {
    const { viewport: _, callouts: __, ...content } = readDocument(writeProject(canvas));
    return JSON.stringify(content);
  };
  return contentOf(one) === contentOf(other);
}

/**
 * Older versions could leave drafts that were already saved. Their times differ from that of the save by
 * no more than this.
 */
const OLDER_SAVE_MS = 2000;

export const revisionOf = ({ revision }: Record<string, unknown>) =>
  typeof revision === 'number' ? revision : 0;

/**
 * The draft's changes that are missing in the project. Undefined when they were made on another version
 * of it.
 */
function changesSince(
  stored: Record<string, unknown>,
  { openingId, base, changes, begunAt }: KeptDraft,
) {
  if (begunAt !== undefined) {
    const savedAt = Date.parse(textOf(stored.updatedAt));
    return begunAt > savedAt + OLDER_SAVE_MS ? changes : [];
  }
  const last = openingThatSaved(stored);
  const revision = revisionOf(stored);
  // The project was saved by the same opening after the draft's base, so only later changes are missing.
  if (last?.id === openingId && revision >= (base?.revision ?? 0)) {
    return changes.filter(({ version }) => version > last.version);
  }
  return base?.revision === revision && base.openingId === last?.id ? changes : undefined;
}
