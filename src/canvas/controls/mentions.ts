/** Something that a "/" in a prompt can name. */
export interface MentionCandidate {
  id: string;
  name: string;
  category: string;
  url?: string;
  /** What stands in the prompt once it is chosen. */
  words: string;
  /** What joins the prompt beside the text. */
  chip?: { prompt: string; [field: string]: unknown };
}

export interface Mention {
  /** Where the slash stands. */
  start: number;
  query: string;
}

const MOST_SHOWN = 10;

/** The "/word" right before the cursor. */
export function findMention(text: string, cursor: number): Mention | undefined {
  const query = /\/([^\s/]*)$/.exec(text.slice(0, cursor))?.[1];
  return query === undefined ? undefined : { start: cursor - query.length - 1, query };
}

export function findCandidates(candidates: readonly MentionCandidate[], query: string) {
  const wanted = query.toLowerCase();
  return candidates
    .filter((candidate) =>
      [candidate.name, candidate.category, candidate.words].some((text) =>
        text.toLowerCase().includes(wanted),
      ),
    )
    .slice(0, MOST_SHOWN);
}

/** The text with the words in place of the mention, and the cursor behind them. */
export function replaceMention(text: string, { start, query }: Mention, words: string) {
  const rest = text.slice(start + 1 + query.length);
  const inserted = words && !/^\s/.test(rest) ? `${words} ` : words;
  return { text: text.slice(0, start) + inserted + rest, cursor: start + inserted.length };
}
