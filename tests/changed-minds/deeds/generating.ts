/*
 * Orders results in the ways that the window offers, and waits for them, cancels them or tries
 * again. Deeds that order call `expectOrders` before they press anything, and let the window come
 * to rest afterwards. `generateSlowly` and `cancelUpload` wrap `generate` while the window holds
 * things back, and `deliver` on the window lets them through. Where results or cancelling change
 * the cards outside of the undo steps, `round.surroundings` goes up, so that undo isn't compared
 * with older moments.
 */
import { complain, isAtWork, listCards, nameOf, type Round } from '../memory.ts';
import { expectOrders, readBefore } from '../orders.ts';
import { findControl } from '../seen.ts';
import type { Deed } from './deed.ts';

/** Most people look at what they are about to order. */
async function lookFirst(round: Round, ids: readonly string[]) {
  if (round.random.chance(0.7)) await readBefore(round, ids);
}

/** Presses "Generate" in the panel. */
export const generate: Deed = {
  weight: 5,
  async act(round) {
    const { window, seen } = round;
    if (!seen.panel || !findControl(seen.panel, 'generate-button')) return undefined;
    const { id } = seen.panel;
    await lookFirst(round, [id]);
    // Has to come before the press, while the panel still shows what is about to be ordered.
    await expectOrders(round, [id]);
    await window.call('select', [id]);
    await window.press('node-generate-button');
    await window.call('rest');
    const now = await window.look();
    const card = (await listCards(round)).find((one) => one.id === id);
    // Any one of these is an answer: something was sent, the card works or has failed, an alert is
    // open, or the notice differs from the one before the press. The sent order counts by itself
    // because a quick one may already be finished here.
    const isAnswered =
      window.hasSent(id) ||
      (card && (isAtWork(card) || card.status === 'error')) ||
      now.alerts.length > 0 ||
      now.panel?.notice !== seen.panel.notice;
    if (!isAnswered) complain(round, 'Generate did nothing, unsaid', `${nameOf(round, id)}`);
    return 'presses Generate';
  },
};

/**
 * Leaves the order open on purpose, so that other deeds happen while the card is loading. A later
 * delivery brings the result.
 */
export const generateSlowly: Deed = {
  weight: 2,
  async act(round) {
    await round.window.hold();
    const told = await generate.act(round);
    // Nothing was ordered, so the hold is ended at once and doesn't reach into the next deeds.
    if (!told) await round.window.deliver();
    return told && `${told}, and goes on meanwhile`;
  },
};

export const deliver: Deed = {
  weight: 2,
  async act(round) {
    const { window } = round;
    const isWaiting = (await listCards(round)).some(({ status }) => status === 'loading');
    if (!isWaiting) return undefined;
    await window.deliver();
    // Results arrive without a step of their own, so moments noted earlier no longer tell what
    // undo should show.
    round.surroundings += 1;
    return 'gets what was ordered';
  },
};

/** Gives up what is being made or waits. The service may have been paid by then. */
export const cancel: Deed = {
  weight: 2,
  async act(round) {
    const waiting = (await listCards(round)).filter(isAtWork);
    if (waiting.length === 0) return undefined;
    return cancelCard(round, round.random.pick(waiting).id);
  },
};

/**
 * Cancelling can take two presses: the second button is looked for only after the first press has
 * settled. Answers undefined if the card offers no cancelling. The noted inputs of the order are
 * dropped at the end, or `noteResults` would take the earlier result, once it shows again, for the
 * one just cancelled.
 */
async function cancelCard(round: Round, id: string) {
  const { window } = round;
  if (!(await window.call<boolean>('hasOnCard', id, 'generation-cancel'))) return undefined;
  await window.call('pressOnResult', id, 'generation-cancel');
  await window.call('rest');
  if (await window.call<boolean>('hasOnCard', id, 'generation-stop-waiting')) {
    await window.call('pressOnResult', id, 'generation-stop-waiting');
  }
  await window.call('rest');
  round.surroundings += 1;
  // The card shows its earlier result again.
  round.sentWith.delete(id);
  return `cancels ${nameOf(round, id)}`;
}

