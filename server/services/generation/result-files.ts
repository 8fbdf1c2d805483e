import { existsSync, renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { Failure, messageOf } from '../../../shared/failure.ts';
import type { LibrarySidecar } from '../../../shared/library-documents.ts';
import { mayResultComeLater } from '../../../shared/services/follow-task.ts';
import { variationNumber } from '../../../shared/variation-jobs.ts';
import { withFolderLock } from '../../utils/files.ts';
import { mediaIdOfTask, newMediaFile } from '../library/library-paths.ts';
import { readIfSound, writeSidecar } from '../library/library-sidecar.ts';
import {
  fetchResult,
  isOwnTrouble,
  notWritten,
  type ResultFile,
  type ResultKind,
  WITHHELD,
} from '../providers/fetch-result.ts';
import type { GeneratedMedia } from '../providers/provider-adapter.ts';

interface ResultNames {
  nodeId?: string;
  jobId?: string;
}

/** A node id comes from outside: only one that is a plain name on every system may name a file. */
export function sidecarNodeId(nodeId: string | undefined) {
  const isPlain =
    // biome-ignore lint/suspicious/noControlCharactersInRegex: no file system should see them
    /^[^.\\/:*?"<>|\u0000-\u001f][^\\/:*?"<>|\u0000-\u001f]{0,150}$/.test(nodeId ?? '') &&
    !/^(con|prn|aux|nul|com\d|lpt\d)(\.|$)/i.test(nodeId!) &&
    !/[. ]$/.test(nodeId!) &&
    // File systems count these, and a letter may have four.
    Buffer.byteLength(nodeId!) <= 151;
  return isPlain ? nodeId : undefined;
}

/**
 * The newest single result of a node stands under the node's own id, those of a list under the id
 * and their position. Parallel requests of one node each use names of their own.
 */
function sidecarName({ nodeId, jobId }: ResultNames, fileId: string, index?: number) {
  const node = sidecarNodeId(nodeId);
  const variation = variationNumber(jobId);
  if (node && variation !== undefined) return `${node}_${variation}_${fileId}`;
  const name = node ?? fileId;
  return index === undefined ? name : `${name}_${index}`;
}

/** What the sidecar keeps of the request and of the provider's task. */
export interface ResultDescription {
  prompt: string;
  model: string;
  [detail: string]: unknown;
}

export interface Collection {
  type: ResultKind;
  folder: string;
  media: readonly GeneratedMedia[];
  /** Described as one of several, also when it is alone. */
  asList: boolean;
  names: ResultNames;
  description: ResultDescription;
  /** In sentences such as "Fal download failed". */
  label: string;
  /**
   * Given where nobody could fetch the results again: they are then held in memory while the disk
   * takes nothing, and this hears why.
   */
  onHold?(reason: unknown): void;
}

const HELD_FOR_MS = 10 * 60_000;
const DISK_PAUSE_MS = 5000;

export interface CollectedResults {
  /** Of those that are in the library now, in their order. */
  urls: string[];
  /** Why the others are not. */
  missing: { position: number; reason: unknown }[];
}

/**
 * Brings the results of one task into the library, each by itself: one that can't be had takes no
 * other with it. What an earlier try has brought is not fetched again.
 */
export async function collectResults(collection: Collection): Promise<CollectedResults> {
  const collected: CollectedResults = { urls: [], missing: [] };
  for (const index of collection.media.keys()) {
    try {
      collected.urls.push(await collectResult(collection, index));
    } catch (reason) {
      collected.missing.push({ position: index + 1, reason });
    }
  }
  return collected;
}

/** What is to be said of results that are not there; nothing when all of them are. */
export function describeMissing(
  { type, label }: Pick<Collection, 'type' | 'label'>,
  { missing }: CollectedResults,
) {
  const [first] = missing;
  if (!first) return undefined;
  const positions = missing.map(({ position }) => position).join(', ');
  const pictures = missing.length > 1 ? `images ${positions}` : `image ${positions}`;
  const isTold = isOwnTrouble(first.reason) || (first.reason as Failure).code === WITHHELD;
  const message = isTold
    ? messageOf(first.reason)
    : `Failed to download ${type === 'video' ? 'video' : pictures} from ${label}`;
  return {
    failure: new Failure(message, { cause: first.reason }),
    mayComeLater: missing.some(({ reason }) => mayResultComeLater(reason)),
  };
}

async function collectResult(collection: Collection, index: number) {
  const { type, folder, media, label, onHold } = collection;
  const end = Date.now() + HELD_FOR_MS;
  for (;;) {
    try {
      const file =
        findCollected(collection, index) ?? (await fetchResult(type, folder, media[index]!, label));
      return keepResult(collection, file, index);
    } catch (reason) {
      if (!onHold || !isOwnTrouble(reason) || Date.now() > end) throw reason;
      onHold(reason);
      await pause(DISK_PAUSE_MS);
    }
  }
}

const EXTENSIONS = ['png', 'jpg', 'webp', 'mp4'];

/** A process that is killed right after saving a result finds it again by the id of its task. */
function fileIdOf({ type, description: { providerTaskId } }: Collection, index: number) {
  return providerTaskId
    ? `${PREFIX[type]}_${mediaIdOfTask(`${providerTaskId}`)}_${index}`
    : undefined;
}

const PREFIX = { image: 'img', video: 'vid' };

function findCollected(collection: Collection, index: number): ResultFile | undefined {
  const id = fileIdOf(collection, index);
  return EXTENSIONS.map((extension) => ({
    path: join(collection.folder, `${id}.${extension}`),
    extension,
  })).find(({ path }) => id && existsSync(path));
}

/** Gives the file its name in the library and its description, and tells its address. */
function keepResult(collection: Collection, { path, extension }: ResultFile, index: number) {
  const { type, folder, asList, names, description } = collection;
  const { prompt, model, ...details } = description;
  const file = newMediaFile(folder, PREFIX[type], extension, fileIdOf(collection, index));
  try {
    if (path !== file.path) renameSync(path, file.path);
    replaceSidecar(folder, {
      id: sidecarName(names, file.id, asList ? index : undefined),
      filename: file.filename,
      prompt,
      model,
      createdAt: new Date().toISOString(),
      type: `${type}s`,
      ...(asList && { index }),
      ...details,
    });
    return file.url;
  } catch (cause) {
    // Under the id of its task, the next try finds it.
    if (!fileIdOf(collection, index)) rmSync(file.path, { force: true });
    if (path !== file.path) rmSync(path, { force: true });
    throw notWritten(cause);
  }
}

/** An earlier result under the same name stays in the media history, under the name of its own file. */
function replaceSidecar(folder: string, sidecar: LibrarySidecar) {
  withFolderLock(folder, () => {
    const earlier = readIfSound(folder, sidecar.id);
    const isOther = earlier?.filename !== sidecar.filename;
    const earlierId = earlier?.filename?.replace(/\.[^.]*$/, '');
    if (earlier && isOther && earlierId && earlierId !== sidecar.id) {
      writeSidecar(folder, { ...earlier, id: earlierId });
    }
    writeSidecar(folder, sidecar);
  });
}
