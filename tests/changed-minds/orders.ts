import { isSame, readPanels } from './look.ts';
import {
  type Asked,
  complain,
  isAtWork,
  listCards,
  nameOf,
  type Round,
  rememberUsual,
  wishesFor,
} from './memory.ts';
import type { SeenPanel } from './seen.ts';
import { INPUT_FIELDS, readShownOrder } from './shown-order.ts';
import { shorten } from './story.ts';
import type { SentOrder } from './window.ts';

/** Cards that are to be generated, and those that must be made before them. */
async function listMeant(round: Round, ids: readonly string[]) {
  const cards = await listCards(round);
  const meant = new Set(ids);
  const found = [];
  // A Set also visits what is added during the loop.
  for (const id of meant) {
    const card = cards.find((one) => one.id === id);
    if (!card || card.status === 'loading') continue;
    const inputs = cards.filter((one) => card.parentIds.includes(one.id));
    for (const input of inputs) if (!input.resultUrl) meant.add(input.id);
    found.push({ id, inputs, isWaiting: card.status === 'queued' && !card.isHeld });
  }
  return found.map(({ id, inputs, isWaiting }) => ({
    id,
    isWaiting,
    isEarly: inputs.some((input) => meant.has(input.id)),
  }));
}

/** Opens the panels of everything that is to be generated, as somebody careful does. */
export async function readBefore(round: Round, ids: readonly string[]) {
  const meant = await listMeant(round, ids);
  await readPanels(
    round,
    meant.map(({ id }) => id),
  );
}

/** Notes what the person expects for the cards that are to be generated. */
export async function expectOrders(
  round: Round,
  ids: readonly string[],
  { by = 'person' }: { by?: 'person' | 'assistant' } = {},
) {
  if (by === 'person') await rememberOrdered(round, ids);
  for (const { id, isEarly, isWaiting } of await listMeant(round, ids)) {
    // What waits already is made as it was ordered.
    if (isWaiting && round.asked.has(id)) continue;
    const { panel, at } = round.panels.get(id) ?? {};
    round.asked.set(id, { panel, isFresh: at === round.done, isEarly });
  }
}

/** Whoever generates with a model that they have chosen goes on with it. */
async function rememberOrdered(round: Round, ids: readonly string[]) {
  for (const { id, type } of await listCards(round)) {
    if (!ids.includes(id) || round.foreign.has(id)) continue;
    const { model } = wishesFor(round, id);
    // Of several cards, any can be the last. Without a choice, the model is that of the earlier cards.
    if (model && ids.length === 1) rememberUsual(round, model);
    else round.usual.delete(type);
  }
}

/** How many media go along with an order. */
const countMedia = (request: Record<string, unknown>) =>
  INPUT_FIELDS.filter((name) => name !== 'videoMode')
    .flatMap((name) => request[name] ?? [])
    .filter(Boolean).length;

/** Compares what has gone out with what the window has shown. */
export async function checkOrders(round: Round) {
  const sent = Map.groupBy(round.window.takeSent(), ({ request }) => String(request.nodeId));
  if (sent.size > 0) round.surroundings += 1;
  for (const [id, orders] of sent) {
    const asked = round.asked.get(id);
    if (!asked) {
      complain(round, 'nobody asked', `${nameOf(round, id)} is ordered`);
      continue;
    }
    round.asked.delete(id);
    round.sentWith.set(id, countMedia(orders[0]!.request));
    if (asked.panel) await compareOrders(round, id, asked, asked.panel, orders);
  }
  for (const card of await listCards(round)) {
    if (!isAtWork(card) || card.isHeld) round.asked.delete(card.id);
  }
}

