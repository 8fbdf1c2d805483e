/*
 * Uploads real files into a temporary library, with a fixed list of paths in place of the file
 * dialog. The tests share that library and depend on their order: the second expects the document
 * that the first one saved.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, expect, test } from 'vitest';
import { createLibraryFolders } from '../services/library/library-dir.ts';
import { saveWorkflow } from '../services/library/workflow-store.ts';
import { createProjectDocumentHandlers } from './project-document-handlers.ts';

const libraryDir = mkdtempSync(join(tmpdir(), 'attached-'));
createLibraryFolders(libraryDir);
const files = join(libraryDir, 'chosen');
mkdirSync(files);
afterAll(() => rmSync(libraryDir, { recursive: true }));

const account = { id: 'anna', email: 'anna@example.com', displayName: '', photoURL: '' };
// The project is saved for the same account that the handlers later report as active.
saveWorkflow(
  join(libraryDir, 'workflows'),
  { id: 'film', title: 'Film' },
  (nodes) => nodes,
  account,
);

/**
 * Creates new handlers for each upload, so only the files on disk carry over.
 */
const upload = (chosen: string[], workflowId = 'film') =>
  createProjectDocumentHandlers({
    libraryDir,
    getActiveAccount: () => account,
    selectDocumentFiles: async () => chosen,
  })['upload-documents']!({ workflowId });

test('chosen documents go to the project, chosen media to the library', async () => {
  const picture = join(files, 'boat.png');
  await sharp({ create: { width: 8, height: 8, channels: 3, background: 'red' } }).toFile(picture);
  const brief = join(files, 'Brief.md');
  writeFileSync(brief, '# Boat');
  expect(await upload([picture, brief])).toMatchObject({
    success: true,
    canceled: false,
    documents: [{ name: 'Brief.md', relativePath: 'docs/Brief.md' }],
    media: [{ name: 'boat.png', mediaType: 'image/png', url: expect.stringMatching(/^\/library/) }],
  });
  // An empty choice means that the dialog was canceled, which is an answer and not an error.
  expect(await upload([])).toEqual({ success: false, canceled: true, documents: [], media: [] });
});

test('what can’t be taken is refused with its reason, and leaves nothing of the others', async () => {
  const script = join(files, 'Script.md');
  writeFileSync(script, '# Rain');
  // The valid script comes first on purpose: it would already be saved if files were checked and
  // saved one by one.
  await expect(upload([script, join(files, 'b.exe')])).rejects.toThrow('Unsupported document type');
  expect(readdirSync(join(libraryDir, 'workspaces/film/docs'))).toEqual(['Brief.md']);
  const large = join(files, 'large.pdf');
  writeFileSync(large, '');
  // Extends the empty file to 60 MB without writing any content, which is enough to exceed the
  // limit of 50 MB.
  truncateSync(large, 60 * 1024 * 1024);
  await expect(upload([large])).rejects.toThrow('Documents must be files no larger than 50 MB');
  await expect(upload([join(files, 'a.exe')])).rejects.toThrow('Unsupported document type: .exe');
  // The project is looked up before files are chosen. Otherwise the empty choice would give a
  // canceled answer here.
  await expect(upload([], 'other')).rejects.toThrow('Workflow not found');
});
