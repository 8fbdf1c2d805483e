/*
 * Puts together the log screen: the counts, the tools, the filters, the table and the details of
 * one call. Entries arrive through a subscription, while the filters, the selection and the open
 * entry live in the shared view store. Filters narrow only the table; the counts, the selected
 * calls and the details are taken from the whole log. The subscription also tidies the view store,
 * so that it doesn't refer to entries that have left the log.
 */
import { Check, Copy, ListFilter, Trash2 } from 'lucide-react';
import { type ComponentProps, useEffect, useMemo, useState } from 'react';
import {
  type ApiLogEntry,
  clearApiLog,
  removeApiLogEntries,
  subscribeApiLog,
} from '../../../backend/call-log/index.ts';
import { buildRunDataExport } from '../../../queue/run-data-export.ts';
import { Button } from '../../../ui/button.tsx';
import { copyTextToClipboard } from '../../../ui/copy-text-to-clipboard.ts';
import { Select } from '../../../ui/select.tsx';
import settings from '../settings.module.css';
import { LogDetails } from './LogDetails.tsx';
import { LogTable } from './LogTable.tsx';
import {
  filterLog,
  type LogFilters,
  listOperations,
  OUTCOMES,
  summarizeLog,
  TIME_FILTERS,
  useLogView,
} from './log-view.ts';
import styles from './logs.module.css';

/**
 * How long the copy button shows its confirmation, in milliseconds.
 */
const COPIED_MS = 1600;

/** The log of the calls to AI services from this window. */
export function LogsTab() {
  const entries = useLog();
  const { filters, areFiltersOpen, selected, detail } = useLogView();
  // The filter runs again only when the entries or the filters change, so a time limit such as the
  // last hour is measured from that moment.
  const shown = useMemo(() => filterLog(entries, filters), [entries, filters]);
  // The summary is made from all entries, so choosing a filter doesn't change the counts.
  const { calls, failed, latency } = useMemo(() => summarizeLog(entries), [entries]);
  // Selected entries that a filter hides are included, so copying and removing act on them too.
  // The result keeps the order of the log, not the order of ticking.
  const chosen = entries.filter(({ id }) => selected.includes(id));
  // The search covers all entries, so the details stay open when a filter hides their row. An id
  // that is no longer in the log gives undefined, and the panel is left out.
  const detailed = entries.find(({ id }) => id === detail);
  const select = (ids: readonly string[]) => useLogView.setState({ selected: ids });

  return (
    <div className={styles.panel}>
      <dl className={styles.counts}>
        <Count name="AI Calls" value={calls} />
        <Count name="Failed" value={failed} />
        <Count name="Avg Latency" value={latency} />
      </dl>
      <p className={settings.dim}>Showing only AI generation-related calls made through the app.</p>
      <div className={styles.tools}>
        <Button
          testId="log-filters"
          icon={<ListFilter size={14} aria-hidden />}
          aria-expanded={areFiltersOpen}
          onClick={() => useLogView.setState({ areFiltersOpen: !areFiltersOpen })}
        >
          Filters
        </Button>
        {chosen.length > 0 && (
          <>
            <CopyRunData logs={chosen} />
            <Button
              testId="remove-logs"
              onClick={({ currentTarget }) => {
                // This button disappears, so the first one beside it gets the focus.
                currentTarget.parentElement?.querySelector('button')?.focus();
                // The ids come from the list of this render, so changes to the selection made
                // meanwhile don't affect what is removed.
                removeApiLogEntries(chosen.map(({ id }) => id));
                // An empty selection also takes away the buttons for copying and removing.
                select([]);
              }}
            >
              Remove Logs
            </Button>
          </>
        )}
        <Button
          testId="clear-logs"
          icon={<Trash2 size={14} aria-hidden />}
          onClick={() => {
            clearApiLog();
            // Without this, ids of cleared entries could stay selected until the next update from
            // the log.
            select([]);
          }}
        >
          Clear Logs
        </Button>
      </div>
      {areFiltersOpen && <Filters entries={entries} filters={filters} />}
      <LogTable
        entries={shown}
        selected={selected}
        detail={detailed?.id}
        nothing={
          entries.length === 0
            ? 'No AI generation calls logged yet on this device.'
            : 'No logs match the current filters.'
        }
        onSelect={select}
      />
      {detailed && <LogDetails key={detailed.id} entry={detailed} />}
    </div>
  );
}

