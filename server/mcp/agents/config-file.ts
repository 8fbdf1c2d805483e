import { isUtf8 } from 'node:buffer';
import { randomUUID } from 'node:crypto';
import {
  chmodSync,
  constants,
  copyFileSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readFileSync,
  realpathSync,
  statSync,
} from 'node:fs';
import { dirname } from 'node:path';
import { Failure } from '../../../shared/failure.ts';
import { asObject } from '../../../shared/fields.ts';
import { writeFileAtomic } from '../../utils/files.ts';
import type { ConfigFormat } from './formats/config-format.ts';
import { json, json5 } from './formats/json.ts';
import { toml } from './formats/toml.ts';
import { yaml } from './formats/yaml.ts';

/** A configuration that belongs to somebody else's program, as it was found. */
export interface ConfigFile {
  /** Behind all links: a linked configuration stays a link. */
  path: string;
  exists: boolean;
  text: string;
  /** Without the mark with which some editors begin a text. */
  content: string;
  data: unknown;
  format: ConfigFormat;
}

const MARK = '\uFEFF';
const NOT_PARSED = 'The existing configuration could not be parsed. It was left unchanged.';

/** Follows links. Nothing but a plain file is ever read or replaced. */
export function readOwnedFile(file: string, trouble: string) {
  // A link that leads nowhere now may lead somewhere again tomorrow, so nothing takes its place.
  const exists = lstatSync(file, { throwIfNoEntry: false }) !== undefined;
  if (exists && !statSync(file, { throwIfNoEntry: false })?.isFile()) throw new Failure(trouble);
  const bytes = exists ? readFileSync(file) : Buffer.alloc(0);
  const path = exists ? realpathSync(file) : file;
  return { path, exists, text: bytes.toString(), isText: isUtf8(bytes) };
}

export function readConfig(file: string, { mayBeJson5 = false } = {}): ConfigFile {
  const found = readOwnedFile(file, 'Configuration path is not a regular file.');
  // What is none would come back as question marks.
  if (!found.isText) throw new Failure(NOT_PARSED);
  const content = found.text.startsWith(MARK) ? found.text.slice(1) : found.text;
  const formats = formatsFor(file, mayBeJson5);
  for (const format of formats) {
    try {
      const data = content.trim() ? format.parse(content) : {};
      // Only words that a YAML file is full of comments with.
      if (data === null && /^\s*(?:#.*\s*)*$/.test(content)) {
        return { ...found, content, data: {}, format };
      }
      if (typeof data === 'object' && data) return { ...found, content, data, format };
    } catch {}
  }
  throw new Failure(NOT_PARSED);
}

function formatsFor(file: string, mayBeJson5: boolean) {
  if (file.endsWith('.toml')) return [toml];
  if (/\.ya?ml$/.test(file)) return [yaml];
  return mayBeJson5 ? [json, json5] : [json];
}

/**
 * Writes a text that was made from the file, provided that what it says `isExpected`: other programs
 * read it as well, and somebody's whole work may hang on it.
 */
export function saveConfig(
  file: ConfigFile,
  content: string,
  isExpected: (data: unknown) => boolean,
) {
  let isRight = false;
  try {
    isRight = isExpected(file.format.parse(content));
  } catch {}
  if (!isRight) throw new Failure(NOT_PARSED);
  replaceFile(file, file.text.startsWith(MARK) ? MARK + content : content);
}

interface FoundFile {
  path: string;
  exists: boolean;
  text: string;
}

/** Puts a text in the place of the one that was read, of which a copy stays. */
export function replaceFile({ path, exists, text }: FoundFile, content: string) {
  mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
  const isSame = existsSync(path) ? exists && readFileSync(path, 'utf8') === text : !exists;
  if (!isSame) throw new Failure('The configuration changed during installation. Try again.');
  if (exists) backUp(path);
  writeFileAtomic(path, content.endsWith('\n') ? content : `${content}\n`, { secret: true });
}

export function backUp(path: string) {
  const copy = `${path}.morlavex-${Date.now()}-${randomUUID().slice(0, 8)}.bak`;
  copyFileSync(path, copy, constants.COPYFILE_EXCL);
  chmodSync(copy, 0o600);
}

/** The mapping at the end of the way; nothing when a part of the way is missing. */
export function findSection(data: unknown, keys: readonly string[]) {
  let section = asObject(data);
  if (!section) {
    throw new Failure('The configuration root must be a mapping. It was left unchanged.');
  }
  for (const key of keys) {
    if (!Object.hasOwn(section, key)) return undefined;
    section = asObject(section[key]);
    if (!section) {
      throw new Failure('The MCP configuration section is not a mapping. It was left unchanged.');
    }
  }
  return section;
}
