/*
 * Lets people choose files for a project and saves them by kind: media go to the library's
 * history, while other files are converted to Markdown and stored with the project. The extension
 * decides which way a file takes. The work runs in a fixed order: find the project, ask for files,
 * check the media, read and convert the documents, and only then save. A refusal in the earlier
 * steps therefore leaves nothing on disk.
 */
import { readFile, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { Failure, invalidRequest } from '../../shared/failure.ts';
import type { Handlers } from '../../shared/ipc-contracts.ts';
import type { ProjectAccount, UploadedDocuments } from '../../shared/library-documents.ts';
import {
  getAssetMimeTypeForExtension,
  MAX_ASSET_UPLOAD_BYTES,
  MEDIA_ASSET_EXTENSIONS,
} from '../../shared/media-types.ts';
import {
  convertDocumentToMarkdown,
  extensionOf,
  WORKFLOW_DOCUMENT_EXTENSIONS,
} from '../services/documents/index.ts';
import { saveAssetHistoryFromFile } from '../services/library/asset-history-store.ts';
import { mediaFoldersOf } from '../services/library/library-dir.ts';
import {
  MAX_WORKFLOW_DOCUMENT_BYTES,
  saveWorkflowDocumentMarkdown,
} from '../services/library/workflow-docs.ts';
import { getWorkflowById } from '../services/library/workflow-store.ts';

interface Dependencies {
  libraryDir: string;
  getActiveAccount: () => ProjectAccount | undefined;
  /**
   * An empty list means that nothing was chosen.
   */
  selectDocumentFiles(extensions: readonly string[]): Promise<string[]>;
}

/**
 * A file of exactly `largest` bytes is accepted. Folders are refused with the same message, and a
 * missing path makes `stat` itself throw.
 */
async function requireFile(path: string, largest: number, refusal: string) {
  const file = await stat(path);
  if (!file.isFile() || file.size > largest) throw invalidRequest(refusal);
}

/** The handler for files that people attach to the assistant. */
export function createProjectDocumentHandlers({
  libraryDir,
  getActiveAccount,
  selectDocumentFiles,
}: Dependencies) {
  const checkMedia = (path: string) =>
    requireFile(path, MAX_ASSET_UPLOAD_BYTES, 'Media must be files no larger than 100 MB');

  async function saveMedia(path: string, mimeType: string) {
    // The part before the slash selects the type: 'image/png' gives 'image', which is saved as
    // 'images'.
    const kind = mimeType.split('/', 1)[0] as 'image' | 'video' | 'audio';
    const name = basename(path);
    const { url } = await saveAssetHistoryFromFile({
      ...mediaFoldersOf(libraryDir),
      type: `${kind}s` as const,
      filePath: path,
      mimeType,
      prompt: name,
    });
    return { name, mediaType: mimeType, url };
  }

  async function readDocument(path: string) {
    // Checked before the file is touched, so an unsupported type is reported whatever its size.
    if (!WORKFLOW_DOCUMENT_EXTENSIONS.includes(extensionOf(path))) {
      throw invalidRequest(`Unsupported document type: ${extensionOf(path) || 'unknown'}`);
    }
    // Must come before `readFile`, which loads the whole file into memory.
    await requireFile(
      path,
      MAX_WORKFLOW_DOCUMENT_BYTES,
      'Documents must be files no larger than 50 MB',
    );
    const markdown = await convertDocumentToMarkdown(basename(path), await readFile(path));
    return { markdown, sourceFilename: path };
  }

  return {
    async 'upload-documents'({ workflowId }) {
      // Looked up for the active account and before the dialog, so nobody chooses files for a
      // project that can't be found.
      const project = getWorkflowById(
        join(libraryDir, 'workflows'),
        workflowId,
        getActiveAccount(),
      );
      if (!project) throw new Failure('Workflow not found', { code: 'NOT_FOUND' });
      const paths = await selectDocumentFiles([
        ...WORKFLOW_DOCUMENT_EXTENSIONS,
        ...MEDIA_ASSET_EXTENSIONS,
      ]);
      const answer: UploadedDocuments = {
        success: paths.length > 0,
        canceled: paths.length === 0,
        documents: [],
        media: [],
      };
      const mimeTypeOf = (path: string) => getAssetMimeTypeForExtension(extensionOf(path));
      // Extensions without a known media type give no value and drop out here. They are treated as
      // documents below.
      const mediaPaths = paths.filter(mimeTypeOf);
      // Checks all files before saving any, so that a refused file leaves none of the others behind.
      for (const path of mediaPaths) await checkMedia(path);
      // Holds all converted documents until the last one has succeeded, since a conversion can
      // fail too.
      const documents = [];
      for (const path of paths) if (!mimeTypeOf(path)) documents.push(await readDocument(path));
      // Saves one at a time, so the answer lists the documents in the order in which they were
      // chosen.
      for (const document of documents) {
        const saved = await saveWorkflowDocumentMarkdown({ libraryDir, workflowId, ...document });
        answer.documents.push(saved);
      }
      // The `!` holds because `mediaPaths` contains only paths that have a media type.
      for (const path of mediaPaths) answer.media.push(await saveMedia(path, mimeTypeOf(path)!));
      return answer;
    },
  } satisfies Partial<Handlers>;
}
