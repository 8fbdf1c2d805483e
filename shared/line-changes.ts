/** The difference between two versions of a long text, line by line. */
export interface LineChanges {
  /** The first line of the old text, by which the changes are refused for any other text. */
  firstLine: string;
  lineCount: number;
  /** The new lines, each with its line number from 0. */
  lines: [at: number, line: string][];
}

export function findLineChanges(before: string, after: string): LineChanges {
  const known = before.split('\n');
  const now = after.split('\n');
  return {
    firstLine: known[0] as string,
    lineCount: now.length,
    lines: [...now.entries()].filter(([at, line]) => line !== known[at]),
  };
}

/** The new version of the text, or undefined when the changes belong to a different text. */
export function applyLineChanges(before: string, { firstLine, lineCount, lines }: LineChanges) {
  const text = before.split('\n');
  if (text[0] !== firstLine) return undefined;
  text.length = lineCount;
  for (const [at, line] of lines) text[at] = line;
  return text.join('\n');
}
