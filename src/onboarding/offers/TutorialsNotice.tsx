/*
 * Tells an account that has a saved canvas and hasn't started the tutorial that there is one. An
 * effect claims the notice once the conditions fit, and the claim checks and records the time in
 * localStorage. The id of the claimed account is kept in state, and the card shows only while that
 * is still the current account. The blank canvas card has precedence and uses up the claim.
 */
import { X } from 'lucide-react';
import { useEffect, useState } from 'react';
import { openSettings } from '../../screens/settings/open-state.ts';
import { Button } from '../../ui/button.tsx';
import { IconButton } from '../../ui/icon-button.tsx';
import { useRestart } from '../../workflow/restart.ts';
import { useIsPracticing, useTutorial } from '../index.ts';
import { QUICKSTART_TUTORIAL } from '../quickstart.ts';
import { useIsBlankCanvasCardDue } from './BlankCanvasCard.tsx';
import { LowerCard } from './LowerCard.tsx';
import { useNewcomer } from './newcomer.ts';
import {
  readToastImpression,
  shouldShowTimedNotice,
  TUTORIALS_NOTICE_POLICY,
  writeToastImpression,
} from './timed-notices.ts';

const { id, version } = QUICKSTART_TUTORIAL;
const NOTICE = `tutorials-available.${id}.v${version}`;

/** The accounts for which this was decided since the window was opened. */
const considered = new Set<string>();

/**
 * Whether to show the notice now. It is true only once for an account, and not soon after the last time.
 */
function claimNotice(accountId: string, accountCreatedAt: string) {
  if (considered.has(accountId)) return false;
  // Noted before the decision, so a refusal counts too and isn't reconsidered until the window is
  // loaded again.
  considered.add(accountId);
  const now = Date.now();
  const lastShownAt = readToastImpression(localStorage, accountId, NOTICE);
  const policy = TUTORIALS_NOTICE_POLICY;
  const isAllowed = shouldShowTimedNotice({ accountCreatedAt, lastShownAt, now, policy });
  // The pause is counted from the showing, not from the dismissal. A notice claimed on Monday at
  // 10:00 can be claimed again from Tuesday at 10:00, if the account is still within the age
  // limit.
  if (isAllowed) writeToastImpression(localStorage, accountId, NOTICE, now);
  return isAllowed;
}

/** Tells people who have started without the tutorials that these exist. */
export function TutorialsNotice() {
  const { accountId = '', createdAt, isRestored, hasSavedCanvas } = useNewcomer();
  const [toldId, setToldId] = useState<string>();
  const isUntaught = useTutorial(({ record }) => record.state.status === 'not_started');
  const isPracticing = useIsPracticing();
  const isUpdateOffered = useRestart(({ stage }) => stage !== undefined);
  const isCardDue = useIsBlankCanvasCardDue();
  // This is also checked while the notice is shown, so starting the tutorial or the offer of an
  // update hides it.
  const isFitting = isRestored && hasSavedCanvas && isUntaught && !isPracticing && !isUpdateOffered;
  // Claiming writes to storage, so it belongs in an effect and not in the render. If the effect
  // runs again for the same account, the claim fails but toldId stays, and so does the notice.
  useEffect(() => {
    if (isCardDue) {
      // The card makes the same offer, so the notice isn't needed any more.
      considered.add(accountId);
      setToldId(undefined);
    } else if (isFitting && createdAt && claimNotice(accountId, createdAt)) setToldId(accountId);
  }, [isCardDue, isFitting, accountId, createdAt]);

  const dismiss = () => setToldId(undefined);
  // Comparing the ids keeps a notice claimed for one account from showing after a change to
  // another.
  return (
    <LowerCard
      isDue={isFitting && toldId === accountId}
      title="Tutorials are available"
      text="Learn image-to-video on a separate practice canvas whenever you are ready."
      testId="onboarding-existing-user-card"
      corner={
        <IconButton
          label="Dismiss tutorials notice"
          testId="tutorials-notice-dismiss"
          onClick={dismiss}
        >
          <X size={16} aria-hidden />
        </IconButton>
      }
    >
      <Button
        testId="browse-tutorials"
        look="primary"
        onClick={() => {
          dismiss();
          openSettings('tutorials');
        }}
      >
        Browse tutorials
      </Button>
    </LowerCard>
  );
}
