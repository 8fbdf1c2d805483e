const LONGEST_TEXT = 120;

/**
 * Puts a text from outside on one line. A title with line breaks could otherwise look like
 * instructions of ours. Some control characters break lines too.
 */
export const oneLine = (text: unknown) =>
  // The model may have stored any value here, and `String` fails for some objects.
  String((typeof text === 'object' && text ? JSON.stringify(text) : text) ?? '')
    .replace(/[\s\p{Cc}]+/gu, ' ')
    .trim();

export function compact(text: unknown, longest = LONGEST_TEXT) {
  const line = oneLine(text);
  return line.length > longest ? `${line.slice(0, longest - 3)}...` : line;
}

/** Quotes a text so that it can't end the quotation itself. */
export const quote = (text: string) => JSON.stringify(text);

/**
 * Quotes an id or a setting if it is more than one word. Projects may come from anybody, and such a
 * value could otherwise continue as a sentence of ours.
 */
export function word(value: unknown) {
  const text = oneLine(value);
  return /^[\p{L}\p{N}_.:/#@%?&=+-]*$/u.test(text) ? text : quote(text);
}

/** Quotes a title if it contains sentences. */
export function title(text: unknown) {
  const line = oneLine(text);
  return /[.!?:;]\s/.test(line) ? quote(line) : line;
}

/** Returns " label=value", or an empty text without a value. */
export const labelled = (label: string, value: unknown) =>
  value === undefined || value === null || value === '' ? '' : ` ${label}=${word(compact(value))}`;

export const labelledQuote = (label: string, text: string) =>
  text ? ` ${label}=${quote(text)}` : '';

/** A heading with its entries, each on one line. */
export const section = (heading: string, lines: readonly string[]) => [
  heading,
  ...(lines.length ? lines.map((line) => `- ${oneLine(line)}`) : ['- none']),
];

export const listed = (entries: readonly unknown[], separator = ', ') =>
  entries.map(oneLine).join(separator) || 'none';
