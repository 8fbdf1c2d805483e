import { existsSync, renameSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { Failure, messageOf } from '../../../shared/failure.ts';
import type { LibrarySidecar } from '../../../shared/library-documents.ts';
import { pause } from '../../../shared/pause.ts';
import { mayResultComeLater } from '../../../shared/services/follow-task.ts';
import { variationNumber } from '../../../shared/variation-jobs.ts';
import { withFolderLock } from '../../utils/files.ts';
import { mediaIdForTask, newMediaFile } from '../library/library-paths.ts';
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

/** The node id if it can be part of a file name on every system. Node ids come from outside. */
export function sidecarNodeId(nodeId: string | undefined) {
  const isPlain =
    // biome-ignore lint/suspicious/noControlCharactersInRegex: no file system should see them
    /^[^.\\/:*?"<>|\u0000-\u001f][^\\/:*?"<>|\u0000-\u001f]{0,150}$/.test(nodeId ?? '') &&
    !/^(con|prn|aux|nul|com\d|lpt\d)(\.|$)/i.test(nodeId!) &&
    !/[. ]$/.test(nodeId!) &&
    // File systems limit names in bytes, and a character can have up to four.
    Buffer.byteLength(nodeId!) <= 151;
  return isPlain ? nodeId : undefined;
}

/**
 * The name of a result's description. The newest single result of a node uses the node's id,
 * several results also their position. Parallel requests of a node use names of their own.
 */
function sidecarName({ nodeId, jobId }: ResultNames, fileId: string, index?: number) {
  const node = sidecarNodeId(nodeId);
  const variation = variationNumber(jobId);
  if (node && variation !== undefined) return `${node}_${variation}_${fileId}`;
  const name = node ?? fileId;
  return index === undefined ? name : `${name}_${index}`;
}

/** The details of the request and the provider's task that are saved in the description. */
interface ResultDescription {
  prompt: string;
  model: string;
  [detail: string]: unknown;
}

export interface Collection {
  type: ResultKind;
  folder: string;
  media: readonly GeneratedMedia[];
  /** Whether the results are numbered, even if there is only one. */
  asList: boolean;
  names: ResultNames;
  description: ResultDescription;
  /** The provider's name for messages such as "Fal download failed". */
  label: string;
  /** The addresses of the results that the job already has, whether the person has deleted them or not. */
  known?: readonly string[];
  /**
   * Called with the reason while results are kept in memory because the disk accepts no files, for as long as
   * the application is open. Set only when the results could not be fetched again.
   */
  onHold?(reason: unknown): void;
}

const DISK_PAUSE_MS = 5000;
const LONGEST_DISK_PAUSE_MS = 60_000;

export interface CollectedResults {
  /** The library addresses of the saved results, in their order. */
  urls: string[];
  /** The results that could not be fetched or saved, with the reason. */
  missing: { position: number; reason: unknown }[];
}

/**
 * Saves the results of a task in the library. A result that fails doesn't affect the others, and
 * results saved by an earlier try are not fetched again.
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

/** What to tell about missing results; undefined when all were saved. */
export function describeMissing(
  { type, label }: Pick<Collection, 'type' | 'label'>,
  { missing }: CollectedResults,
) {
  const [first] = missing;
  if (!first) return undefined;
  const positions = missing.map(({ position }) => position);
  const pictures = `${missing.length > 1 ? 'images' : 'image'} ${positions.join(', ')}`;
  const mayComeLater = missing.some(({ reason }) => mayResultComeLater(reason));
  const isTold = isOwnTrouble(first.reason) || (first.reason as Failure).code === WITHHELD;
  const message = isTold
    ? messageOf(first.reason)
    : `Failed to download ${type === 'video' ? 'video' : pictures} from ${label}`;
  return {
    /** The error for an order that has no result at all, or still waits for the missing ones. */
    failure: new Failure(message, { cause: first.reason }),
    /** The message for an order that ends without the missing results. */
    notice: isTold ? message : describeUndelivered(positions, label, mayComeLater),
    mayComeLater,
    /** Whether the results are there, and only this computer has no room for them. */
    isOwnTrouble: missing.some(({ reason }) => isOwnTrouble(reason)),
  };
}

/** The message for pictures that were made, and that their host doesn't deliver. */
export function describeUndelivered(
  positions: readonly number[],
  service: string,
  mayComeLater = true,
) {
  const [images, were, they] =
    positions.length > 1 ? ['Images', 'were', 'They'] : ['Image', 'was', 'It'];
  const notice = `${images} ${positions.join(', ')} ${were} made, but could not be downloaded from ${service}. ${they} may still be in your account there.`;
  return mayComeLater ? `${notice} ${WAITS_IN_HISTORY}` : notice;
}

const WAITS_IN_HISTORY = 'What can be downloaded within a day waits in your media history.';

/** The notice for an order whose missing results will never come. */
export const withoutHope = (notice = '') => notice.replace(WAITS_IN_HISTORY, '').trim();

async function collectResult(collection: Collection, index: number) {
  const { type, folder, media, label, known = [], onHold } = collection;
  const fileId = fileIdOf(collection, index);
  const address = fileId && known.find((url) => basename(url).startsWith(`${fileId}.`));
  if (address) return address;
  // A result in memory can be written again at no cost; others would have to be downloaded again.
  const growth = 'bytes' in media[index]! ? 1 : 2;
  for (let wait = DISK_PAUSE_MS; ; wait = Math.min(wait * growth, LONGEST_DISK_PAUSE_MS)) {
    try {
      const file =
        findCollected(collection, index) ?? (await fetchResult(type, folder, media[index]!, label));
      return keepResult(collection, file, index);
    } catch (reason) {
      if (!onHold || !isOwnTrouble(reason)) throw reason;
      onHold(reason);
      await pause(wait);
    }
  }
}

const EXTENSIONS = ['png', 'jpg', 'webp', 'mp4'];

/**
 * The file name of a result, made from the task id. After a crash it shows which results were
 * already saved.
 */
function fileIdOf({ type, description: { providerTaskId } }: Collection, index: number) {
  return providerTaskId
    ? `${PREFIX[type]}_${mediaIdForTask(`${providerTaskId}`)}_${index}`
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

/** Moves a result's file to its final name, writes its description, and returns its address. */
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
    // A file named after its task can stay, since the next try finds it.
    if (!fileIdOf(collection, index)) rmSync(file.path, { force: true });
    if (path !== file.path) rmSync(path, { force: true });
    throw notWritten(cause);
  }
}

/**
 * Writes a description. If an earlier result has the same name, its description is kept under the
 * name of its own file, so that it stays in the media history.
 */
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
