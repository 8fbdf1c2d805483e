/*
 * Draws the logged calls as a table in which a call can be ticked, opened, or both. Ticking
 * computes a new selection and hands it to the parent through onSelect, while opening writes the
 * id of the entry straight into the shared view store. The table holds no state of its own, so
 * both choices come back to it as props. The time and status displays are exported for the details
 * panel.
 */
import type { ApiLogEntry } from '../../../backend/call-log/index.ts';
import checks from '../../../ui/check.module.css';
import settings from '../settings.module.css';
import { formatLogDuration, modelNameOf, toggleShown, useLogView } from './log-view.ts';
import styles from './logs.module.css';

interface LogTableProps {
  entries: readonly ApiLogEntry[];
  /**
   * These ids may include entries that are not in the table, since a filter can hide a selected
   * entry.
   */
  selected: readonly string[];
  /** The id of the entry whose details are open. */
  detail?: string;
  /** The text for an empty table. */
  nothing: string;
  /**
   * Receives the complete new selection, hidden ids included, and not just the change.
   */
  onSelect(ids: readonly string[]): void;
}

export function LogTable({ entries, selected, detail, nothing, onSelect }: LogTableProps) {
  const ids = entries.map(({ id }) => id);
  // Only shown entries count. With "hidden" and "a" selected while "a" and "b" are shown, the
  // count is 1 of 2, so the box in the header is half ticked; with 2 of 2 it is ticked.
  const count = ids.filter((id) => selected.includes(id)).length;
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, also by keys
    <section className={styles.scrolled} tabIndex={0} aria-label="AI calls">
      <table className={styles.table}>
        <thead>
          <tr>
            <th>
              <input
                type="checkbox"
                className={checks.check}
                aria-label="All shown calls"
                data-testid="log-select-all"
                checked={count > 0 && count === ids.length}
                disabled={ids.length === 0}
                ref={(box) => {
                  // The half-ticked state exists only as a property of the DOM element, not as an
                  // HTML attribute, so it is set through the ref. The inline function is new in
                  // each render, so React runs it again and the state stays current.
                  if (box) box.indeterminate = count > 0 && count < ids.length;
                }}
                onChange={() => onSelect(toggleShown(selected, ids))}
              />
            </th>
            {['Time', 'Operation', 'Type', 'Model', 'Status', 'Duration'].map((name) => (
              <th key={name}>{name}</th>
            ))}
          </tr>
        </thead>
        <tbody>
          {entries.map((entry) => (
            <LogRow
              key={entry.id}
              entry={entry}
              isSelected={selected.includes(entry.id)}
              isDetailed={entry.id === detail}
              onToggle={() => onSelect(toggleShown(selected, [entry.id]))}
            />
          ))}
        </tbody>
      </table>
      {entries.length === 0 && <p className={`${settings.dim} ${styles.nothing}`}>{nothing}</p>}
    </section>
  );
}

interface LogRowProps {
  entry: ApiLogEntry;
  isSelected: boolean;
  isDetailed: boolean;
  onToggle(): void;
}

/**
 * A click anywhere in the row opens the details. The time button has no handler of its own: its
 * click, also one made by keyboard, bubbles up to the row. The checkbox stops its click from
 * bubbling, so ticking a call doesn't open it.
 */
function LogRow({ entry, isSelected, isDetailed, onToggle }: LogRowProps) {
  const { id, operation, type = 'Unknown', model } = entry;
  const time = describeTime(entry);
  return (
    <tr
      data-current={isDetailed}
      data-testid="log-row"
      onClick={() => useLogView.setState({ detail: id })}
    >
      <td>
        <input
          type="checkbox"
          className={checks.check}
          aria-label={`${operation}, ${time}`}
          data-testid="log-select"
          checked={isSelected}
          onClick={(event) => event.stopPropagation()}
          onChange={onToggle}
        />
      </td>
      <td>
        <button type="button" data-testid="log-open" aria-pressed={isDetailed}>
          {time}
        </button>
      </td>
      <td title={operation}>{operation}</td>
      <td>{type}</td>
      <td title={model}>{modelNameOf(model)}</td>
      <td>
        <LogStatus entry={entry} />
      </td>
      <td>{formatLogDuration(entry.durationMs)}</td>
    </tr>
  );
}

/**
 * A timestamp that can't be parsed doesn't throw here; it is shown as "Invalid Date".
 */
export const describeTime = ({ timestamp }: ApiLogEntry) => new Date(timestamp).toLocaleString();

/**
 * A call without a status code reads, for example, "Failed (ERR)".
 */
export const LogStatus = ({ entry: { outcome, status } }: { entry: ApiLogEntry }) => (
  <span className={styles.status} data-outcome={outcome}>
    {outcome} ({status ?? 'ERR'})
  </span>
);
