import type { z } from 'zod';
import { type Fields, fieldsOf } from '../../../shared/fields.ts';

/** A list that was written as text can hold further values written as text. */
const MOST_ROUNDS = 3;

/**
 * Checks the input of a tool call. Values that a model has written as text, such as "5" or "true", are
 * read as what the schema expects, and fields without a value count as left out. An input that the
 * schema accepts stays as it is.
 */
export function checkInput<Schema extends z.ZodType>(schema: Schema, input: unknown) {
  const checked = schema.safeParse(input);
  const mended = structuredClone(input);
  let latest = checked;
  for (let round = 0; round < MOST_ROUNDS && !latest.success; round += 1) {
    for (const issue of latest.error.issues) mend(mended, issue);
    latest = schema.safeParse(mended);
  }
  return latest.success ? latest : checked;
}

function mend(input: unknown, issue: z.core.$ZodIssue) {
  const place = issue.path.slice(0, -1).reduce(step, input) as Fields | undefined;
  const field = issue.path.at(-1) as string | undefined;
  if (issue.code === 'unrecognized_keys') {
    const owner = fieldsOf(field === undefined ? input : place?.[field]);
    for (const key of issue.keys.filter((name) => isMissing(owner[name]))) delete owner[key];
  } else if (place && field !== undefined) {
    const value = place[field];
    if (isMissing(value) && !Array.isArray(place)) delete place[field];
    else if (typeof value === 'string' && expectsNoText(issue)) place[field] = readText(value);
  }
}

const step = (value: unknown, key: PropertyKey) => (value as Fields | undefined)?.[key as string];

const isMissing = (value: unknown) => value === null || value === '';

const expectsNoText = (issue: z.core.$ZodIssue) =>
  issue.code === 'invalid_type' ||
  (issue.code === 'invalid_value' && issue.values.every((value) => typeof value !== 'string'));

function readText(text: string): unknown {
  try {
    return JSON.parse(/^\s*(?:true|false)\s*$/i.test(text) ? text.toLowerCase() : text);
  } catch {
    return text;
  }
}
