/** A picture or a reference that a "/" in a prompt can refer to. */
export interface MentionCandidate {
  id: string;
  name: string;
  category: string;
  url?: string;
  /** The text that replaces the "/" and the typed name. */
  words: string;
  /** The chip that is added beside the prompt. */
  chip?: { prompt: string; [field: string]: unknown };
}

export interface Mention {
  /** The index of the slash in the text. */
  start: number;
  query: string;
}

const MOST_SHOWN = 10;

/** The "/name" that ends at the cursor. */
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

/** The text with the chosen words in place of the "/name", and the cursor position behind them. */
export function replaceMention(text: string, { start, query }: Mention, words: string) {
  const rest = text.slice(start + 1 + query.length);
  const inserted = words && !/^\s/.test(rest) ? `${words} ` : words;
  return { text: text.slice(0, start) + inserted + rest, cursor: start + inserted.length };
}
