import { readFile, writeFile } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { invalidRequest } from '../../../shared/failure.ts';
import { runProgram } from '../../utils/run-program.ts';
import { inTemporaryFolder } from '../../utils/temporary-folder.ts';
import { decodeMarkdownBytes } from '../library/workflow-docs.ts';

const TIMEOUT_MS = 20_000;
const MEMORY_MB = 768;
const SCRIPT = fileURLToPath(new URL('./document-process.ts', import.meta.url));

/** The readable formats, by file extension. */
const FORMATS = new Map(
  Object.entries({
    docx: ['.docx', '.docm'],
    pptx: ['.pptx', '.pptm', '.ppsx', '.ppsm'],
    xlsx: ['.xlsx', '.xlsm'],
    odt: ['.odt'],
    ods: ['.ods'],
    odp: ['.odp'],
    rtf: ['.rtf'],
    epub: ['.epub'],
    csv: ['.csv'],
    pdf: ['.pdf'],
  }).flatMap(([format, extensions]) => extensions.map((extension) => [extension, format])),
);

/**
 * All extensions that can be chosen. The Office formats from before 2007 are included, so that they
 * are refused with a clear message.
 */
export const WORKFLOW_DOCUMENT_EXTENSIONS: readonly string[] = [
  '.md',
  ...FORMATS.keys(),
  '.doc',
  '.ppt',
  '.pps',
  '.pot',
  '.xls',
  '.xlsb',
];

export const extensionOf = (name: string) => extname(name).toLowerCase();

/** Converts a document to markdown. */
export async function convertDocumentToMarkdown(name: string, bytes: Uint8Array): Promise<string> {
  const extension = extensionOf(name);
  if (extension === '.md') return decodeMarkdownBytes(bytes);
  const type = FORMATS.get(extension);
  if (!type) throw invalidRequest(`Unsupported document type: ${extension || 'unknown'}`);
  const markdown = await readApart(type, bytes).catch((cause) => {
    throw invalidRequest(
      `"${name}" could not be read. Save it in another format and try again.`,
      cause,
    );
  });
  if (/[\p{L}\p{N}]/u.test(markdown)) return markdown;
  throw invalidRequest(
    `"${name}" holds no text, only pictures of it. Attach them as images instead.`,
  );
}

/**
 * Reads a document in a separate process. Even a small file can take minutes and gigabytes of
 * memory, and a worker thread that runs out of memory would end the whole process.
 */
async function readApart(type: string, bytes: Uint8Array) {
  return inTemporaryFolder('document', async (folder) => {
    const [source, target] = [join(folder, 'source'), join(folder, 'markdown')];
    await writeFile(source, bytes);
    await runProgram(
      process.execPath,
      [`--max-old-space-size=${MEMORY_MB}`, SCRIPT, type, source, target],
      { label: 'Reading', timeoutMs: TIMEOUT_MS },
    );
    return await readFile(target, 'utf8');
  });
}
