import { readFile, writeFile } from 'node:fs/promises';
import { type DocumentType, readDocument } from './read-document.ts';

// What a library prints about a document is nobody's news.
process.stdout.write = () => true;

const [type, source = '', target = ''] = process.argv.slice(2);
await writeFile(target, await readDocument(await readFile(source), type as DocumentType));