async function compareOrders(
  round: Round,
  id: string,
  { isFresh, isEarly }: Asked,
  panel: SeenPanel,
  orders: readonly SentOrder[],
) {
  const { window, knowledge, story } = round;
  const shown = readShownOrder(panel, knowledge);
  const wanted = Number(shown.variations ?? 1);
  const ordered = orders.reduce((sum, { request }) => sum + Number(request.variations ?? 1), 0);
  if (ordered !== wanted) complain(round, 'another number', `${ordered} in place of ${wanted}`);
  for (const order of orders) {
    const { request, told, refusal } = order;
    story.push(
      `   ${told ? 'ordered' : 'refused before it cost anything'}: ${nameOf(round, id)}${refusal ? `: ${shorten(refusal)}` : ''}`,
    );
    if (order.isRefusedByService) {
      complain(round, 'refused by the service', shorten(`${refusal}`));
      continue;
    }
    if (!isFresh) {
      compareWithMemory(round, id, shown, request);
      continue;
    }
    const same = [
      'nodeId',
      'workflowId',
      'runId',
      'jobId',
      ...(request.variations ? ['variations'] : []),
    ];
    const asShown = {
      ...shown,
      ...(isEarly && (await readInputs(round, id, request))),
      ...Object.fromEntries(same.map((name) => [name, request[name]])),
    };
    const expected = await window.capture(asShown);
    if (told === expected.told && (told || refusal === expected.refusal)) continue;
    if (!told && refusal?.includes('FFmpeg is not installed')) continue;
    complain(
      round,
      'another order',
      `\n      the service got  ${shorten(told || `${refusal}`)}\n      the window showed ${shorten(expected.told || `${expected.refusal}`)}\n      request ${shorten(JSON.stringify(request))}\n      shown   ${shorten(JSON.stringify(asShown))}`,
    );
  }
}

/**
 * The inputs of an order that waited for them. Its card shows them by now, unless it is at work: then nobody
 * has seen them.
 */
async function readInputs(round: Round, id: string, request: Record<string, unknown>) {
  const { window, knowledge } = round;
  const cards = await listCards(round);
  const pick = (fields: Record<string, unknown>) =>
    Object.fromEntries(INPUT_FIELDS.map((name) => [name, fields[name]]));
  const parentIds = cards.find((card) => card.id === id)?.parentIds ?? [];
  if (cards.some((card) => [id, ...parentIds].includes(card.id) && isAtWork(card))) {
    return pick(request);
  }
  for (const card of cards)
    if (card.type === 'Video') knowledge.clips.set(card.id, card.resultUrl!);
  const selected = await window.call<string[]>('selected');
  await window.call('select', [id]);
  const { panel } = await window.look();
  await window.call('select', selected);
  return pick(panel ? readShownOrder(panel, knowledge) : request);
}

/** The settings of an order, by the controls that choose them. */
const CHOSEN_BY: Record<string, string> = {
  'node-aspect-ratio': 'aspectRatio',
  'node-resolution': 'resolution',
  'node-duration': 'duration',
  'node-audio-toggle': 'generateAudio',
  'node-web-search-toggle': 'webSearch',
  'node-transparent-background-toggle': 'transparentBackground',
};
const SAID_AS: Record<string, string> = { on: 'true', off: 'false' };

/** Whoever doesn't look before knows what they have chosen, and the panel as they saw it last. */
function compareWithMemory(
  round: Round,
  id: string,
  shown: Record<string, unknown>,
  request: Record<string, unknown>,
) {
  const { model, settings } = wishesFor(round, id);
  const field = 'videoModel' in request ? 'videoModel' : 'imageModel';
  const known: Record<string, unknown> = {
    prompt: shown.prompt,
    [field]: model?.id ?? shown[field],
  };
  for (const [testId, wish] of settings) {
    const name = CHOSEN_BY[testId];
    if (name) known[name] = SAID_AS[wish] ?? wish.replace(/(?<=\d)s$/, '');
  }
  for (const [name, wish] of Object.entries(known)) {
    const sent = String(request[name] ?? wish);
    // The panel has shown what takes its place, or that the inputs decide it.
    const isKnown = !(name in shown) || isSame(sent, String(shown[name]));
    if (isKnown || isSame(sent, String(wish))) continue;
    complain(round, `from memory: another ${name}, unsaid`, `${sent} in place of ${wish}`);
  }
}
