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

/** A configuration file of another program, as it was read. */
interface ConfigFile {
  /** The real path, with all links resolved, so that a linked configuration stays a link. */
  path: string;
  exists: boolean;
  text: string;
  /** The text without the byte order mark with which some editors begin a file. */
  content: string;
  data: unknown;
  format: ConfigFormat;
}

const MARK = '\uFEFF';
const NOT_PARSED = 'The existing configuration could not be parsed. It was left unchanged.';

/**
 * Reads a file, following links. Fails for anything but a regular file, so that nothing else is
 * ever replaced.
 */
export function readOwnedFile(file: string, trouble: string) {
  // A broken link counts as existing, since its target may come back; so it is refused, not
  // replaced.
  const exists = lstatSync(file, { throwIfNoEntry: false }) !== undefined;
  if (exists && !statSync(file, { throwIfNoEntry: false })?.isFile()) throw new Failure(trouble);
  const bytes = exists ? readFileSync(file) : Buffer.alloc(0);
  const path = exists ? realpathSync(file) : file;
  return { path, exists, text: bytes.toString(), isText: isUtf8(bytes) };
}

export function readConfig(file: string, { mayBeJson5 = false } = {}): ConfigFile {
  const found = readOwnedFile(file, 'Configuration path is not a regular file.');
  // Text that isn't valid UTF-8 would be saved with replacement characters.
  if (!found.isText) throw new Failure(NOT_PARSED);
  const content = found.text.startsWith(MARK) ? found.text.slice(1) : found.text;
  const formats = formatsFor(file, mayBeJson5);
  for (const format of formats) {
    try {
      const data = content.trim() ? format.parse(content) : {};
      // A YAML file with only comments parses as null; it counts as empty.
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
 * Writes the changed text if it parses to data that `isExpected` accepts. This protects the rest of
 * a file that other programs use too.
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

/** Replaces a file's text and keeps a backup, unless the file has changed since it was read. */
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

/** The section to which the keys lead, or nothing when one of them is missing. */
export function parentAt(data: unknown, keys: readonly string[]) {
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
