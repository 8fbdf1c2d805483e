import { renameSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { Failure, messageOf } from '../../../shared/failure.ts';
import type { LibrarySidecar } from '../../../shared/library-documents.ts';
import { withFolderLock } from '../../utils/files.ts';
import { mediaIdOfTask, newMediaFile } from '../library-paths.ts';
import { readIfSound, writeSidecar } from '../library-sidecar.ts';
import type { MediaKind, ResultFile } from './fetch-results.ts';

interface ResultNames {
  nodeId?: string;
  jobId?: string;
}

const VARIATION = /:variation:(\d+)$/;

/** The number of a job among the parallel requests of one run, from 1; nothing for any other job. */
export const variationNumber = (jobId?: string) => {
  const [, number] = VARIATION.exec(jobId ?? '') ?? [];
  return number === undefined ? undefined : Number(number);
};

/** A node id comes from outside: only one that is a plain name on every system may name a file. */
export function sidecarNodeId(nodeId: string | undefined) {
  const isPlain =
    // biome-ignore lint/suspicious/noControlCharactersInRegex: no file system should see them
    /^[^.\\/:*?"<>|\u0000-\u001f][^\\/:*?"<>|\u0000-\u001f]{0,150}$/.test(nodeId ?? '') &&
    !/^(con|prn|aux|nul|com\d|lpt\d)(\.|$)/i.test(nodeId!) &&
    !/[. ]$/.test(nodeId!);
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

/**
 * Gives the results of one task their names in a folder of the library, each with its description, and tells
 * their addresses. Either all of them stay or none does.
 */
export function saveResults(
  type: MediaKind,
  folder: string,
  files: readonly ResultFile[],
  { asList, ...names }: ResultNames & { asList: boolean },
  { prompt, model, ...details }: ResultDescription,
) {
  const createdAt = new Date().toISOString();
  const prefix = type === 'image' ? 'img' : 'vid';
  const { providerTaskId } = details;
  const fileId = (index: number) =>
    providerTaskId ? `${prefix}_${mediaIdOfTask(`${providerTaskId}`)}_${index}` : undefined;
  const written = files.map(({ path }) => path);
  try {
    return files.map(({ path, extension }, index) => {
      const file = newMediaFile(folder, prefix, extension, fileId(index));
      renameSync(path, file.path);
      written.push(file.path);
      const id = sidecarName(names, file.id, asList ? index : undefined);
      written.push(join(folder, `${id}.json`));
      replaceSidecar(folder, {
        ...{ id, filename: file.filename, prompt, model, createdAt, type: `${type}s` },
        ...(asList && { index }),
        ...details,
      });
      return file.url;
    });
  } catch (cause) {
    for (const path of written) rmSync(path, { force: true });
    // As a failure of this server it leaves the paid result to recovery, which tries again.
    throw new Failure(messageOf(cause), { statusCode: 500, cause });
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