/** The entries of the log. When old entries are dropped, they are also deselected. */
function useLog() {
  const [entries, setEntries] = useState<readonly ApiLogEntry[]>([]);
  // The effect returns what subscribeApiLog returns, which React calls as the cleanup on
  // unmounting. The empty dependency list keeps one subscription for the life of the tab.
  useEffect(
    () =>
      subscribeApiLog((latest) => {
        const ids = new Set(latest.map(({ id }) => id));
        // If "a" and "b" are selected, "a" is open and the log now holds "b" and "c", then "b"
        // stays selected and its details open instead. The first entry is also opened when none
        // was, and an empty log leaves the detail undefined.
        useLogView.setState(({ selected, detail }) => ({
          selected: selected.filter((id) => ids.has(id)),
          detail: detail && ids.has(detail) ? detail : latest[0]?.id,
        }));
        setEntries(latest);
      }),
    [],
  );
  return entries;
}

const Count = ({ name, value }: { name: string; value: string | number }) => (
  <div>
    <dt className={settings.dim}>{name}</dt>
    <dd>{value}</dd>
  </div>
);

/**
 * After a successful copy the button shows the number of copied calls for a moment. A failed copy
 * is caught by the empty handler and leaves the label as it was.
 */
function CopyRunData({ logs }: { logs: readonly ApiLogEntry[] }) {
  // Holds the number of calls copied, and 0 stands for the normal label.
  const [copied, setCopied] = useState(0);
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(0), COPIED_MS);
    // Cancels the timer when the count changes or the button goes away, so an old timer can't cut
    // a newer confirmation short.
    return () => clearTimeout(timer);
  }, [copied]);
  const Icon = copied ? Check : Copy;
  return (
    <Button
      testId="copy-run-data-button"
      icon={<Icon size={14} aria-hidden />}
      onClick={() =>
        copyTextToClipboard(buildRunDataExport({ logs })).then(
          () => setCopied(logs.length),
          () => {},
        )
      }
    >
      {copied ? `Copied ${copied}` : 'Copy Run Data'}
    </Button>
  );
}

interface FiltersProps {
  entries: readonly ApiLogEntry[];
  filters: LogFilters;
}

function Filters({ entries, filters }: FiltersProps) {
  // A choice passes only the field that it changes. The others are spread in first, since the
  // whole filters object is replaced and they would be lost otherwise.
  const set = (changed: Partial<LogFilters>) =>
    useLogView.setState({ filters: { ...filters, ...changed } });
  // The operations come from the whole log, so choosing one of them doesn't shorten the list.
  const operations = listOperations(entries);
  return (
    <div className={styles.filters}>
      <Captioned
        label="Time"
        testId="log-time"
        value={filters.time}
        options={Object.entries(TIME_FILTERS).map(([id, { label }]) => [id, label])}
        onChange={(time) => set({ time: time as LogFilters['time'] })}
      />
      <Captioned
        label="Outcome"
        testId="log-outcome"
        value={filters.outcome}
        options={OUTCOMES.map((outcome) => [outcome, outcome === 'all' ? 'All' : outcome])}
        onChange={(outcome) => set({ outcome: outcome as LogFilters['outcome'] })}
      />
      <Captioned
        label="Operation"
        testId="log-operation"
        value={filters.operation}
        options={[['all', 'All'], ...operations.map((name) => [name, name] as const)]}
        onChange={(operation) => set({ operation })}
      />
    </div>
  );
}

/**
 * Select receives the same label through the spread props, so the visible caption is hidden from
 * assistive technology.
 */
const Captioned = (choice: ComponentProps<typeof Select>) => (
  <div>
    <span className={settings.dim} aria-hidden>
      {choice.label}
    </span>
    <Select {...choice} />
  </div>
);
