import { type OfficeContentNode, parseOffice } from 'officeparser/slim';
import Papa from 'papaparse';

/** Documents above these limits are refused, since they would fill the memory. */
const LIMITS = {
  maxUncompressedBytes: 200 * 1024 * 1024,
  maxZipEntries: 10_000,
  maxXmlElements: 2_000_000,
};

type OfficeType = 'docx' | 'pptx' | 'xlsx' | 'odt' | 'ods' | 'odp' | 'rtf' | 'epub' | 'pdf';
export type DocumentType = OfficeType | 'csv';

/** Converts the text, headings, lists and tables of a document to markdown. */
export async function readDocument(bytes: Uint8Array, fileType: DocumentType) {
  if (fileType === 'csv') return tableOf(Papa.parse<string[]>(decode(bytes).trim()).data);
  const document = await parseOffice(Buffer.from(bytes), {
    fileType,
    decompressionLimits: LIMITS,
    allowRemoteAssets: false,
    pdfParserConfig: { separateProcess: false },
  });
  document.content = document.content.flatMap((node) =>
    node.type === 'sheet' && node.metadata?.sheetName
      ? [headingOf(node.metadata.sheetName), node]
      : [node],
  );
  const { value } = await document.to('md', { mdConfig: { dialect: 'github' } });
  return (
    value
      // Remove the file's metadata and the anchors for links within it, so that the markdown begins
      // with the text.
      .replace(/^---\n(?:[\w-]+:.*\n)+---\n+/, '')
      .replace(/^(#+ .*) \{#[^}]*\}$/gm, '$1')
      .replace(/^<a id="[^"]*"><\/a>\n+/gm, '')
      .trim()
  );
}

const headingOf = (text: string): OfficeContentNode => ({
  type: 'heading',
  text,
  metadata: { level: 2 },
  children: [{ type: 'text', text }],
});

/** Decodes UTF-8 text, or else Windows-1252, in which older programs save CSV files. */
function decode(bytes: Uint8Array) {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    return new TextDecoder('windows-1252').decode(bytes);
  }
}

function tableOf([head = [], ...rows]: string[][]) {
  const width = rows.reduce((widest, { length }) => Math.max(widest, length), head.length);
  const lineOf = (cells: readonly string[]) => {
    const texts = Array.from({ length: width }, (_, column) => cells[column] ?? '');
    return `| ${texts.map((text) => text.replace(/\s*\n\s*/g, ' ').replaceAll('|', '\\|')).join(' | ')} |`;
  };
  return [lineOf(head), `|${' --- |'.repeat(width)}`, ...rows.map(lineOf)].join('\n');
}
