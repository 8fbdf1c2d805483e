/*
 * Offers the tutorial on an empty canvas and lets the person put the offer off. The hook decides
 * whether the offer is due, and is exported because another notice gives way to this card. The
 * time of putting off is kept twice: in localStorage for later visits and in a store for the open
 * window.
 */
import { createWindowStore } from '../../backend/kept-for-account.ts';
import { useNodes } from '../../document/store.ts';
import { Button } from '../../ui/button.tsx';
import { trackTutorialStep, tutorial, useIsPracticing, useTutorial } from '../index.ts';
import { QUICKSTART_TUTORIAL } from '../quickstart.ts';
import { LowerCard } from './LowerCard.tsx';
import { isNewAccount, useIsWelcomeDue, useNewcomer } from './newcomer.ts';
import { PUT_OFF_MS, readToastImpression, writeToastImpression } from './timed-notices.ts';

const { id, version } = QUICKSTART_TUTORIAL;
/**
 * The version is part of the name, so a new version of the tutorial isn't held back by an earlier
 * refusal.
 */
const NOTICE = `onboarding-blank-canvas.${id}.v${version}`;

/** For each account, the time at which the card was put off, since the window was opened. */
const usePutOffs = createWindowStore<Record<string, number>>(() => ({}));

function putOff(accountId: string) {
  const now = Date.now();
  writeToastImpression(localStorage, accountId, NOTICE, now);
  // This change makes the card disappear at once. It also works when localStorage refuses the
  // write, which writeToastImpression reports only by its return value.
  usePutOffs.setState({ [accountId]: now });
  trackTutorialStep('skipped', 'blank_canvas');
}

/** Whether to offer the tutorial to a new account that has an empty canvas open. */
export function useIsBlankCanvasCardDue() {
  const newcomer = useNewcomer();
  const { accountId = '', isRestored } = newcomer;
  const isEmpty = useNodes((nodes) => nodes.length === 0);
  const isPracticing = useIsPracticing();
  const isWelcomeDue = useIsWelcomeDue();
  // A lesson that was begun also counts, and the button then offers to continue it.
  const isUnfinished = useTutorial(
    ({ record: { state }, isWelcomeDismissed }) =>
      !isWelcomeDismissed && (state.status === 'not_started' || state.status === 'in_progress'),
  );
  const putOffAt =
    usePutOffs((putOffs) => putOffs[accountId]) ??
    readToastImpression(localStorage, accountId, NOTICE);
  // A card put off at 9:00 is still hidden at 14:59 and may return from 15:00. No timer is set for
  // this, so it returns with the first render after that time.
  return (
    isRestored &&
    isEmpty &&
    isUnfinished &&
    !isPracticing &&
    !isWelcomeDue &&
    isNewAccount(newcomer) &&
    (putOffAt === null || Date.now() - putOffAt >= PUT_OFF_MS)
  );
}

export function BlankCanvasCard() {
  const isDue = useIsBlankCanvasCardDue();
  const { accountId = '' } = useNewcomer();
  const { error, isStarting, record } = useTutorial((life) => life);
  return (
    <LowerCard
      isDue={isDue}
      title="Build your first image-to-video shot"
      text="Learn on a practice canvas, and earn a starter pack."
      error={error}
      testId="onboarding-blank-canvas-card"
    >
      <Button testId="blank-canvas-skip" look="quiet" onClick={() => putOff(accountId)}>
        Skip
      </Button>
      <Button
        testId="blank-canvas-start"
        look="primary"
        disabled={isStarting}
        onClick={() => tutorial.startTutorial()}
      >
        {record.state.status === 'not_started' ? 'Start Quickstart' : 'Continue Quickstart'}
      </Button>
    </LowerCard>
  );
}
