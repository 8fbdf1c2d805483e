import type { SQLOutputValue } from 'node:sqlite';

/** What a column holds as JSON; nothing when that is damaged. */
export function parseJson(column: SQLOutputValue | undefined): unknown {
  try {
    return JSON.parse(String(column));
  } catch {
    return undefined;
  }
}
