const LONGEST_TEXT = 120;

/**
 * What others wrote goes into the prompt on one line: a title with line breaks could pass for lines of
 * ours. Of control characters some break lines too.
 */
export const oneLine = (text: unknown) =>
  // What a model noted may be anything, and not every object can say what it is.
  String((typeof text === 'object' && text ? JSON.stringify(text) : text) ?? '')
    .replace(/[\s\p{Cc}]+/gu, ' ')
    .trim();

export function compact(text: unknown, longest = LONGEST_TEXT) {
  const line = oneLine(text);
  return line.length > longest ? `${line.slice(0, longest - 3)}...` : line;
}

/** In quotes that the text can't close. */
export const quote = (text: string) => JSON.stringify(text);

/**
 * Ids and settings come from projects that may be anybody's. What is more than a word goes in quotes, or
 * an id could go on as a sentence of ours.
 */
export function word(value: unknown) {
  const text = oneLine(value);
  return /^[\p{L}\p{N}_.:/#@%?&=+-]*$/u.test(text) ? text : quote(text);
}

/** A name as people give them, in quotes when it holds sentences. */
export function title(text: unknown) {
  const line = oneLine(text);
  return /[.!?:;]\s/.test(line) ? quote(line) : line;
}

/** " label=value", or nothing where there is no value. */
export const labelled = (label: string, value: unknown) =>
  value === undefined || value === null || value === '' ? '' : ` ${label}=${word(compact(value))}`;

export const labelledQuote = (label: string, text: string) =>
  text ? ` ${label}=${quote(text)}` : '';

/** A heading with its lines, each of which stays a single one. */
export const section = (heading: string, lines: readonly string[]) => [
  heading,
  ...(lines.length ? lines.map((line) => `- ${oneLine(line)}`) : ['- none']),
];

export const listed = (entries: readonly unknown[], separator = ', ') =>
  entries.map(oneLine).join(separator) || 'none';
