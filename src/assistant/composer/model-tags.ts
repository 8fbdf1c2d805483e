import {
  findModelTagRanges,
  type ModelTagEntry,
  scoreModelTagMatch,
} from '../../../shared/model-tags.ts';

const MOST_WITHOUT_QUERY = 8;

/**
 * Deletes a whole tag, with one of the spaces beside it, on one press of Backspace or Delete. A selection
 * is deleted with all tags that it touches. Undefined when there is no tag at the cursor.
 */
export function removeModelTagAtCaret(
  text: string,
  start: number,
  end: number,
  direction: 'backward' | 'forward',
) {
  const clamp = (offset: number) => Math.min(Math.max(offset, 0), text.length);
  const [from, to] = [clamp(start), clamp(end)];
  const isBackward = direction === 'backward';
  if (from !== to) {
    const touched = findModelTagRanges(text).filter((tag) => tag.start < to && tag.end > from);
    if (touched.length === 0) return undefined;
    const begin = Math.min(from, touched[0]!.start);
    return {
      value: text.slice(0, begin) + text.slice(Math.max(to, touched.at(-1)!.end)),
      cursorIndex: begin,
    };
  }
  const isMeant = (tag: { start: number; end: number }) => {
    if (!isBackward) return tag.start <= from && from < tag.end;
    const isBehindBlank = from === tag.end + 1 && text[tag.end] === ' ';
    return (tag.start < from && from <= tag.end) || isBehindBlank;
  };
  const tag = findModelTagRanges(text).find(isMeant);
  if (!tag) return undefined;
  const first = !isBackward && text[tag.start - 1] === ' ' ? tag.start - 1 : tag.start;
  const last = isBackward && text[tag.end] === ' ' ? tag.end + 1 : tag.end;
  return { value: text.slice(0, first) + text.slice(last), cursorIndex: first };
}

/** The matching models. The menu opens upwards, so the best one is last, next to the text. */
export function rankModelTags(
  tags: readonly ModelTagEntry[],
  query: string,
  limit = MOST_WITHOUT_QUERY,
) {
  const nameOf = ({ provider, name }: ModelTagEntry) => `${provider} ${name}`;
  const ranked = tags
    .filter(({ providerValid }) => providerValid !== false)
    .flatMap((tag) => {
      const score = scoreModelTagMatch(tag, query.trim());
      return score === undefined ? [] : [{ tag, score }];
    })
    .sort(
      (a, b) =>
        a.score - b.score ||
        Number(Boolean(b.tag.providerValid)) - Number(Boolean(a.tag.providerValid)) ||
        Number(Boolean(b.tag.recommended)) - Number(Boolean(a.tag.recommended)) ||
        nameOf(a.tag).localeCompare(nameOf(b.tag)),
    )
    .map(({ tag }) => tag);
  return (query.trim() ? ranked : ranked.slice(0, limit)).reverse();
}
