import { withoutUndefined } from '../../../shared/fields.ts';
import { parseJson } from '../../../shared/parse-json.ts';
import { forgetWithAccount } from '../kept-for-account.ts';
import { typeOf } from './describe-call.ts';
import { redactApiLogValue } from './redact.ts';

/** A logged call to an AI service. */
export interface ApiLogEntry {
  id: string;
  timestamp: string;
  operation: string;
  method: string;
  url: string;
  status: number | null;
  ok: boolean;
  durationMs: number;
  outcome: 'Pending' | 'Passed' | 'Failed';
  providerId?: string;
  providerName?: string;
  model?: string;
  type?: string;
  workflowId?: string;
  nodeId?: string;
  runId?: string;
  jobId?: string;
  settings?: Record<string, string>;
  comment?: string;
  error?: string;
  estimatedCostUsd?: number;
  estimatedCredits?: number;
  requestHeaders?: Record<string, unknown>;
  responseHeaders?: Record<string, unknown>;
  requestPayload?: string;
  responsePayload?: string;
}

const KEY = 'morlavex.api.logs.v1';
const MOST = 500;
/**
 * The maximum length of the stored log. The browser's storage holds five million characters in total.
 */
const LONGEST_LOG = 1_000_000;

type Listener = (entries: readonly ApiLogEntry[]) => void;
const listeners = new Set<Listener>();

function normalize(entry: ApiLogEntry): ApiLogEntry {
  const type = entry.type ?? typeOf(entry.operation, parseJson(entry.requestPayload ?? ''));
  return redactApiLogValue(withoutUndefined({ ...entry, type })) as ApiLogEntry;
}

/** The entries, read from the storage once, because only this window writes them. */
let entries: readonly ApiLogEntry[] | undefined;
const texts = new WeakMap<ApiLogEntry, string>();

export function getApiLogEntries(): readonly ApiLogEntry[] {
  if (!entries) {
    const stored = parseJson(read());
    entries = Array.isArray(stored) ? stored.map(normalize) : [];
  }
  return entries;
}

function read() {
  try {
    return localStorage.getItem(KEY) ?? '';
  } catch {
    return '';
  }
}

function textOf(entry: ApiLogEntry) {
  const text = texts.get(entry) ?? JSON.stringify(entry);
  texts.set(entry, text);
  return text;
}

/** Stores the newest entries, as many as fit. */
function store(next: readonly ApiLogEntry[]) {
  let length = 0;
  const kept = next.slice(0, MOST).filter((entry) => {
    length += textOf(entry).length + 1;
    return length <= LONGEST_LOG;
  });
  entries = kept;
  try {
    localStorage.setItem(KEY, `[${kept.map(textOf).join()}]`);
  } catch {
    // Without storage, the log ends with the window.
  }
  for (const listener of listeners) listener(kept);
}

export const appendApiLogEntry = (entry: ApiLogEntry) =>
  store([normalize(entry), ...getApiLogEntries()]);

export const clearApiLog = () => store([]);

forgetWithAccount(() => {
  entries = undefined;
  for (const listener of listeners) listener([]);
});

export function removeApiLogEntries(ids: readonly string[]) {
  if (ids.length > 0) store(getApiLogEntries().filter(({ id }) => !ids.includes(id)));
}

/** Calls the listener with the entries, now and after each change. */
export function subscribeApiLog(listener: Listener) {
  listeners.add(listener);
  listener(getApiLogEntries());
  return () => {
    listeners.delete(listener);
  };
}
