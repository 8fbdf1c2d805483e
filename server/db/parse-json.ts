import type { SQLOutputValue } from 'node:sqlite';

/** The parsed JSON of a column; undefined when it is damaged. */
export function parseJson(column: SQLOutputValue | undefined): unknown {
  try {
    return JSON.parse(String(column));
  } catch {
    return undefined;
  }
}
