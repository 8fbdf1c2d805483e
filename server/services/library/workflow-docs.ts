import { cpSync, existsSync, readdirSync, statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename, dirname, extname, join, resolve } from 'node:path';
import { cutToBytes } from '../../../shared/cut-text.ts';
import { invalidRequest } from '../../../shared/failure.ts';
import type { StoredProjectDocument } from '../../../shared/library-documents.ts';
import { readStart, unlessMissing, withFolderLock, writeFileAtomic } from '../../utils/files.ts';
import { documentPath } from './document-folder.ts';

/** The size limit for a document that is attached to a project. */
export const MAX_WORKFLOW_DOCUMENT_BYTES = 50 * 1024 * 1024;

/** The most characters that the assistant gets from all documents together. */
const LONGEST_TEXT = 60_000;
const MOST_DOCUMENTS = 20;
const MOST_NAMED = 100;

export interface ProjectDocument {
  name: string;
  content: string;
  truncated: boolean;
}

/** The folder of a project's documents. Its name is the project's, which may be that of a copied file. */
function workspaceOf(libraryDir: string, workflowId: string) {
  const folder = join(resolve(libraryDir), 'workspaces');
  const path = resolve(folder, workflowId);
  if (dirname(path) === folder && documentPath(folder, workflowId)) return path;
  throw invalidRequest('Invalid project ID');
}

export const getWorkflowDocsDir = (libraryDir: string, workflowId: string) =>
  join(workspaceOf(libraryDir, workflowId), 'docs');

export function decodeMarkdownBytes(bytes: Uint8Array) {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    throw invalidRequest('Markdown files must use UTF-8 encoding');
  }
}

/**
 * The limit for a file name in bytes. It leaves room for a number and for the ending of a temporary
 * file.
 */
const LONGEST_STEM = 200;

/** The file's name without its extension, and without characters that some systems don't allow. */
function stemOf(sourceFilename: string) {
  const name = basename(sourceFilename.replaceAll('\\', '/'));
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for.
  const safe = basename(name, extname(name)).replace(/[<>:"/\\|?*\x00-\x1f]/g, '_');
  return cutToBytes(safe, LONGEST_STEM).trim() || 'document';
}

interface NewDocument {
  libraryDir: string;
  workflowId: string;
  sourceFilename: string;
  markdown: string;
}

/**
 * Saves a document as markdown. Existing files are never replaced: a second "Brief.md" becomes
 * "Brief_2.md".
 */
export async function saveWorkflowDocumentMarkdown({
  libraryDir,
  workflowId,
  sourceFilename,
  markdown,
}: NewDocument): Promise<StoredProjectDocument> {
  const folder = getWorkflowDocsDir(libraryDir, workflowId);
  const stem = stemOf(sourceFilename);
  return withFolderLock(dirname(dirname(folder)), () => {
    let name = `${stem}.md`;
    for (let number = 2; existsSync(join(folder, name)); number += 1) name = `${stem}_${number}.md`;
    writeFileAtomic(join(folder, name), markdown, { secret: true });
    return { name, relativePath: `docs/${name}` };
  });
}

/**
 * The documents of a project for the assistant, the latest first. They share the room, so that a long
 * one leaves some to the others. Of the oldest of many documents, it gets only the names.
 */
export function readWorkflowDocsForAgent(libraryDir: string, workflowId: string) {
  const documents = listDocuments(libraryDir, workflowId);
  const room = shareRoom(documents.slice(0, MOST_DOCUMENTS).map(({ size }) => size));
  return documents.map(({ path }, index): ProjectDocument => {
    const share = room[index] ?? 0;
    // Read only as much as is needed, since a converted table can be very long. A character takes
    // at most three bytes for each UTF-16 unit.
    const text = share > 0 ? readStart(path, 3 * share + 3) : '';
    const content = text.slice(0, share);
    const truncated = share <= 0 || content.length < text.length;
    return { name: basename(path), content, truncated };
  });
}

/** Short texts get all the room that they need, and the long ones share the rest. */
function shareRoom(sizes: readonly number[]) {
  const shares: number[] = [];
  let left = LONGEST_TEXT;
  const byLength = [...sizes.entries()].sort(([, a], [, b]) => a - b);
  for (const [rank, [index, size]] of byLength.entries()) {
    const share = Math.min(size, Math.floor(left / (sizes.length - rank)));
    shares[index] = share;
    left -= share;
  }
  return shares;
}

function listDocuments(libraryDir: string, workflowId: string) {
  let folder: string;
  try {
    folder = getWorkflowDocsDir(libraryDir, workflowId);
  } catch {
    return [];
  }
  return (unlessMissing(() => readdirSync(folder)) ?? [])
    .filter((name) => name.endsWith('.md'))
    .sort()
    .map((name) => join(folder, name))
    .map((path) => ({ path, ...pickStats(path) }))
    .sort((a, b) => b.savedAt - a.savedAt)
    .slice(0, MOST_NAMED);
}

function pickStats(path: string) {
  const { mtimeMs: savedAt, size } = statSync(path);
  return { savedAt, size };
}

/** Gives a copy of a project the same documents. */
export function copyWorkflowDocuments(libraryDir: string, from: string, to: string) {
  const documents = getWorkflowDocsDir(libraryDir, from);
  if (!existsSync(documents)) return;
  cpSync(documents, getWorkflowDocsDir(libraryDir, to), { recursive: true });
}

/** Deletes one document. A name with a path in it is none of ours. */
export async function deleteWorkflowDocument(libraryDir: string, workflowId: string, name: string) {
  if (name !== basename(name) || !name.endsWith('.md'))
    throw invalidRequest('Invalid document filename');
  await rm(join(getWorkflowDocsDir(libraryDir, workflowId), name), { force: true });
}

/** Deletes all documents that are attached to a project. */
export async function deleteWorkflowWorkspace(libraryDir: string, workflowId: string) {
  await rm(workspaceOf(libraryDir, workflowId), { recursive: true, force: true });
}
