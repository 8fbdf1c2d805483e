import { isWithoutSpaces, type Language, wordsOf } from './spoken-words.ts';

const SHORTEST_WORD = 3;

interface TitledNode {
  id: string;
  title?: string;
}

/**
 * The ids of the nodes that these sentences name. Whoever writes quotation marks gives the whole title.
 * Others say "the fox" for "Red fox".
 */
export function findNamedNodes(
  sentences: readonly string[],
  nodes: readonly TitledNode[],
  says: Language,
) {
  const text = wordsOf(sentences.join('\n')).join(' ');
  const quoted = sentences
    .flatMap((sentence) => sentence.match(/"[^"]+"/g) ?? [])
    .map((title) => wordsOf(title).join(' '));
  const titled = nodes.map(({ id, title = '' }) => ({ id, words: wordsOf(title) }));
  const exact = titled.filter(({ words }) => quoted.includes(words.join(' ')));
  const isNamed = (word: string) =>
    (word.length >= SHORTEST_WORD || isWithoutSpaces(word)) &&
    text.includes(word) &&
    !says(word, 'usual');
  const named = exact.length > 0 ? exact : titled.filter(({ words }) => words.some(isNamed));
  return named.map(({ id }) => id);
}
