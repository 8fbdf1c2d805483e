/*
 * Shows the account tab of the settings: the signed-in person, Developer Mode, the browser whose
 * cookies are used for link downloads, and the consent for Agent. Account and consent work on the
 * session passed in from above, while the browser list comes from the desktop shell and is held
 * locally. The sections don't share state with one another; the ones that save something keep
 * their own error text, so a failure appears beside the control that caused it.
 */
import { ChevronDown, RefreshCw } from 'lucide-react';
import { useEffect, useId, useState } from 'react';
import { messageOf } from '../../../shared/failure.ts';
import type { CookieBrowserList } from '../../../shared/link-downloads.ts';
import { callShell } from '../../backend/shell.ts';
import { hasAgreed, saveAgreement } from '../../session/agreement.ts';
import { PolicyLinks } from '../../session/PolicyLinks.tsx';
import { Button } from '../../ui/button.tsx';
import { setDeveloperMode, useDeveloperMode } from '../../ui/developer-mode.ts';
import { Notice } from '../../ui/notice.tsx';
import { Select } from '../../ui/select.tsx';
import { Spinner } from '../../ui/spinner.tsx';
import { describeSignInError } from '../sign-in/describe-sign-in-error.ts';
import { closeSettings } from './open-state.ts';
import { SettingRow, SettingsToggle } from './SettingRow.tsx';
import styles from './settings.module.css';
import type { TabProps } from './tab-props.ts';

/**
 * useDeveloperMode is a hook called inside the markup, so this element must stay unconditional, or
 * the order of hooks would change between renders.
 */
export function AccountTab({ session }: TabProps) {
  return (
    <>
      <SignedIn session={session} />
      <SettingRow
        title="Developer Mode"
        text="Unlock local run data and quick feedback for troubleshooting with Morlavex."
      >
        <SettingsToggle
          label="Developer Mode"
          testId="developer-mode-switch"
          isOn={useDeveloperMode()}
          onChange={setDeveloperMode}
        />
      </SettingRow>
      <LinkDownloads />
      <AgentData session={session} />
    </>
  );
}

/**
 * The retry button exists just while describeSignInError returns a text for the session's error.
 * Sign-out closes the settings whether it succeeds or fails, since closeSettings is passed as both
 * handlers. While the session is busy, both buttons are disabled.
 */
function SignedIn({ session }: TabProps) {
  const { firebaseUser, isBusy } = session;
  // The session may hold no inner session yet; the empty object keeps the destructuring from
  // throwing. The email then falls back from firebaseUser to user to 'Unavailable'.
  const { user } = session.session ?? {};
  const trouble = describeSignInError(session.error);
  return (
    <SettingRow title="Your account">
      <p className={styles.field} data-testid="account-email">
        <span className={styles.dim}>Email</span>
        {firebaseUser?.email || user?.email || 'Unavailable'}
      </p>
      {trouble && (
        <>
          <Notice testId="account-notice">{trouble}</Notice>
          <Button
            testId="account-try-again"
            icon={isBusy ? <Spinner size={14} /> : <RefreshCw size={14} aria-hidden />}
            disabled={isBusy}
            onClick={session.refreshAccess}
          >
            Try again
          </Button>
        </>
      )}
      <Button
        testId="sign-out"
        className={styles.signOut}
        disabled={isBusy}
        onClick={() => session.signOut().then(closeSettings, closeSettings)}
      >
        Sign Out
      </Button>
    </SettingRow>
  );
}

/**
 * Stands in until the shell answers, and stays if it fails, so the select has an option that
 * matches its value from the first render.
 */
const ONLY_AUTO: CookieBrowserList = {
  selected: 'auto',
  detected: null,
  browsers: [{ id: 'auto', label: 'Auto', installed: true, isDefault: true }],
};

