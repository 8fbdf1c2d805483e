import type { CanvasDraft, KeptDraft } from '../../shared/draft.ts';
import { textOf } from '../../shared/fields.ts';
import { isMadeFrom, openingThatSaved, versionSavedBy } from '../../shared/opening.ts';
import { type CanvasDocument, EMPTY_DOCUMENT } from '../document/document.ts';
import { readDocument, readDraft } from '../document/files/read-document.ts';
import { indexNodes } from '../document/node-index.ts';
import { joinChanges } from './join-changes.ts';
import { isSame } from './join-nodes.ts';
import { writeProject } from './project-file.ts';

/** The changes between two states for the draft file. Unchanged nodes are left out. */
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

/**
 * What the changed parts of the canvas were when it was saved. Parts in `told` are left out, and the
 * others added to it: nodes by their id, all else by its name.
 */
export function findReplaced(saved: CanvasDocument, now: CanvasDocument, told: Set<string>) {
  const isNews = (name: string) => !told.has(name) && told.add(name);
  const { nodes = [], viewport: _, ...others } = draftOf(now, saved);
  return {
    ...Object.fromEntries(Object.entries(others).filter(([name]) => isNews(name))),
    nodes: nodes.filter(({ id }) => isNews(id)),
  };
}

function applyDraft(document: CanvasDocument, draft: CanvasDraft): CanvasDocument {
  const { nodes = [], order, replaced: _, ...rest } = readDraft(draft);
  // Without an order, the draft has neither added nor removed nodes, but another window may have.
  const index = new Map([...document.nodes, ...nodes].map((node) => [node.id, node]));
  const ids = order ?? [...index.keys()];
  return { ...document, ...rest, nodes: ids.flatMap((id) => index.get(id) ?? []) };
}

/**
 * The last state that the canvas and the stored project have in common. Undefined if the draft doesn't tell
 * what its changes have replaced.
 */
function findCommonState(
  canvas: CanvasDocument,
  { changes, openingId }: KeptDraft,
  stored: Record<string, unknown>,
) {
  if (changes.some(({ draft }) => !draft.replaced)) return undefined;
  const saved = changes.reduceRight(
    (earlier, { draft }) => applyDraft(earlier, draft.replaced ?? {}),
    canvas,
  );
  // The window may have ended before it heard that its last changes were saved.
  const known = versionSavedBy(openingId, stored) ?? 0;
  return changes
    .filter(({ version }) => version <= known)
    .reduce((later, { draft }) => applyDraft(later, draft), saved);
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
  if (later) return { canvas: own, isChangedElsewhere: false };
  const saved =
    draft.base && isMadeFrom(draft.base, stored) ? findCommonState(own, draft, stored) : undefined;
  const joined = saved && joinChanges(saved, own, document);
  const canvas = joined ?? own;
  if (hasSameContent(canvas, document)) return undefined;
  return { canvas, isChangedElsewhere: !joined };
}

/** Whether two canvases differ in no more than the part of them that is in view. */
function hasSameContent(one: CanvasDocument, other: CanvasDocument) {
  // In the form in which a saved project is read, since the draft knows more about running generations.
  const read = (canvas: CanvasDocument) => {
    const { title, nodes, groups } = readDocument(writeProject(canvas));
    return { title, nodes, groups };
  };
  return isSame(read(one), read(other));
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
