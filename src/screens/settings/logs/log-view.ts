import { IMAGE_MODELS, VIDEO_MODELS } from '../../../../shared/providers.ts';
import type { ApiLogEntry } from '../../../backend/call-log/index.ts';
import { createAccountStore } from '../../../backend/kept-for-account.ts';

const HOUR_MS = 3_600_000;

/** The choices for the time filter, with the number of hours that each one covers. */
export const TIME_FILTERS = {
  all: { label: 'All time', hours: Number.POSITIVE_INFINITY },
  '1h': { label: 'Last 1 hour', hours: 1 },
  '12h': { label: 'Last 12 hours', hours: 12 },
  '1d': { label: 'Last 1 day', hours: 24 },
  '3d': { label: 'Last 3 days', hours: 72 },
  '1w': { label: 'Last 1 week', hours: 168 },
  '1m': { label: 'Last 1 month', hours: 720 },
};
export const OUTCOMES = ['all', 'Passed', 'Pending', 'Failed'] as const;

export interface LogFilters {
  time: keyof typeof TIME_FILTERS;
  outcome: (typeof OUTCOMES)[number];
  operation: string;
}

interface LogView {
  filters: LogFilters;
  areFiltersOpen: boolean;
  selected: readonly string[];
  /** The id of the entry whose details are open. */
  detail?: string;
}

/** The filters and the selection. They are kept while the settings are closed. */
export const useLogView = createAccountStore<LogView>(() => ({
  filters: { time: 'all', outcome: 'all', operation: 'all' },
  areFiltersOpen: false,
  selected: [],
}));

export function filterLog(
  entries: readonly ApiLogEntry[],
  { time, outcome, operation }: LogFilters,
  now = Date.now(),
) {
  const earliest = now - TIME_FILTERS[time].hours * HOUR_MS;
  return entries.filter(
    (entry) =>
      (outcome === 'all' || entry.outcome === outcome) &&
      (operation === 'all' || entry.operation === operation) &&
      (time === 'all' || Date.parse(entry.timestamp) >= earliest),
  );
}

/** The name by which people choose the model. */
export const modelNameOf = (id = 'Unknown') =>
  [...IMAGE_MODELS, ...VIDEO_MODELS].find((model) => model.id === id)?.name ?? id;

export const listOperations = (entries: readonly ApiLogEntry[]) =>
  [...new Set(entries.map(({ operation }) => operation))].sort((a, b) => a.localeCompare(b));

export function formatLogDuration(ms: number) {
  if (!Number.isFinite(ms) || ms < 0) return '0s';
  const seconds = Math.round(ms / 1000);
  const minutes = Math.floor(seconds / 60);
  return minutes > 0 ? `${minutes}m ${seconds % 60}s` : `${seconds}s`;
}

export function summarizeLog(entries: readonly ApiLogEntry[]) {
  const total = entries.reduce((sum, { durationMs }) => sum + durationMs, 0);
  return {
    calls: entries.length,
    failed: entries.filter(({ ok }) => !ok).length,
    latency: formatLogDuration(entries.length > 0 ? Math.round(total / entries.length) : 0),
  };
}

/**
 * Selects all shown entries, or deselects them when all are selected. Hidden entries stay as they are.
 */
export function toggleShown(selected: readonly string[], shown: readonly string[]) {
  const isWhole = shown.every((id) => selected.includes(id));
  const others = selected.filter((id) => !shown.includes(id));
  return isWhole ? others : [...others, ...shown];
}