function LinkDownloads() {
  const [{ selected, browsers }, setList] = useState(ONLY_AUTO);
  const [trouble, setTrouble] = useState('');
  useEffect(() => {
    // Set by the cleanup, so an answer that arrives after the tab has closed is dropped instead of
    // written to state.
    let isGone = false;
    callShell('cookie-browsers').then(
      (list) => isGone || setList(list),
      (error) => isGone || setTrouble(messageOf(error) || 'Could not list browsers'),
    );
    return () => {
      isGone = true;
    };
  }, []);

  async function choose(browserId: string) {
    try {
      // The shell answers with the full list including the new selection. The select shows
      // selected from that list, so it moves after the save has succeeded and keeps the old choice
      // when it fails.
      setList(await callShell('set-cookie-browser', { browserId }));
      setTrouble('');
    } catch (error) {
      setTrouble(messageOf(error) || 'Could not save browser');
    }
  }

  // The default browser gets a suffix, so a default labelled Firefox reads "Firefox (default)".
  // The auto entry is also flagged as default in the starting list but keeps its plain label.
  return (
    <SettingRow
      title="Link downloads"
      text="Choose which installed browser Morlavex should read cookies from for Instagram, Threads, and similar sites."
      testId="link-cookie-browser-settings"
    >
      <Select
        label="Cookie browser"
        testId="cookie-browser"
        value={selected}
        options={browsers.map(({ id, label, isDefault }) => [
          id,
          isDefault && id !== 'auto' ? `${label} (default)` : label,
        ])}
        onChange={choose}
      />
      {trouble && <Trouble>{trouble}</Trouble>}
    </SettingRow>
  );
}

/**
 * The switch reads hasAgreed() during render instead of holding a copy in state. The state changes
 * in change() cause the renders that pick up a new answer.
 */
function AgentData({ session }: TabProps) {
  const [isSaving, setSaving] = useState(false);
  const [trouble, setTrouble] = useState('');
  const [isExpanded, setExpanded] = useState(false);
  // Ties the button's aria-controls to the details block, which stays in the page and is merely
  // hidden while folded.
  const detailsId = useId();

  async function change(accepted: boolean) {
    setSaving(true);
    setTrouble('');
    try {
      // The agreement is saved before the session is refreshed, so a failed save skips the
      // refresh. A failure of either step ends up in the same message.
      await saveAgreement(accepted, 'Sign in to change Agent settings.');
      await session.refreshAccess();
    } catch (error) {
      setTrouble(messageOf(error) || 'Unable to update Agent settings.');
    } finally {
      // Runs after success and failure, so the switch can't stay locked; it also triggers a render
      // that reads hasAgreed() again.
      setSaving(false);
    }
  }

  return (
    <SettingRow
      title="Agent"
      text="Allow Agent to process your prompts, attachments, and tool activity."
      testId="agent-data-settings"
    >
      <SettingsToggle
        label="Enable Agent"
        testId="agent-enabled-switch"
        isOn={hasAgreed()}
        isBusy={isSaving}
        onChange={change}
      />
      {trouble && <Trouble>{trouble}</Trouble>}
      <Button
        testId="agent-data-agreement"
        className={styles.unfold}
        aria-expanded={isExpanded}
        aria-controls={detailsId}
        onClick={() => setExpanded(!isExpanded)}
      >
        Agent data agreement
        <ChevronDown size={14} aria-hidden />
      </Button>
      <div id={detailsId} className={styles.details} hidden={!isExpanded}>
        <p>Velmordane and its AI providers process Agent data to run and improve Morlavex.</p>
        <p>
          Logs may be reviewed and are kept for up to 90 days. Do not share secrets or sensitive
          data.
        </p>
        <p>Disabling Agent stops future runs and data collection.</p>
        <PolicyLinks />
      </div>
    </SettingRow>
  );
}

/**
 * The alert role makes screen readers speak the text when it appears, without moving the focus.
 */
const Trouble = ({ children }: { children: string }) => (
  <p role="alert" className={styles.trouble}>
    {children}
  </p>
);
