/*
 * Shows one logged call in full: what was called, how it ended, the settings it was given and any
 * raw text that came with it. The component only reads the entry passed to it. Names, times and
 * durations go through the same helpers that the table uses, so both show a call in the same
 * words.
 */
import { ChevronDown } from 'lucide-react';
import type { ReactNode } from 'react';
import type { ApiLogEntry } from '../../../backend/call-log/index.ts';
import settings from '../settings.module.css';
import { describeTime, LogStatus } from './LogTable.tsx';
import { formatLogDuration, modelNameOf } from './log-view.ts';
import styles from './logs.module.css';

export function LogDetails({ entry }: { entry: ApiLogEntry }) {
  // The cost falls back to "Unavailable" unless it is a finite number, so 0 is still shown as
  // "$0.00". Credits have no such fallback: without a number their row is left out.
  const { operation, model, comment, estimatedCostUsd: cost, estimatedCredits: credits } = entry;
  // An entry without settings gives an empty list here, which leads to the sentence that none were
  // captured.
  const given = Object.entries(entry.settings ?? {});
  // The first text that is not empty wins: the response, then the error, then the request. When
  // all three are empty or absent, the notes are left out.
  const notes = entry.responsePayload || entry.error || entry.requestPayload;
  return (
    <section className={styles.details} aria-label="Log Details" data-testid="log-details">
      <header>
        <h3>
          <small className={settings.dim}>Log Details</small>
          {operation}
          {model && ` • ${modelNameOf(model)}`}
        </h3>
        <LogStatus entry={entry} />
      </header>
      <Block title="Call">
        <Fact name="Time">{describeTime(entry)}</Fact>
        <Fact name="Method">{entry.method}</Fact>
        <Fact name="URL">{pathOf(entry.url)}</Fact>
        <Fact name="Provider">{entry.providerName ?? 'Unknown'}</Fact>
        <Fact name="Model">{modelNameOf(model)}</Fact>
      </Block>
      <Block title="Result">
        <Fact name="Duration">{formatLogDuration(entry.durationMs)}</Fact>
        <Fact name="Status">{entry.status ?? 'ERR'}</Fact>
        <Fact name="Estimated Cost">
          {Number.isFinite(cost) ? `$${cost!.toFixed(2)}` : 'Unavailable'}
        </Fact>
        {typeof credits === 'number' && <Fact name="Estimated Credits">{credits}</Fact>}
        {comment && (
          <Fact name="Comment">
            <span className={entry.outcome === 'Failed' ? settings.trouble : undefined}>
              {comment}
            </span>
          </Fact>
        )}
      </Block>
      <section className={styles.settings} aria-label="Settings Passed">
        <h4 className={settings.dim}>Settings Passed</h4>
        {given.map(([name, value]) => (
          <span key={name} className={styles.chip}>
            {name}: {String(value)}
          </span>
        ))}
        {given.length === 0 && <p>No generation settings were captured for this call.</p>}
      </section>
      {notes && (
        <details className={styles.notes}>
          <summary data-testid="log-notes">
            Server Notes
            <ChevronDown size={14} aria-hidden />
          </summary>
          <pre>{notes}</pre>
        </details>
      )}
    </section>
  );
}

/**
 * The children end up inside a dl, so they should be Fact elements, which render the dt and dd
 * pairs.
 */
const Block = ({ title, children }: { title: string; children: ReactNode }) => (
  <section aria-label={title}>
    <h4 className={settings.dim}>{title}</h4>
    <dl className={styles.facts}>{children}</dl>
  </section>
);

const Fact = ({ name, children }: { name: string; children: ReactNode }) => (
  <div>
    <dt className={settings.dim}>{name}:</dt>
    <dd>{children}</dd>
  </div>
);

/** The path of an address. Calls through the shell have only a name. */
function pathOf(address: string) {
  // URL.parse gives null for an address that it can't read, where the URL constructor would throw
  // and break the rendering.
  const url = URL.parse(address, location.origin);
  // The prefix matches both http and https. An address with the path /v1/run and the query x=1 is
  // shown as "/v1/run?x=1", without its host. Other schemes and unreadable addresses are shown
  // unchanged.
  return url?.protocol.startsWith('http') ? url.pathname + url.search : address;
}
