import { app } from 'electron';
import type { ClosingEvent } from '../shared/page-bridge.ts';
import { pause } from '../shared/pause.ts';
import { showMessageBox } from './dialogs.ts';
import type { RunningOrders } from './running-orders.ts';

const LOOK_AGAIN_MS = 500;
/** For the canvas to take the last result and keep it, and for the queue to start what needs it. */
const QUIET_LOOKS = 3;

const [FINISH, CLOSE, STAY] = [0, 1, 2];

interface Surroundings {
  /** Left out where they go on without the window. */
  orders?: Pick<RunningOrders, 'mayLose' | 'countLosses'>;
  /** Whether the latest changes of the canvas are nowhere but in the window. */
  hasUnkeptChanges(): boolean;
  /** Hears what is finished before something closes, again and again, and when that is over. */
  tellWaiting?(waitsFor: ClosingEvent['waitsFor']): void;
}

/**
 * Asks before something closes that would take along what nobody could bring back. `confirm` is for
 * each event that closes it; its `closeAgain` repeats what led to that event.
 */
export function createClosingQuestion({
  orders,
  hasUnkeptChanges,
  tellWaiting = () => {},
}: Surroundings) {
  let mayClose = false;
  let isAsking = false;
  let newest = 0;

  const findLosses = async () => ({
    generations: (await orders?.countLosses()) ?? 0,
    isSaving: hasUnkeptChanges(),
  });

  async function ask({ generations, isSaving }: Losses) {
    isAsking = true;
    const losses = [
      ...(generations > 0 ? [describeGenerations(generations)] : []),
      ...(isSaving ? [UNKEPT_CHANGES] : []),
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

  function confirm(event: { preventDefault(): void }, closeAgain: () => void) {
    if (mayClose || !(orders?.mayLose() || hasUnkeptChanges())) return;
    event.preventDefault();
    if (isAsking) return;
    // Who closes once more while the rest is finished is asked once more.
    newest += 1;
    const own = newest;
    decide(() => own === newest).then((isAgreed) => {
      if (own === newest) tellWaiting(undefined);
      if (!isAgreed) return;
      mayClose = true;
      closeAgain();
    });
  }

  return {
    confirm,

    /** Closes nothing after all, whatever is finished meanwhile. */
    keepOpen() {
      newest += 1;
      tellWaiting(undefined);
    },
  };
}

type Losses = NonNullable<ClosingEvent['waitsFor']>;

const isNothing = ({ generations, isSaving }: Losses) => generations === 0 && !isSaving;

interface Loss {
  message: string;
  detail: string;
  /** The button that waits until nothing would be lost. */
  finish: string;
}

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
