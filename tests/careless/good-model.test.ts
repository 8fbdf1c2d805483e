/*
 * Plays the ordinary requests in both modes and gathers the complaints of all conversations, so
 * that one failure doesn't hide the next.
 */
import { expect, test } from 'vitest';
import { playWithoutWaiting } from '../kit/without-waiting.ts';
import { ORDINARY_REQUESTS } from './ordinary-requests.ts';
import { type Mode, playConversation } from './play-request.ts';

playWithoutWaiting();

test.each<Mode>(['request', 'auto'])(
  'a model that understands an ordinary request fulfils it at once (questions: %s)',
  async (mode) => {
    const met: string[] = [];
    for (const [place, conversation] of ORDINARY_REQUESTS.entries()) {
      // Even places are quick in “auto”, odd ones in “request”, so the two runs together play each
      // conversation both ways.
      const isQuick = (place % 2 === 0) === (mode === 'auto');
      const wonders = await playConversation(conversation, { mode, isQuick });
      const said = conversation.messages.map(({ says }) => `“${says}”`).join(' ');
      if (wonders.length > 0) met.push([said, ...wonders].join('\n    '));
    }
    const { length } = ORDINARY_REQUESTS;
    expect(met, `${met.length} of ${length} conversations`).toEqual([]);
  },
  120_000,
);
