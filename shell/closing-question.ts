import { app } from 'electron';
import type { ClosingEvent } from '../shared/page-bridge.ts';
import { pause } from '../shared/pause.ts';
import { showMessageBox } from './dialogs.ts';
import type { RunningOrders } from './running-orders.ts';

const LOOK_AGAIN_MS = 500;
/**
 * How often in a row nothing may be left to finish before the window closes. The pause between the
 * looks gives the canvas time to save the last result, and the queue time to start the next job.
 */
const QUIET_LOOKS = 3;

const [FINISH, CLOSE, STAY] = [0, 1, 2];

interface Surroundings {
  /** The generations that are running. Left out where they go on after the window has closed. */
  orders?: Pick<RunningOrders, 'mayLose' | 'countLosses'>;
  /** Whether files are being written for the person. Left out where that goes on, too. */
  isWritingFiles?(): boolean;
  /** Whether the latest changes of the canvas are only in the window, not on the disk yet. */
  hasUnkeptChanges(): boolean;
  /**
   * Called while the window waits to close, with what it waits for, and with nothing once the
   * waiting is over.
   */
  tellWaiting?(waitsFor: ClosingEvent['waitsFor']): void;
}

/**
 * Asks the user before something closes that would lose generations or unsaved changes. Call
 * `confirm` in each event that closes the window or the application; `closeAgain` repeats what
 * caused that event, and returns false when that didn't work.
 */
export function createClosingQuestion({
  orders,
  isWritingFiles = () => false,
  hasUnkeptChanges,
  tellWaiting = () => {},
}: Surroundings) {
  let mayClose = false;
  let isAsking = false;
  let newest = 0;

  const findLosses = async () => ({
    generations: (await orders?.countLosses()) ?? 0,
    isWritingFiles: isWritingFiles(),
    isSaving: hasUnkeptChanges(),
  });

  async function ask(found: Losses) {
    isAsking = true;
    const losses = [
      ...(found.generations > 0 ? [describeGenerations(found.generations)] : []),
      ...(found.isWritingFiles ? [UNFINISHED_FILES] : []),
      ...(found.isSaving ? [UNKEPT_CHANGES] : []),
    ];
    const { response } = await showMessageBox({
      type: 'question',
      title: app.name,
      defaultId: FINISH,
      cancelId: STAY,
      message: losses.map(({ message }) => message).join('\n'),
      detail: losses.map(({ detail }) => detail).join('\n'),
      buttons: [losses[0]!.finish, 'Close now', "Don't close"],
    }).finally(() => {
      isAsking = false;
    });
    return response;
  }

  async function decide(isNewest: () => boolean) {
    let losses = await findLosses();
    if (isNothing(losses)) return true;
    const answer = await ask(losses);
    if (answer !== FINISH) return answer === CLOSE;
    let quietLooks = 0;
    while (isNewest() && quietLooks < QUIET_LOOKS) {
      tellWaiting(losses);
      await pause(LOOK_AGAIN_MS);
      losses = await findLosses();
      quietLooks = isNothing(losses) ? quietLooks + 1 : 0;
    }
    return isNewest();
  }

  function confirm(event: { preventDefault(): void }, closeAgain: () => unknown) {
    if (mayClose || !(orders?.mayLose() || isWritingFiles() || hasUnkeptChanges())) return;
    event.preventDefault();
    if (isAsking) return;
    // Closing once more while the window still waits asks the question once more.
    newest += 1;
    const own = newest;
    decide(() => own === newest).then((isAgreed) => {
      if (own === newest) tellWaiting(undefined);
      if (!isAgreed) return;
      mayClose = true;
      if (closeAgain() === false) mayClose = false;
    });
  }

  return {
    confirm,

    /** Cancels the closing, even when everything has been finished meanwhile. */
    keepOpen() {
      newest += 1;
      tellWaiting(undefined);
    },
  };
}

type Losses = NonNullable<ClosingEvent['waitsFor']>;

const isNothing = ({ generations, isWritingFiles, isSaving }: Losses) =>
  generations === 0 && !isWritingFiles && !isSaving;

interface Loss {
  message: string;
  detail: string;
  /** The label of the button that waits until nothing would be lost. */
  finish: string;
}

const UNFINISHED_FILES: Loss = {
  message: 'Files are still on their way',
  detail: 'If you close now, those that are not complete will be missing.',
  finish: 'Save first, then close',
};

const UNKEPT_CHANGES: Loss = {
  message: 'Your latest changes are not saved',
  detail:
    'The latest changes, or files on their way, are only in this window. If you close now, they are lost.',
  finish: 'Save first, then close',
};

const describeGenerations = (running: number): Loss => ({
  finish: 'Finish first, then close',
  ...(running === 1
    ? {
        message: 'A generation is still running',
        detail:
          'Its result can be fetched only while Morlavex is open. If you close now, it is lost, and you may have to pay for it all the same.',
      }
    : {
        message: `${running} generations are still running`,
        detail:
          'Their results can be fetched only while Morlavex is open. If you close now, they are lost, and you may have to pay for them all the same.',
      }),
});
