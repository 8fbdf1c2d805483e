/*
 * Shows a dialog that asks for agreement and then sends the turn that was held back for it. The
 * waiting turn lives in the assistant's store as unsentTurn, and the panel shows this dialog for
 * as long as one is there. Agreeing saves the consent, clears the draft if it is that turn,
 * returns the focus and sends, in this order. A failure on the way is shown and spoken, and the
 * button can be pressed again.
 */
import { useEffect, useRef, useState } from 'react';
import { messageOf } from '../../../shared/failure.ts';
import { acceptAgreement } from '../../session/agreement.ts';
import { PolicyLinks } from '../../session/PolicyLinks.tsx';
import { Button } from '../../ui/button.tsx';
import { Notice } from '../../ui/notice.tsx';
import { openChat } from '../../ui/open-view.ts';
import { useSpokenNews } from '../../ui/spoken-news.tsx';
import { assistant } from '../assistant.ts';
import { clearDraft, isDraft } from '../run/draft.ts';
import styles from './data-agreement.module.css';

/** Asks for the agreement to how the assistant handles data, before the first message is sent. */
export function DataAgreement() {
  const [isSaving, setSaving] = useState(false);
  const [trouble, setTrouble] = useState<string>();
  useSpokenNews(trouble);
  // Serves twice: it takes the focus when the dialog appears, and being null later tells that the
  // dialog is gone.
  const agreeButton = useRef<HTMLButtonElement>(null);
  useEffect(() => agreeButton.current?.focus(), []);

  async function saveAgentDataConsent() {
    setSaving(true);
    // Removes the message of an earlier attempt, so old trouble is not shown beside a new try.
    setTrouble(undefined);
    try {
      await acceptAgreement();
      // Done while the store still holds the turn. A turn that did not come from the draft leaves
      // what is in the field untouched.
      if (isDraft(assistant.store.getState().unsentTurn)) clearDraft();
      // The focus returns to the message field, unless the panel was closed meanwhile.
      if (agreeButton.current) openChat();
      // Awaited inside the try, so a rejection here is reported like one from saving.
      await assistant.sendUnsentTurn();
    } catch (failure) {
      setTrouble(messageOf(failure) || 'Could not save the Agent data agreement');
      // Only a failure enables the button again. After success it stays disabled until the dialog
      // goes.
      setSaving(false);
    }
  }

  return (
    <div className={styles.ground}>
      <div
        className={styles.dialog}
        role="dialog"
        aria-labelledby="agent-agreement-title"
        aria-describedby="agent-agreement-use agent-agreement-logs"
        data-testid="new-agent-data-agreement"
      >
        <h3 id="agent-agreement-title">Agent data agreement</h3>
        <p id="agent-agreement-use">
          Agent sends your prompts, responses, tool calls, and attachments to Velmordane and its AI
          providers. This data may be reviewed to operate and improve Morlavex.
        </p>
        <p id="agent-agreement-logs" className={styles.note}>
          Logs are kept for up to 90 days. Do not share secrets or sensitive data. You can disable
          Agent at any time in Account settings.
        </p>
        <PolicyLinks />
        {trouble && <Notice testId="new-agent-agreement-trouble">{trouble}</Notice>}
        <Button
          ref={agreeButton}
          testId="new-agent-agree"
          look="primary"
          size="large"
          disabled={isSaving}
          onClick={saveAgentDataConsent}
        >
          Agree and continue
        </Button>
      </div>
    </div>
  );
}