/** Thinks better of it while the inputs are on their way to the service. Then nothing is ordered. */
export const cancelUpload: Deed = {
  weight: 2,
  async act(round) {
    const { window, seen } = round;
    // With other cards at work, it wouldn't be clear that the upload belongs to this order.
    if (!seen.panel || (await listCards(round)).some(isAtWork)) return undefined;
    const { id } = seen.panel;
    // Of several pictures, each is cancelled by itself.
    if ((findControl(seen.panel, 'variations')?.text ?? 'x1') !== 'x1') return undefined;
    await window.slowUploads();
    const told = await generate.act(round);
    // Stays undefined if nothing was ordered or the card has no button to cancel. Neither case is
    // a complaint.
    const cancelled = told && (await cancelCard(round, id));
    // Runs in every case, also without an order. Only after it can `hasSent` tell whether a
    // cancelled order went out all the same.
    await window.deliver();
    if (cancelled && window.hasSent(id)) {
      complain(round, 'cancelled, and ordered', nameOf(round, id));
    }
    return told && `${told}, and ${cancelled ?? 'can’t cancel it'} during the upload`;
  },
};

export const generateSelection: Deed = {
  weight: 4,
  async act(round) {
    const { window, cards, random } = round;
    // Each card joins by its own chance. With two cards, both join in 0.8 × 0.8 = 64% of the
    // cases, and otherwise the deed isn't possible.
    const ids = cards.filter(() => random.chance(0.8));
    if (ids.length < 2) return undefined;
    await lookFirst(round, ids);
    await expectOrders(round, ids);
    await window.call('select', ids);
    if (!(await window.call<boolean>('run', 'generateSelection'))) return undefined;
    await window.call('rest');
    return `generates ${ids.map((id) => nameOf(round, id)).join(' and ')} together`;
  },
};

/** Adds the card to the queue, which "Generate" on it or on others starts. */
export const queue: Deed = {
  weight: 3,
  async act(round) {
    const id = round.seen.panel?.id;
    // Without an open panel, `id` is undefined and matches no card. A card that has a result and
    // rests as a success isn't queued here.
    const isIdle = (await listCards(round)).some(
      (node) => node.id === id && (node.status === 'idle' || node.status === 'error'),
    );
    if (!id || !isIdle) return undefined;
    await round.window.call('pressOnCard', id, 'node-queue-button');
    await round.window.call('rest');
    return 'presses Queue';
  },
};

/** Presses "Generate" in the queue's panel. */
export const runQueue: Deed = {
  weight: 3,
  async act(round) {
    const queued = (await listCards(round)).filter(({ status }) => status === 'queued');
    if (queued.length === 0) return undefined;
    // Noted before the start, since the cards don't stay queued once it runs.
    const ids = queued.map(({ id }) => id);
    await lookFirst(round, ids);
    await expectOrders(round, ids);
    await round.window.call('runQueue');
    await round.window.call('rest');
    return 'starts the queue';
  },
};

export const tryAgain: Deed = {
  weight: 3,
  async act(round) {
    const failed = (await listCards(round)).filter(
      ({ id, status }) => status === 'error' && round.cards.includes(id),
    );
    if (failed.length === 0) return undefined;
    const { id } = round.random.pick(failed);
    await lookFirst(round, [id]);
    // While the panel is open, it has the button to generate.
    await round.window.call('select', []);
    // Asked before the orders are expected, so a card without the button leaves no expectation
    // behind.
    if (!(await round.window.call<boolean>('hasOnCard', id, 'node-try-again'))) return undefined;
    await expectOrders(round, [id]);
    await round.window.call('pressOnCard', id, 'node-try-again');
    await round.window.call('rest');
    return `presses Try again on ${nameOf(round, id)}`;
  },
};
