/*
 * Uploads a browser's files one after another and returns where they are stored. Sizes are checked
 * before the first request, so a file that is too large stops the whole batch. Documents go first
 * and are taken back if one of them fails; media follow once all documents are stored. Both kinds
 * use one helper that turns a refused request into a Failure.
 */
import { Failure } from '../../../shared/failure.ts';
import { DOCUMENT_EXTENSIONS, type UploadedDocuments } from '../../../shared/library-documents.ts';
import {
  getAssetMimeTypeForExtension,
  kindOfFile,
  MAX_ASSET_UPLOAD_BYTES,
} from '../../../shared/media-types.ts';

/** The file types that a browser's file dialog offers. */
export const AGENT_ATTACHMENT_ACCEPT = [
  'image/*',
  'video/*',
  'audio/*',
  ...DOCUMENT_EXTENSIONS,
].join(',');

/**
 * 52,428,800 bytes. A document of exactly this size is still accepted.
 */
const MAX_DOCUMENT_BYTES = 50 * 1024 * 1024;

interface Destination {
  fetchBackend(path: string, request: RequestInit): Promise<Response>;
  workflowId: string;
  account?: { uid: string; email?: string | null } | null;
}

/**
 * A file without a known media kind counts as a document, so each file belongs to exactly one of
 * the two groups.
 */
const isMedia = (file: File) => kindOfFile(file) !== undefined;

/**
 * Uploads files from a browser, where no shell does it: documents to the project, media to the library.
 */
export async function sendFiles(
  files: readonly File[],
  { fetchBackend, workflowId, account }: Destination,
): Promise<Pick<UploadedDocuments, 'documents' | 'media'>> {
  if (files.some((file) => isMedia(file) && file.size > MAX_ASSET_UPLOAD_BYTES)) {
    throw new Failure('Media files must be no larger than 100 MB');
  }

  async function send<Answer>(file: File, path: string, query: object, headers: object) {
    const address = `/api/${path}?${new URLSearchParams({ ...query })}`;
    const request = { method: 'POST', headers: { ...headers }, body: file };
    const answer = await fetchBackend(address, request);
    // An answer that isn't JSON becomes an empty object, so a refusal without a readable body
    // still gets the message with the file's name. The error is split off, and the remaining
    // fields are the result.
    const { error, ...stored } = (await answer.json().catch(() => ({}))) as { error?: string };
    if (answer.ok) return stored as Answer;
    throw new Failure(error || `Failed to upload ${file.name}`, { statusCode: answer.status });
  }

  const documents: UploadedDocuments['documents'] = [];
  // Sent in the query of both upload and removal. A missing email becomes an empty string, because
  // URLSearchParams would write null as the word "null".
  const owner: Record<string, string> = account
    ? { accountId: account.uid, accountEmail: account.email ?? '' }
    : {};
  const path = `workflows/${encodeURIComponent(workflowId)}/documents`;
  const papers = files.filter((each) => !isMedia(each));
  const large = papers.find((file) => file.size > MAX_DOCUMENT_BYTES);
  // Thrown ahead of the try block, since nothing has been uploaded that would have to be removed.
  if (large) throw new Failure(`${large.name} is larger than 50 MB`);
  try {
    for (const file of papers) {
      const stored = await send<{ document: (typeof documents)[number] }>(file, path, owner, {
        'Content-Type': 'application/octet-stream',
        'X-Morlavex-Filename': encodeURIComponent(file.name),
      });
      // Noted only after the upload has succeeded, so this list holds just what the removal below
      // must delete.
      documents.push(stored.document);
    }
  } catch (failure) {
    // When one file is refused, none of its neighbours stays in the project.
    for (const { name } of documents) {
      const address = `/api/${path}/${encodeURIComponent(name)}?${new URLSearchParams(owner)}`;
      // A removal that fails is passed over, so the other documents are still tried and the caller
      // gets the first failure.
      await fetchBackend(address, { method: 'DELETE' }).catch(() => {});
    }
    throw failure;
  }
  const media: UploadedDocuments['media'] = [];
  for (const file of files.filter(isMedia)) {
    const { name, type } = file;
    // The kind becomes a plural folder: "image" gives assets/images/file.
    const path = `assets/${kindOfFile(file)}s/file`;
    const { url } = await send<{ url: string }>(
      file,
      path,
      { prompt: name },
      { 'Content-Type': type || 'application/octet-stream' },
    );
    // The library stores some formats in another one.
    const mediaType = getAssetMimeTypeForExtension(url.split('.').at(-1) ?? '') ?? type;
    media.push({ name, mediaType, url });
  }
  return { documents, media };
}
