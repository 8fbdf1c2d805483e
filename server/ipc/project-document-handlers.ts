import { readFile, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { Failure } from '../../shared/failure.ts';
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
  selectDocumentFiles(extensions: readonly string[]): Promise<string[]>;
}

const invalid = (message: string) => new Failure(message, { code: 'VALIDATION_ERROR' });

async function requireFile(path: string, largest: number, refusal: string) {
  const file = await stat(path);
  if (!file.isFile() || file.size > largest) throw invalid(refusal);
}

/** What people give the assistant to read and to look at. */
export function createProjectDocumentHandlers({
  libraryDir,
  getActiveAccount,
  selectDocumentFiles,
}: Dependencies) {
  async function saveMedia(path: string, mimeType: string) {
    await requireFile(path, MAX_ASSET_UPLOAD_BYTES, 'Media must be files no larger than 100 MB');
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

  async function saveDocument(path: string, workflowId: string) {
    if (!WORKFLOW_DOCUMENT_EXTENSIONS.includes(extensionOf(path))) {
      throw invalid(`Unsupported document type: ${extensionOf(path) || 'unknown'}`);
    }
    await requireFile(
      path,
      MAX_WORKFLOW_DOCUMENT_BYTES,
      'Documents must be files no larger than 50 MB',
    );
    const markdown = await convertDocumentToMarkdown(basename(path), await readFile(path));
    return saveWorkflowDocumentMarkdown({ libraryDir, workflowId, markdown, sourceFilename: path });
  }

  return {
    async 'upload-documents'({ workflowId }) {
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
      for (const path of paths) {
        const mimeType = getAssetMimeTypeForExtension(extensionOf(path));
        if (mimeType) answer.media.push(await saveMedia(path, mimeType));
        else answer.documents.push(await saveDocument(path, workflowId));
      }
      return answer;
    },
  } satisfies Partial<Handlers>;
}
