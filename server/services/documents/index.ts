import { once } from 'node:events';
import { extname } from 'node:path';
import { Worker } from 'node:worker_threads';
import { Failure } from '../../../shared/failure.ts';
import { decodeMarkdownBytes } from '../library/workflow-docs.ts';

const TIMEOUT_MS = 20_000;
const MEMORY_MB = 768;

/** What can be read, and as what. */
const FORMATS = new Map(
  Object.entries({
    docx: ['.docx', '.docm'],
    pptx: ['.pptx', '.pptm', '.ppsx', '.ppsm'],
    xlsx: ['.xlsx', '.xlsm'],
    ...{ odt: ['.odt'], ods: ['.ods'], odp: ['.odp'], rtf: ['.rtf'], epub: ['.epub'] },
    ...{ csv: ['.csv'], pdf: ['.pdf'] },
  }).flatMap(([format, extensions]) => extensions.map((extension) => [extension, format])),
);

/** The formats of before 2007 are taken as documents, and then refused by name. */
export const WORKFLOW_DOCUMENT_EXTENSIONS: readonly string[] = [
  ...['.md', ...FORMATS.keys()],
  ...['.doc', '.ppt', '.pps', '.pot', '.xls', '.xlsb'],
];

const unsupported = (extension: string) =>
  new Failure(`Unsupported document type: ${extension || 'unknown'}`, {
    code: 'VALIDATION_ERROR',
    statusCode: 400,
  });

export const extensionOf = (name: string) => extname(name).toLowerCase();

/** A document as markdown. It is read beside this process: a small file can take minutes and gigabytes. */
export async function convertDocumentToMarkdown(name: string, bytes: Uint8Array): Promise<string> {
  const extension = extensionOf(name);
  if (extension === '.md') return decodeMarkdownBytes(bytes);
  const fileType = FORMATS.get(extension);
  if (!fileType) throw unsupported(extension);
  const worker = new Worker(new URL('./document-worker.ts', import.meta.url), {
    workerData: { bytes, fileType },
    resourceLimits: { maxOldGenerationSizeMb: MEMORY_MB },
    // What a library prints about a document is nobody's news.
    ...{ stdout: true, stderr: true },
  });
  let markdown: string;
  try {
    [markdown] = await once(worker, 'message', { signal: AbortSignal.timeout(TIMEOUT_MS) });
  } catch (cause) {
    throw new Failure(`"${name}" could not be read. Save it in another format and try again.`, {
      ...{ code: 'VALIDATION_ERROR', statusCode: 400, cause },
    });
  } finally {
    await worker.terminate();
  }
  if (/[\p{L}\p{N}]/u.test(markdown)) return markdown;
  throw new Failure(
    `"${name}" holds no text, only pictures of it. Attach them as images instead.`,
    {
      ...{ code: 'VALIDATION_ERROR', statusCode: 400 },
    },
  );
}
