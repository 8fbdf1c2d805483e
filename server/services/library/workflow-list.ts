import { readFileSync, statSync } from 'node:fs';
import { setImmediate } from 'node:timers/promises';
import { messageOf } from '../../../shared/failure.ts';
import { listOf, stringOf, textOf, timeTextOf } from '../../../shared/fields.ts';
import type { StoredDocument, WorkflowSummary } from '../../../shared/library-documents.ts';
import { parseJson } from '../../../shared/parse-json.ts';
import { byUpdate, idOf, summarizeDocuments } from './document-folder.ts';
import { hasWorkflowAccess, openWorkflow } from './workflow-access.ts';
import { normalizeAccount } from './workflow-accounts.ts';

/**
 * All projects that the account may open, the newest first. Projects without an owner then belong
 * to the account.
 */
export async function listWorkflows(
  workflowsDir: string,
  account: unknown,
): Promise<WorkflowSummary[]> {
  const reader = normalizeAccount(account);
  if (!reader) return [];
  const found: WorkflowSummary[] = [];
  const entries = await summarizeDocuments(workflowsDir, 3, toListEntry, toDamagedEntry);
  for (const { path, summary: entry } of entries) {
    if (entry.ownerId || entry.summary.isDamaged) {
      if (!entry.ownerId || hasWorkflowAccess(entry, reader)) found.push(describeSharing(entry));
      continue;
    }
    try {
      const claimed = openWorkflow(path, reader);
      if (claimed) found.push(toWorkflowSummary(claimed));
    } catch (error) {
      console.warn(`[Library] A project found no owner: ${messageOf(error)}`);
      found.push(entry.summary);
    }
    await setImmediate();
  }
  return found.sort(byUpdate);
}

export const listRecentWorkflows = async (
  workflowsDir: string,
  limit = 10,
  offset = 0,
  account?: unknown,
) => (await listWorkflows(workflowsDir, account)).slice(offset, offset + Math.max(0, limit));

/** The summary, with a mark if more than one account may open the project. */
const describeSharing = ({ accessAccountIds, summary }: ListEntry): WorkflowSummary =>
  listOf(accessAccountIds).length > 0 ? { ...summary, isShared: true } : summary;

interface ListEntry extends StoredDocument {
  ownerId?: unknown;
  accessAccountIds?: unknown;
  summary: WorkflowSummary;
}

const toListEntry = (workflow: StoredDocument): ListEntry => ({
  ownerId: workflow.ownerId,
  accessAccountIds: workflow.accessAccountIds,
  summary: toWorkflowSummary(workflow),
});

function toDamagedEntry(path: string, known?: ListEntry): ListEntry {
  const { title, ...owners } = known
    ? { ...known, title: known.summary.title }
    : readDamagedWorkflow(path);
  const summary = {
    nodeCount: 0,
    imageUrls: [],
    updatedAt: statSync(path).mtime.toISOString(),
    ...known?.summary,
    id: idOf(path),
    title,
    isDamaged: true as const,
  };
  return { ...owners, summary };
}

/**
 * The title and the owners of a damaged project, as far as they can still be read. Only fields of
 * the project itself are considered, not those of its nodes.
 */
export function readDamagedWorkflow(path: string) {
  const text = readFileSync(path, 'utf8');
  const field = (name: string) => {
    const value = new RegExp(`^  "${name}": ("(?:[^"\\\\]|\\\\.)*"|\\[[^\\]]*\\])`, 'm').exec(
      text,
    )?.[1];
    return parseJson(value);
  };
  const [title, ownerId, accessAccountIds] = ['title', 'ownerId', 'accessAccountIds'].map(field);
  return { title: textOf(title) || undefined, ownerId, accessAccountIds };
}

function toWorkflowSummary(workflow: StoredDocument): WorkflowSummary {
  const nodes = Array.isArray(workflow.nodes) ? workflow.nodes : [];
  const imageUrls = getWorkflowImageUrls(nodes);
  return {
    id: workflow.id as string,
    title: stringOf(workflow.title),
    createdAt: timeTextOf(workflow.createdAt),
    updatedAt: timeTextOf(workflow.updatedAt),
    coverUrl: stringOf(workflow.coverUrl),
    nodeCount: nodes.length,
    imageUrls,
  };
}

const MOST_SUMMARY_IMAGES = 2;

function getWorkflowImageUrls(nodes: unknown[]) {
  const found = new Set<string>();
  for (const node of nodes as (StoredDocument | null)[]) {
    if (node?.type !== 'Image') continue;
    const results = Array.isArray(node.resultUrls) ? node.resultUrls : [];
    for (const url of [...results, node.resultUrl]) {
      if (typeof url === 'string' && url) found.add(url);
      if (found.size === MOST_SUMMARY_IMAGES) return [...found];
    }
  }
  return [...found];
}
