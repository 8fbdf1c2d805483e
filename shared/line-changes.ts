/** What became of a long text, told by the lines that are new. */
export interface LineChanges {
  /** Of the text that they change: whoever has another one refuses them. */
  firstLine: string;
  lineCount: number;
  /** Each with its place in the text. */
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

/** Nothing when the changes belong to another text. */
export function changeLines(before: string, { firstLine, lineCount, lines }: LineChanges) {
  const text = before.split('\n');
  if (text[0] !== firstLine) return undefined;
  text.length = lineCount;
  for (const [at, line] of lines) text[at] = line;
  return text.join('\n');
}
