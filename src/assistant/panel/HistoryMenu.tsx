/*
 * Offers the saved conversations in a menu, where each can be opened or deleted. The list is
 * loaded when HistoryList is mounted and then kept in its own state, so a deletion takes the entry
 * out without loading again. Opening waits for the conversation before the menu closes, and failed
 * deletions are reported through the assistant's store.
 */
import { History, Trash2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { AgentRunSummary } from '../../../shared/agent/run.ts';
import { messageOf } from '../../../shared/failure.ts';
import { IconButton } from '../../ui/icon-button.tsx';
import { ignoreDoubleClick } from '../../ui/ignore-double-click.ts';
import { MenuButton, MenuItem } from '../../ui/menu-button.tsx';
import { assistant } from '../assistant.ts';
import { conversationOf } from '../run/saved-conversations.ts';
import { getSavedConversationTitle } from '../trace/messages.ts';
import styles from './history-menu.module.css';

/**
 * Made once and shared by all entries. The undefined locale means the default one of the browser.
 */
const timeFormat = new Intl.DateTimeFormat(undefined, {
  month: 'short',
  day: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
});

function formatHistoryTime({ updatedAt, createdAt }: AgentRunSummary) {
  // A missing or empty updatedAt falls back to the time of creation.
  const time = Date.parse(updatedAt || createdAt);
  // Formatting NaN would throw a RangeError and break the list, so an unreadable date gives an
  // empty text.
  return Number.isNaN(time) ? '' : timeFormat.format(time);
}

/** The room between the menu and the edges of the panel. */
const MARGIN = 12;

/** The menu with the earlier conversations of this project. */
export const HistoryMenu = ({ panelWidth }: { panelWidth: number }) => (
  <MenuButton
    testId="new-agent-history-button"
    label="Conversation history"
    face={<History size={16} aria-hidden />}
    align="right"
    width={panelWidth - 2 * MARGIN}
    className={styles.button}
  >
    {(close) => <HistoryList close={close} />}
  </MenuButton>
);

function HistoryList({ close }: { close(): void }) {
  // Undefined means still loading, and an empty array means loaded with nothing found. The two
  // show different notes.
  const [entries, setEntries] = useState<readonly AgentRunSummary[]>();
  const [opening, setOpening] = useState<AgentRunSummary>();
  useEffect(() => {
    assistant.loadConversationHistory().then(setEntries);
  }, []);

  /** Shows which conversation is loading, since a long one takes a moment. */
  async function open(entry: AgentRunSummary) {
    // Set before the wait, so the entry's time gives way to the loading text at once.
    setOpening(entry);
    await assistant.openSavedConversation(entry);
    close();
  }

  async function remove(entry: AgentRunSummary) {
    try {
      await assistant.deleteConversation(entry);
      // Works on the newest list, not the one from when the click happened, so two deletions that
      // overlap both take effect. Entries are compared by identity, which holds because the list
      // keeps the loaded objects.
      setEntries((known) => known?.filter((other) => other !== entry));
    } catch (failure) {
      const error = messageOf(failure) || 'Failed to delete conversation';
      // The entry stays in the list, since the filter above is not reached, and the conversation
      // shows the error.
      assistant.store.setState({ error });
    }
  }

  return (
    <div
      className={styles.list}
      data-testid="new-agent-history-menu"
      aria-busy={!entries || opening !== undefined}
    >
      {!entries && <p className={styles.note}>Loading history...</p>}
      {entries?.length === 0 && (
        <p className={styles.note}>No saved conversations for this project.</p>
      )}
      {entries?.map((entry) => (
        <div key={conversationOf(entry)} className={styles.entry} data-row>
          <MenuItem testId="new-agent-history-entry" onClick={() => open(entry)}>
            <span className={styles.title}>{getSavedConversationTitle(entry)}</span>
            <span className={styles.time}>
              {entry === opening ? 'Loading history...' : formatHistoryTime(entry)}
            </span>
          </MenuItem>
          <IconButton
            label="Delete conversation"
            aria-description={getSavedConversationTitle(entry)}
            className={styles.delete}
            data-beside-entry
            data-acts-at-once
            testId="new-agent-history-delete"
            onClick={ignoreDoubleClick(() => remove(entry))}
          >
            <Trash2 size={14} aria-hidden />
          </IconButton>
        </div>
      ))}
    </div>
  );
}
