/*
 * Goes through the project files of a library, replaces inline media with addresses of saved
 * files, and prints its progress and totals. `migrateWorkflows` owns the counters and hands
 * `migrateUrl` to `migrateFile`, which reads one project, changes its fields and writes it back if
 * something differs. A project that fails is reported, and the run goes on with the next one. A
 * second run finds nothing left to change in projects that were fully converted.
 */
import { existsSync, mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../shared/failure.ts';
import type { StoredDocument } from '../shared/library-documents.ts';
import { APPLICATION_FOLDER } from './application-folder.ts';
import { readDocument } from './services/library/document-folder.ts';
import { saveBufferToFile } from './services/library/library-paths.ts';
import { decodeMedia } from './utils/data-url.ts';
import { isDocumentName, withFolderLock, writeJson } from './utils/files.ts';

const RULE = '='.repeat(60);
const print = (...lines: string[]) => console.log(lines.join('\n'));

/** Saves the inline media of older projects as files, and updates old media addresses. */
export function migrateWorkflows(libraryDir: string) {
  const workflowsDir = join(libraryDir, 'workflows');
  // The keys match the `family` of decoded media, which picks both the folder and the counter.
  const folders = { image: join(libraryDir, 'images'), video: join(libraryDir, 'videos') };
  for (const folder of Object.values(folders)) mkdirSync(folder, { recursive: true });

  print(RULE, 'Workflow Migration: Base64 → File URLs', RULE);
  if (!existsSync(workflowsDir)) {
    return print('No workflows directory found. Nothing to migrate.');
  }
  const files = readdirSync(workflowsDir).filter(isDocumentName);
  if (files.length === 0) return print('No workflow files found. Nothing to migrate.');
  print(`Found ${files.length} workflow(s) to process...`, '');

  const converted = { image: 0, video: 0, characters: 0 };

  // Returns the value itself when there is nothing to convert, which `change` then sees as no
  // change. A failed save also returns it, so the inline media stays in the project.
  function migrateUrl(value: unknown) {
    if (typeof value !== 'string') return value;
    if (value.startsWith('/assets/')) return value.replace('/assets/', '/library/');
    const media = decodeMedia(value);
    if (!media) return value;
    const { family, bytes, extension, size } = media;
    try {
      const { url, filename } = saveBufferToFile(bytes, folders[family], 'migrated', extension);
      print(`  ✓ Saved ${family}: ${filename} (${size})`);
      converted[family] += 1;
      converted.characters += value.length;
      return url;
    } catch (error) {
      console.error(`  ✗ Failed to save ${family}: ${messageOf(error)}`);
      return value;
    }
  }

  let processed = 0;
  for (const name of files) {
    print('', `Processing: ${name}`);
    try {
      // The lock spans reading and writing, so that a change made by another holder of the lock
      // isn't overwritten with older content.
      const changed = withFolderLock(workflowsDir, () =>
        migrateFile(join(workflowsDir, name), migrateUrl),
      );
      print(changed ? '  → Workflow updated' : '  → No changes needed');
      processed += 1;
    } catch (error) {
      console.error(`  ✗ Error processing workflow: ${messageOf(error)}`);
    }
  }

  print('', RULE, 'Migration Complete!', RULE);
  print(`Workflows processed: ${processed}`);
  print(`Images converted:    ${converted.image}`);
  print(`Videos converted:    ${converted.video}`);
  // Counts the characters of the replaced texts, not the decoded bytes: 1,572,864 characters give
  // 1.50 MB.
  print(
    `Space saved:         ${(converted.characters / 1024 / 1024).toFixed(2)} MB (in JSON)`,
    RULE,
  );
}

function migrateFile(path: string, migrateUrl: (value: unknown) => unknown) {
  const workflow = readDocument(path);
  if (!workflow) throw new Error('The file is gone');
  let changed = false;
  // Marks the project as changed only for a different value, so an unaffected file isn't
  // rewritten.
  function change(record: StoredDocument, field: string, value: unknown) {
    if (value === record[field]) return;
    record[field] = value;
    changed = true;
  }

  if (typeof workflow.coverUrl === 'string') {
    // Only the old `/assets/` is replaced: `/library/assets/` is the current folder for reference
    // pictures.
    const coverUrl = workflow.coverUrl.replace(/(?<!\/library)\/assets\//, '/library/');
    // The pattern may match after a host, which is kept. A cover with inline media isn't saved as
    // a file.
    change(workflow, 'coverUrl', coverUrl);
  }
  for (const node of Array.isArray(workflow.nodes) ? workflow.nodes : []) {
    for (const field of ['resultUrl', 'lastFrame']) {
      if (node) change(node, field, migrateUrl(node[field]));
    }
  }
  if (changed) writeJson(path, workflow);
  return changed;
}

if (import.meta.main) migrateWorkflows(join(APPLICATION_FOLDER, 'library'));
