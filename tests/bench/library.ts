/*
 * Times the library's functions in this process, without a window: the list of workflows, the list
 * of media and the making of a preview. One temporary library serves all three in turn, and each
 * step first adds the content that it needs. Where a call is timed twice in a row, the second
 * figure shows what remains of the first one's work. The film comes last, after that library is
 * gone, because it brings a profile and an application of its own.
 */
import { cpSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import sharp from 'sharp';
import { getCanvasImagePreview } from '../../server/services/canvas-image-preview.ts';
import { listAssetHistory } from '../../server/services/library/asset-history-store.ts';
import { createLibraryFolders, mediaFoldersOf } from '../../server/services/library/library-dir.ts';
import { listWorkflows } from '../../server/services/library/workflow-list.ts';
import { saveWorkflow } from '../../server/services/library/workflow-store.ts';
import { fillHistory, fillWorkflowsFolder, makeProject } from '../fixtures/library.ts';
import { measure, measureWithOthers, megabytes, print } from './report.ts';
import { benchVideo } from './video.ts';

const account = { id: 'bench' };

/** A library that somebody has used for years. */
export async function benchLibrary() {
  const libraryDir = mkdtempSync(join(tmpdir(), 'morlavex-bench-'));
  try {
    createLibraryFolders(libraryDir);
    await projects(join(libraryDir, 'workflows'));
    await history(libraryDir);
    await previews(libraryDir);
    // maxRSS is in kilobytes, hence the factor for a function that takes bytes. It is the peak
    // since the process began, so filling the folders counts too, as do benchmarks that ran before
    // in the same process.
    print('memory of all this at most', megabytes(process.resourceUsage().maxRSS * 1024));
  } finally {
    rmSync(libraryDir, { recursive: true, force: true });
  }
  await benchVideo();
}

async function projects(workflowsDir: string) {
  fillWorkflowsFolder(workflowsDir, { projects: 1000, bytes: 1_000_000, ownerId: account.id });
  // What was written a moment ago is not kept for the next list.
  await setTimeout(2000);
  const list = () => listWorkflows(workflowsDir, account);
  await measureWithOthers('list of 1,000 projects of 1 MB each, first time', list);
  await measure('the same list again', list);
  // The copy lies beside the original and keeps its modification times, so the list finds the same
  // files with the same times under another path.
  const copy = `${workflowsDir}-copy`;
  cpSync(workflowsDir, copy, { recursive: true, preserveTimestamps: true });
  await measure('the same list in a copy of the library', () => listWorkflows(copy, account));
  rmSync(copy, { recursive: true });
  const project = makeProject('large', 5_000_000);
  await measure('save of a 5 MB project', () =>
    saveWorkflow(workflowsDir, project, (nodes) => nodes, account),
  );
}

async function history(libraryDir: string) {
  const folders = mediaFoldersOf(libraryDir);
  await fillHistory(libraryDir, 10_000);
  const firstPage = () => listAssetHistory({ ...folders, type: 'images', limit: 30, offset: 0 });
  await measure('first page of 10,000 media items, first time', firstPage);
  await measure('the same page again', firstPage);
}

async function previews(libraryDir: string) {
  const sourcePath = join(libraryDir, 'images', 'photo.jpg');
  mkdirSync(join(libraryDir, 'images'), { recursive: true });
  await sharp({
    create: {
      width: 6000,
      height: 4000,
      channels: 3,
      background: 'teal',
      noise: { type: 'gaussian', mean: 128, sigma: 30 },
    },
  })
    .jpeg({ quality: 90 })
    .toFile(sourcePath);
  const preview = () => getCanvasImagePreview({ libraryDir, sourcePath, width: 512 });
  await measure('preview of a 6000 × 4000 photo, first time', preview);
  await measure('the same preview again', preview);
}
