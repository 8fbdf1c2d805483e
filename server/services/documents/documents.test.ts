/*
 * Follows a document from its bytes to markdown, into the workflow's folder and on to the
 * assistant. The conversion tests build small files in memory and compare the markdown or the
 * message of a refusal. The storage tests share one temporary library, so each uses its own
 * workflow id to keep its files apart.
 */
import { mkdtempSync, readFileSync, rmSync, statSync, utimesSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { OfficeConverter } from 'officeparser/slim';
import { afterAll, expect, test } from 'vitest';
import {
  deleteWorkflowWorkspace,
  readWorkflowDocsForAgent,
  saveWorkflowDocumentMarkdown,
} from '../library/workflow-docs.ts';
import { convertDocumentToMarkdown } from './index.ts';

const libraryDir = mkdtempSync(join(tmpdir(), 'documents-'));
afterAll(() => rmSync(libraryDir, { recursive: true }));

const save = (sourceFilename: string, markdown = 'A boat', workflowId = 'film') =>
  saveWorkflowDocumentMarkdown({ libraryDir, workflowId, sourceFilename, markdown });

/**
 * Written exactly as the converter writes markdown, spaces in the table included, since whole
 * strings are compared.
 */
const BRIEF = '# Brief\n\nA boat **in rain**.\n\n| Shot | Seconds |\n| --- | --- |\n| 1 | 5 |';

/**
 * There is no cross-reference table, so a reader has to find the objects by scanning. That lets
 * the tests insert or replace text without correcting byte offsets.
 */
const PDF = `%PDF-1.4
1 0 obj << /Type /Catalog /Pages 2 0 R >> endobj
2 0 obj << /Type /Pages /Kids [3 0 R] /Count 1 >> endobj
3 0 obj << /Type /Page /Parent 2 0 R /MediaBox [0 0 300 200] /Contents 4 0 R
/Resources << /Font << /F1 5 0 R >> >> >> endobj
4 0 obj << /Length 40 >> stream
BT /F1 24 Tf 20 150 Td (A boat) Tj ET   
endstream endobj
5 0 obj << /Type /Font /Subtype /Type1 /BaseFont /Helvetica >> endobj
trailer << /Size 6 /Root 1 0 R >>
%%EOF`;

test.each(['docx', 'odt', 'rtf', 'epub'] as const)(
  'a %s keeps its headings and tables',
  async (type) => {
    const made = await OfficeConverter.convert(Buffer.from(BRIEF), type, {
      parseConfig: { fileType: 'md' },
    });
    const bytes = Buffer.from(made.value);
    // The extension is in capitals here, so this also checks that case doesn't matter.
    expect(await convertDocumentToMarkdown(`Brief.${type.toUpperCase()}`, bytes)).toBe(BRIEF);
  },
);

test('sheets are read under their names, and tables of older programs in their letters', async () => {
  const { value } = await OfficeConverter.convert(Buffer.from(BRIEF), 'xlsx', {
    parseConfig: { fileType: 'md' },
  });
  const sheets = await convertDocumentToMarkdown('Shots.xlsx', Buffer.from(value));
  expect(sheets).toMatch(/^## Brief\n[\s\S]*\| 1 \| 5 \|/);
  // As a single byte, \xe9 is not valid UTF-8 here, so decoding falls back to Windows-1252. The
  // semicolon is detected as the separator, the bar gets escaped, and the quoted line break
  // becomes a space.
  const csv = Buffer.from('Caf\xe9;a|b\n"two\nlines";3', 'latin1');
  expect(await convertDocumentToMarkdown('list.csv', csv)).toBe(
    '| Café | a\\|b |\n| --- | --- |\n| two lines | 3 |',
  );
});

test('a PDF gives the words of its first page too', async () => {
  // The copied page becomes object 6 but keeps its reference to content stream 4, so both pages
  // show the same words.
  const second = PDF.match(/3 0 obj[\s\S]*?endobj/)![0].replace('3 0', '6 0');
  const two = PDF.replace('[3 0 R] /Count 1', '[3 0 R 6 0 R] /Count 2')
    .replace('trailer', `${second}\ntrailer`)
    .replace('/Size 6', '/Size 7');
  const markdown = await convertDocumentToMarkdown('boat.pdf', Buffer.from(two));
  expect(markdown.match(/A boat/g)).toHaveLength(2);
});

// The rows cover an old format, a missing extension, a failing parser, a PDF without a letter or
// digit, and markdown in the wrong encoding.
test.each([
  ['old.doc', 'text', 'Unsupported document type: .doc'],
  ['nothing', 'text', 'Unsupported document type: unknown'],
  ['broken.docx', 'no archive', '"broken.docx" could not be read.'],
  ['scan.pdf', PDF.replace('(A boat) Tj', '()      Tj'), '"scan.pdf" holds no text'],
  ['latin.md', 'Caf\xe9', 'Markdown files must use UTF-8 encoding'],
])('%s is refused by name', async (name, text, message) => {
  // Latin-1 turns é into one byte, which makes the last row invalid as UTF-8.
  const conversion = convertDocumentToMarkdown(name, Buffer.from(text, 'latin1'));
  await expect(conversion).rejects.toThrow(message);
});

test('documents of one name stand beside each other, and nobody else reads them', async () => {
  const names = [
    'Brief.DOCX',
    '/home/me/Brief.pdf',
    'C:\\files\\Brief.md',
    'a:b?.md',
    '.md',
    ' .md',
  ];
  const saved = [];
  // Saved one after another, because each number depends on the names already taken.
  for (const name of names) saved.push((await save(name)).name);
  // Folders in either style are dropped, so three files compete for Brief.md. '.md' has no
  // extension by the rules of extname and is kept whole, while ' .md' leaves only a space and
  // becomes document.
  expect(saved).toEqual([
    'Brief.md',
    'Brief_2.md',
    'Brief_3.md',
    'a_b_.md',
    '.md.md',
    'document.md',
  ]);
  const file = join(libraryDir, 'workspaces/film/docs/Brief.md');
  expect(readFileSync(file, 'utf8')).toBe('A boat');
  // Only the owner may read and write the file. Windows doesn't have these permission bits.
  if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600);
  await expect(save('x.md', '', '../film')).rejects.toThrow('Invalid project ID');
});

test('a document keeps a name as long as any file can have', async () => {
  // 字 takes 3 bytes in UTF-8, so both names have 254 bytes (83 × 3 + 5 and 250 + 4), just below
  // the usual limit of 255.
  for (const name of [`${'字'.repeat(83)}.docx`, `${'a'.repeat(250)}.pdf`]) {
    const saved = [await save(name, '1', 'long-names'), await save(name, '2', 'long-names')];
    const contents = saved.map(({ relativePath }) =>
      readFileSync(join(libraryDir, 'workspaces/long-names', relativePath), 'utf8'),
    );
    expect(contents).toEqual(['1', '2']);
    // Only the beginning is compared, which leaves room for a shortened end.
    expect(name.startsWith(saved[0]!.name.slice(0, 50))).toBe(true);
  }
});

test('the assistant gets as much as it can take in', async () => {
  for (const name of ['a', 'b', 'c']) await save(`${name}.md`, name.repeat(50_000), 'long');
  const read = () =>
    readWorkflowDocsForAgent(libraryDir, 'long').map(({ name, content, truncated }) => [
      name,
      content.length,
      truncated,
    ]);
  // The newest document comes first: b at 3 seconds, then c at 2 and a at 1.
  for (const [name, seconds] of Object.entries({ a: 1, b: 3, c: 2 })) {
    utimesSync(join(libraryDir, `workspaces/long/docs/${name}.md`), seconds, seconds);
  }
  expect(read()).toEqual([
    ['b.md', 20_000, true],
    ['c.md', 20_000, true],
    ['a.md', 20_000, true],
  ]);
  await save('a short one.md', 'x'.repeat(6000), 'long');
  // The short document takes only its 6000 characters, and the others share the rest evenly: 6000
  // + 3 × 18,000 is again 60,000.
  expect(read()).toEqual([
    ['a short one.md', 6000, false],
    ['b.md', 18_000, true],
    ['c.md', 18_000, true],
    ['a.md', 18_000, true],
  ]);
  await deleteWorkflowWorkspace(libraryDir, 'long');
  expect(read()).toEqual([]);
  // Reading answers an invalid id with an empty list, whereas saving throws.
  expect(readWorkflowDocsForAgent(libraryDir, '../long')).toEqual([]);
});
