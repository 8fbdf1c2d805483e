import { isObject } from '../fields.ts';
import { parseJson } from '../parse-json.ts';

/** The fields of an answer that repeat the order, or name things that have nothing to do with its reason. */
const NOT_THE_REASON =
  /^(?:input|prompt|param|loc|url|links|documentation|domain|locale|@type|metadata_?headers|task_?(?:type|uuid)|usage|costs?)$/i;
const DEEPEST = 8;
/** The part of a text that is read, since some patterns take long for more. */
export const LONGEST_READ = 10_000;

/** The prompt, where a sentence quotes it: "The prompt 'a violent storm' is too long". */
const QUOTED_PROMPT = /(?<=\bprompt\W{1,2})(?:"[^"]*"|'.*?'(?!\p{L})|“[^”]*”)/giu;

/** The answer of another service, which some repeat as a text; undefined for other texts. */
const answerIn = (text: string) => (/^\s*[{[]/.test(text) ? parseJson(text) : undefined);

/**
 * All texts in an answer that may tell its reason, whatever their fields are called. A number comes with the
 * name of its field.
 */
function textsIn(value: unknown, depth = 0, field = ''): string[] {
  if (typeof value === 'string') {
    const inner = answerIn(value);
    if (inner !== undefined) return textsIn(inner, depth + 1);
    return [/^\d+$/.test(value) ? `${field} ${value}` : value];
  }
  if (typeof value !== 'object' || !value || depth > DEEPEST) return [];
  return Object.entries(value).flatMap(([name, inner]) =>
    !Array.isArray(value) && NOT_THE_REASON.test(name) ? [] : textsIn(inner, depth + 1, name),
  );
}

/**
 * The codes and sentences of an answer in one form: small letters, and blanks in place of signs.
 * "INSUFFICIENT_CREDITS", "insufficientCredits" and "Insufficient credits" become the same. Addresses are
 * left out, since their paths speak of many things.
 */
export const plainWordsOf = (answer: unknown) =>
  textsIn(answer)
    .map((text) =>
      text
        .slice(0, LONGEST_READ)
        .replace(QUOTED_PROMPT, ' ')
        .replace(/https?:\/\/\S+/g, ' ')
        .replace(/([a-z])([A-Z])/g, '$1 $2')
        .replace(/n['’]t\b/g, ' not')
        .replace(/[^\p{L}\p{N}.']+/gu, ' ')
        .replace(/\.(?=\s|$)/g, ''),
    )
    .join(' | ')
    .toLowerCase();

const UNITS: [RegExp, number][] = [
  [/^(?:ms|milli)/, 1],
  [/^(?:s|秒)/, 1000],
  [/^(?:m|分)/, 60_000],
  [/^(?:h|小时)/, 3_600_000],
];
const DURATION = /(\d+(?:\.\d+)?) ?(ms|[smh][a-z]*|秒|分|小时)/g;

/** A duration such as "12s", "1m30s" or "300 seconds" in milliseconds; 0 when there is none. */
function durationOf(text: string) {
  let ms = 0;
  for (const [, amount, unit = ''] of text.matchAll(DURATION)) {
    ms += Number(amount) * (UNITS.find(([name]) => name.test(unit))?.[1] ?? 0);
  }
  return ms;
}

/** The words after which services name the time to wait, also in other languages. */
const BEFORE_DELAY = /(?:again|retry|wait|reset|\bin|\bdans|\ben|在)[a-z]*(?: [a-z]+)? ?/;
const DELAY = new RegExp(`${BEFORE_DELAY.source}((?:${DURATION.source} ?)+)`);

/** The time after which a service wants to be asked again, from the fields or the sentences of its answer. */
export function delayIn(answer: unknown): number {
  const named = delaysIn(answer);
  if (named.length > 0) return Math.max(...named);
  const [, duration = ''] = DELAY.exec(plainWordsOf(answer)) ?? [];
  return durationOf(duration);
}

/** The time until a moment that is given in milliseconds since 1970. */
const timeUntil = (moment: unknown) => Math.max(0, Number(moment) - Date.now());

/**
 * Fields such as `retryDelay: "34s"` or `retryAfter: 60`, where a bare number counts seconds, and the header
 * with the end of a limit, which OpenRouter repeats in its answer.
 */
function delaysIn(value: unknown): number[] {
  if (Array.isArray(value)) return value.flatMap(delaysIn);
  if (!isObject(value)) return [];
  return Object.entries(value).flatMap(([name, inner]) => {
    if (/^x-ratelimit-reset$/i.test(name)) return timeUntil(inner) || [];
    if (!/^retry_?(?:after|delay|in)/i.test(name)) return delaysIn(inner);
    const text = String(inner);
    const ms = durationOf(text) || Number(text) * (/ms$/i.test(name) ? 1 : 1000);
    return ms > 0 ? [ms] : [];
  });
}
