/** The record of an edit whose picture has not reached the person yet. */
export interface OpenEdit {
  requestId: string;
  userId: string;
  /** A hash of the account, the tool, its settings and the source picture. */
  wish: string;
  /** The result's title in the media history. */
  name: string;
  startedAt: string;
  /** The reservation of one use of the monthly allowance. */
  reservationId?: string;
  /** The address of the finished picture, when the answer held no picture data. */
  link?: string;
  /** The library path of the saved picture. */
  resultUrl?: string;
}

/** The records of open edits. They are stored, so that they survive a crash or a reload. */
export interface OpenEdits {
  list(): OpenEdit[];
  /** Throws when the record can't be stored. */
  write(edit: OpenEdit): void;
  forget(requestId: string): void;
  /** Runs the work, unless other work on the same edit is running. */
  runExclusively<Result>(
    requestId: string,
    work: () => Promise<Result>,
  ): Promise<Result | undefined>;
}
