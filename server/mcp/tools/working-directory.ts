import { access, constants, realpath, stat } from 'node:fs/promises';
import { isAbsolute } from 'node:path';
import { Failure } from '../../../shared/failure.ts';

/**
 * An agent's working folder with its file number, since the same path may lead to another folder
 * later.
 */
export interface PinnedDirectory {
  /** The path as the agent gave it. */
  workingDirectory: string;
  /** The path with all links resolved. */
  realDirectory: string;
  /** Stored as texts, since numbers can't hold every file number of Windows. */
  directoryDevice: string;
  directoryInode: string;
}

export async function inspectWorkingDirectory(directory: unknown): Promise<PinnedDirectory> {
  if (typeof directory !== 'string' || !isAbsolute(directory) || directory.includes('\0')) {
    throw new Failure('Provide an absolute workingDirectory.');
  }
  const realDirectory = await realpath(directory).catch(() => '');
  const found = realDirectory ? await stat(realDirectory, { bigint: true }) : undefined;
  if (!found?.isDirectory()) {
    throw new Failure('workingDirectory must be an existing directory.');
  }
  await access(realDirectory, constants.W_OK).catch((cause) => {
    throw new Failure('Morlavex may not write into workingDirectory. Choose another one.', {
      cause,
    });
  });
  return {
    workingDirectory: directory,
    realDirectory,
    directoryDevice: String(found.dev),
    directoryInode: String(found.ino),
  };
}

/** Fails unless the path still leads to the same folder. Call it before and after each use. */
export async function confirmDirectory(pinned: PinnedDirectory) {
  const now = await inspectWorkingDirectory(pinned.workingDirectory);
  const fields = ['realDirectory', 'directoryDevice', 'directoryInode'] as const;
  if (fields.every((field) => now[field] === pinned[field])) return;
  throw new Failure(
    'The working directory changed during generation. Restore the original directory and poll this job again.',
  );
}
