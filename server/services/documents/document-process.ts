import { readFile, writeFile } from 'node:fs/promises';
import { type DocumentType, readDocument } from './read-document.ts';

// Messages that the libraries print while reading a document are ignored.
process.stdout.write = () => true;

const [type, source = '', target = ''] = process.argv.slice(2);
await writeFile(target, await readDocument(await readFile(source), type as DocumentType));
