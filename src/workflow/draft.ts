import type { CanvasDraft, KeptDraft } from '../../shared/draft.ts';
import { textOf } from '../../shared/fields.ts';
import { openingThatSaved } from '../../shared/opening.ts';
import { type CanvasDocument, EMPTY_DOCUMENT } from '../document/document.ts';
import { readDraft } from '../document/files/read-document.ts';
import { indexNodes } from '../document/node-index.ts';

/** What the draft file has to learn; nodes that kept their object are left out. */
export function draftOf(before: CanvasDocument, after: CanvasDocument): CanvasDraft {
  const known = indexNodes(before.nodes);
  const changed = after.nodes.filter((node) => known.get(node.id) !== node);
  const isReordered =
    before.nodes.length !== after.nodes.length ||
    after.nodes.some((node, index) => node.id !== before.nodes[index]?.id);
  return {
    ...(changed.length > 0 && { nodes: changed }),
    ...(isReordered && { order: after.nodes.map(({ id }) => id) }),
    ...(before.groups !== after.groups && { groups: after.groups }),
    ...(before.title !== after.title && { title: after.title }),
    ...(before.viewport !== after.viewport && { viewport: after.viewport }),
    ...(before.callouts !== after.callouts && { callouts: after.callouts }),
  };
}

function applyDraft(document: CanvasDocument, draft: CanvasDraft): CanvasDocument {
  const { nodes = [], order, ...rest } = readDraft(draft);
  const index = new Map([...document.nodes, ...nodes].map((node) => [node.id, node]));
  const ids = order ?? document.nodes.map(({ id }) => id);
  return { ...document, ...rest, nodes: ids.flatMap((id) => index.get(id) ?? []) };
}

/** The canvas of a draft that needs no project to stand on. */
export const wholeCanvas = ({ changes }: KeptDraft) =>
  changes.reduce((document, { draft }) => applyDraft(document, draft), EMPTY_DOCUMENT);

interface Restored {
  canvas: CanvasDocument;
  /** The project is another one by now: the person decides which of the two goes on. */
  isChangedElsewhere: boolean;
}

/** The stored project as it was last on the screen; nothing when the draft adds nothing to it. */
export function restoreDraft(
  document: CanvasDocument,
  stored: Record<string, unknown>,
  draft: KeptDraft,
): Restored | undefined {
  const later = changesSince(stored, draft);
  if (!later)
    return draft.isWhole ? { canvas: wholeCanvas(draft), isChangedElsewhere: true } : later;
  if (later.length === 0) return undefined;
  const isAll = later.length === draft.changes.length;
  const canvas =
    draft.isWhole && isAll
      ? wholeCanvas(draft)
      : later.reduce((changed, change) => applyDraft(changed, change.draft), document);
  return { canvas, isChangedElsewhere: false };
}

/** Older versions left changes behind that a save had overtaken, and wrote them down with the save. */
const OLDER_SAVE_MS = 2000;

export const revisionOf = ({ revision }: Record<string, unknown>) =>
  typeof revision === 'number' ? revision : 0;

/** The changes that the project lacks; nothing when it isn't the one that they were made on. */
function changesSince(
  stored: Record<string, unknown>,
  { openingId, base, changes, begunAt }: KeptDraft,
) {
  if (begunAt !== undefined) {
    const savedAt = Date.parse(textOf(stored.updatedAt));
    return begunAt > savedAt + OLDER_SAVE_MS ? changes : undefined;
  }
  const last = openingThatSaved(stored);
  const revision = revisionOf(stored);
  // A save of the same opening that it never heard of, or that was its last.
  if (last?.id === openingId && revision >= (base?.revision ?? 0)) {
    return changes.filter(({ version }) => version > last.version);
  }
  return base?.revision === revision && base.openingId === last?.id ? changes : undefined;
}
