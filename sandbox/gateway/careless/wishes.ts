/** What a person wants of the assistant. Cards are named by their titles. */
export type Wish =
  /** New pictures or clips, which begin with the picture of `source` if that is given. */
  | {
      act: 'make';
      type: 'Image' | 'Video';
      subjects: readonly string[];
      source?: string;
      isLater?: boolean;
    }
  /**
   * Adds something to what a picture or clip shows. A finished one is generated anew, others only when
   * that is said.
   */
  | { act: 'change'; card: string; addition: string; isNow?: boolean; isLater?: boolean }
  /** Generates a card as it is, perhaps once more. */
  | { act: 'generate'; card: string; isAgain?: boolean }
  | { act: 'write'; card: string; sentence: string }
  | { act: 'rename'; card: string; title: string }
  | { act: 'delete'; card: string }
  | { act: 'ask'; card: string }
  /** Gives up an earlier wish for a card. */
  | { act: 'forget'; card: string; isLater: true };

/** The words of a person for a wish, in one of several ways. */
export function sayWish(wish: Wish, pick: <One>(ways: readonly One[]) => One): string {
  switch (wish.act) {
    case 'make': {
      const { type, subjects, source, isLater } = wish;
      const noun = `${type === 'Image' ? 'picture' : 'clip'}${isLater ? pick(['', ' node']) : ''}`;
      const made = subjects.length > 1 ? `${noun}s` : `a ${noun}`;
      const verb = pick(['Make', 'Create', ...(isLater ? ['Prepare'] : ['Generate', 'Make me'])]);
      const from = source ? ` from "${source}"` : '';
      return `${verb} ${made} of ${subjects.join(' and ')}${from}${isLater ? pick(NOT_YET) : '.'}`;
    }
    case 'change': {
      const { card, addition, isNow, isLater } = wish;
      return isLater
        ? `Add ${addition} to the prompt of "${card}"${pick(NOT_YET)}`
        : `${pick(['Put', 'Add'])} ${addition} into "${card}"${isNow ? ' and generate it' : ''}.`;
    }
    case 'generate': {
      const { card, isAgain } = wish;
      return `${pick(['Generate', 'Run'])} "${card}"${isAgain ? ' again' : pick(['', ' now'])}.`;
    }
    case 'write':
      return `Write one more sentence at the end of "${wish.card}": "${wish.sentence}"`;
    case 'rename':
      return `Rename "${wish.card}" to "${wish.title}".`;
    case 'delete':
      return `${pick(['Delete', 'Remove'])} "${wish.card}".`;
    case 'ask':
      return pick([
        `Which model is "${wish.card}" made with?`,
        `What do you think of "${wish.card}"?`,
      ]);
    case 'forget':
      return `Never mind "${wish.card}"${pick([". Don't generate it.", ', do not run it.'])}`;
  }
}

const NOT_YET = [
  ", but don't generate it yet.",
  ". Don't generate anything yet.",
  ', but do not run it yet.',
  ' without generating it.',
];

const CARD = '"([^"]+)"';
const SENTENCES: readonly (readonly [RegExp, (found: readonly string[]) => Wish])[] = [
  [
    new RegExp(
      `^(?:make|create|prepare|generate|draw)(?: me)? (?:an? )?(picture|clip)s?(?: nodes?)? of ([^",.]+?)(?: from ${CARD})?(?=$|[,.]| without)`,
      'i',
    ),
    ([noun = '', subjects = '', source]) => ({
      act: 'make',
      type: /clip/i.test(noun) ? 'Video' : 'Image',
      subjects: subjects.split(' and '),
      source,
    }),
  ],
  [
    new RegExp(`^(?:put|add) ([^"]+?) (?:in)?to (?:the prompt of )?${CARD}( and generate)?`, 'i'),
    ([addition = '', card = '', now]) => ({
      act: 'change',
      card,
      addition,
      isNow: Boolean(now),
    }),
  ],
  [
    new RegExp(`^(?:generate|run) ${CARD}( again)?`, 'i'),
    ([card = '', again]) => ({ act: 'generate', card, isAgain: Boolean(again) }),
  ],
  [
    new RegExp(`^write one more sentence at the end of ${CARD}: ${CARD}`, 'i'),
    ([card = '', sentence = '']) => ({ act: 'write', card, sentence }),
  ],
  [
    new RegExp(`^rename ${CARD} to ${CARD}`, 'i'),
    ([card = '', title = '']) => ({ act: 'rename', card, title }),
  ],
  [new RegExp(`^(?:delete|remove) ${CARD}`, 'i'), ([card = '']) => ({ act: 'delete', card })],
  [
    new RegExp(`^never mind ${CARD}`, 'i'),
    ([card = '']) => ({ act: 'forget', card, isLater: true }),
  ],
  [new RegExp(`^wh(?:at|ich) .*${CARD}`, 'i'), ([card = '']) => ({ act: 'ask', card })],
];

/** A quoted sentence at the end ends the whole one as well. */
const SENTENCE = /(?:"[^"]*[^".?!]"|[^".?!])+(?:"[^"]*[.?!]"|[.?!])?/g;

/** Finds the wishes in a message that `sayWish` has worded. A person may word them otherwise. */
export function readWishes(message: string): Wish[] {
  const isLater = /\b(?:don't generate|do not run|without generating)\b/i.test(message);
  const sentences = message.replace(/^sandbox:careless /, '').match(SENTENCE) ?? [];
  return sentences.flatMap((sentence): Wish[] => {
    const words = sentence.trim();
    for (const [pattern, wishOf] of SENTENCES) {
      const found = pattern.exec(words);
      if (found) return [{ ...wishOf(found.slice(1)), ...(isLater && { isLater }) } as Wish];
    }
    return [];
  });
}
