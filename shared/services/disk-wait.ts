import { type Failure, messageOf } from '../failure.ts';
import type { ProviderStatusEvent } from './provider-status.ts';

/** The HTTP status for a disk that takes no files. */
const NO_ROOM = 507;

/**
 * Whether a file could not be saved because of its disk, which somebody can mend: any error of the system itself,
 * or one that another process has told by its status or code alone.
 */
export const isDiskTrouble = (error: unknown) => {
  const { code = '', statusCode, syscall } = (error ?? {}) as Partial<Failure>;
  return (
    syscall !== undefined ||
    statusCode === NO_ROOM ||
    /^(?:NOT_WRITTEN|ENOSPC|EDQUOT|EROFS|EACCES|EPERM|ENOENT|ENOTDIR|EEXIST|EIO)$/.test(code)
  );
};

/** The status of a paid result that waits until the library's disk takes it. */
export function describeDiskWait(reason: unknown): ProviderStatusEvent {
  const detail = messageOf(reason);
  const label = /disk is full|no space/i.test(detail) ? 'The disk is full' : 'Waiting for the disk';
  return { phase: 'saving', label, detail };
}
