/*
 * Makes random steps of a person at work in the window: adding cards, choosing models, generating,
 * undoing. An `act` reads the round, drives the window and answers with a line of the story, or
 * undefined if the step doesn't apply. What a step chooses is noted in the round's wishes, and
 * steps that order something call `expectOrder` before they start it, so expectation and outcome
 * can be held against each other. `round.seen` is a look taken earlier, so a step that needs the
 * state after its own press looks again. The record at the end is the way in.
 */
import { findCatalogModel } from '../../shared/models/model-settings.ts';
import { ALL_MODEL_IDS } from '../../shared/providers.ts';
import {
  complain,
  describeOrder,
  expectOrder,
  listCards,
  nameOf,
  type Round,
  type Wishes,
  wishesFor,
} from './checks.ts';
import { findControl, isMenu, isToggle, readValue, type SeenOption } from './seen.ts';
import { recognizeModel } from './shown-order.ts';
import { OWN_PROVIDERS } from './window.ts';

/**
 * An undefined answer doesn't promise an untouched window: `chooseSelectionModel`, for one, has
 * already selected the cards when it gives up.
 */
interface Deed {
  /** How often it is done, compared with the others. */
  weight?: number;
  /** Does it, and answers with a line of the story. Undefined if it isn't possible now. */
  act(round: Round): Promise<string | undefined>;
}

const WORDS = ['A fox', 'A boat at night', 'Anna sideways', 'The same, but older'];

/** Whoever adds a card usually writes something. */
async function begin(round: Round) {
  const { window, random } = round;
  // The new card's id is known only from the selection, so this must run before anything else gets
  // selected. With nothing selected the id is an empty string.
  const [id = ''] = await window.call<string[]>('selected');
  round.made.push(id);
  round.cards.push(id);
  // `round.seen` dates from before the card was added, so the window is looked at afresh.
  const { panel } = await window.look();
  if (panel && random.chance(0.8)) await window.call('write', random.pick(WORDS));
  return nameOf(round, id);
}

/**
 * Counts `round.cards` alone, not the given nodes. The steps that add a card check it first, so
 * the fourth card is still added and a fifth is not.
 */
const MOST_CARDS = 4;

const addCard: Deed = {
  async act(round) {
    if (round.cards.length >= MOST_CARDS) return undefined;
    const type = round.random.pick(['Image', 'Video']);
    // Spreads the cards out in a row: with none yet x is 700, with three it is 700 + 3 * 250 =
    // 1450.
    const point = { x: 700 + round.cards.length * 250, y: 300 };
    await round.window.call('run', `add${type}`, { nodeIds: [], point });
    return `adds ${await begin(round)}, ${type}`;
  },
};

const addCardFrom: Deed = {
  async act(round) {
    if (round.cards.length >= MOST_CARDS) return undefined;
    const from = round.random.pick([...round.given, ...round.cards]);
    const action = round.random.pick(['addImage', 'addVideo', 'editVideo', 'motionControl']);
    const context = { nodeIds: [from], side: 'right' };
    // Stops before `begin` if the action didn't run. Otherwise `begin` would take whatever is
    // still selected for a new card and register it twice.
    if (!(await round.window.call<boolean>('run', action, context))) return undefined;
    return `adds ${await begin(round)} behind ${nameOf(round, from)}, ${action}`;
  },
};

const selectCard: Deed = {
  weight: 2,
  async act(round) {
    // Leaves out the card whose panel is open, as selecting it again would change nothing. Without
    // a panel no card is left out.
    const others = round.cards.filter((id) => id !== round.seen.panel?.id);
    if (others.length === 0) return undefined;
    const id = round.random.pick(others);
    await round.window.call('select', [id]);
    return `selects ${nameOf(round, id)}`;
  },
};

const chooseModel: Deed = {
  weight: 4,
  async act(round) {
    const { window, random, seen, knowledge } = round;
    if (!seen.panel) return undefined;
    const isGroup = ({ testId }: SeenOption) => testId.startsWith('model-picker-provider-');
    // The picker has two levels: opening it gives the provider groups, and opening one of those
    // gives the models. Other entries of the first level are filtered out by their test id.
    const groups = (await window.open('node-model-picker')).filter(isGroup);
    const options = groups.length > 0 ? await window.open(random.pick(groups).testId) : [];
    const option = random.pick(options);
    if (option) await window.press(option.testId);
    // Comes before the early return, so that the menus are closed even when there was no option to
    // press.
    await window.closeMenus();
    if (!option) return undefined;
    // The text of an option can run straight into a label at its end: “SomethingREC” becomes
    // “Something”.
    const name = option.text.replace(/REC$/, '');
    // Starts from the model shown before the press and replaces only name and mark, so the other
    // fields still describe the former model. The result can be undefined, which is then stored as
    // the wish and shows in the story.
    const model = recognizeModel({ ...seen.panel.model, name, mark: option.mark }, knowledge);
    wishesFor(round, seen.panel.id).model = model;
    return `chooses ${name} (${model?.provider})`;
  },
};

const chooseOption: Deed = {
  weight: 4,
  async act(round) {
    const { window, random, seen } = round;
    // Locked menus can't be changed by a person, so they are no candidates.
    const menus = seen.panel?.controls.filter((one) => isMenu(one) && !one.isLocked) ?? [];
    if (!seen.panel || menus.length === 0) return undefined;
    const { testId } = random.pick(menus);
    const option = random.pick(await window.open(testId));
    await window.press(option.testId);
    await window.closeMenus();
    // Some models call their sizes by other names.
    const [wish] = /[\d.]+K$/.exec(option.testId) ?? [option.text];
    // The wish is the size at the end of the test id, if there is one: an id ending in “-2K” gives
    // “2K”, whatever the option's text says. Any other id falls back on the text.
    wishesFor(round, seen.panel.id).settings.set(testId, wish);
    return `chooses ${option.text} for ${testId}`;
  },
};

const pressToggle: Deed = {
  async act(round) {
    const { window, random, seen } = round;
    const toggles = seen.panel?.controls.filter(isToggle) ?? [];
    if (!seen.panel || toggles.length === 0) return undefined;
    const { testId } = random.pick(toggles);
    await window.press(testId);
    // The value is read after the press and not worked out by flipping the old one, so the wish
    // holds what the toggle really shows.
    const { panel } = await window.look();
    const now = panel?.controls.find((one) => one.testId === testId);
    // No wish is kept if the toggle has gone from the panel after the press, or if its test id
    // contains “fast”.
    if (now && !testId.includes('fast')) {
      wishesFor(round, seen.panel.id).settings.set(testId, readValue(now));
    }
    return `presses ${testId}`;
  },
};

const write: Deed = {
  async act({ window, random, seen }) {
    if (!seen.panel?.isWriting) return undefined;
    const words = random.pick(WORDS);
    await window.call('write', words);
    return `writes “${words}”`;
  },
};

const improve: Deed = {
  async act({ window, seen }) {
    // There must be words already, since there is nothing to improve in an empty field.
    if (!seen.panel?.isWriting || !seen.panel.words) return undefined;
    await window.press('node-improve-prompt');
    await window.call('rest');
    return 'improves the words';
  },
};

const connect: Deed = {
  weight: 4,
  async act(round) {
    const { window, random, seen, given, cards } = round;
    if (!seen.panel) return undefined;
    const { id } = seen.panel;
    // The card itself is taken out of the cards to pick from, so it isn't connected to itself. A
    // node that is already its parent can be picked again.
    const from = random.pick([...given, ...cards.filter((card) => card !== id)]);
    await window.call('connect', from, id);
    return `connects ${nameOf(round, from)}`;
  },
};

/**
 * Asks the window for the present state instead of relying on the last look. An id that isn't
 * found has no parents, which callers treat like a card without connections.
 */
const parentsOf = async (round: Round, id: string) =>
  (await listCards(round)).find((node) => node.id === id)?.parentIds ?? [];

const disconnect: Deed = {
  weight: 2,
  async act(round) {
    const id = round.seen.panel?.id;
    const parents = id ? await parentsOf(round, id) : [];
    if (parents.length === 0) return undefined;
    const from = round.random.pick(parents);
    await round.window.call('disconnect', from, id);
    return `disconnects ${nameOf(round, from)}`;
  },
};

const useOtherwise: Deed = {
  weight: 2,
  async act({ window, random, seen }) {
    if (!seen.panel || seen.panel.switches.length === 0) return undefined;
    const { testId, text } = random.pick(seen.panel.switches);
    // These switches are pressed on the card, which is why the card's id goes along with the test
    // id.
    await window.call('pressOnCard', seen.panel.id, testId);
    return `presses “${text}”`;
  },
};

const moveInput: Deed = {
  async act({ window, random, seen }) {
    // With fewer than two inputs there is no order to change.
    if (!seen.panel || seen.panel.inputs.length < 2) return undefined;
    const { id, label } = random.pick(seen.panel.inputs);
    // The direction is drawn without regard to the input's place, so the first one may also be
    // sent to the left.
    await window.call('moveInput', seen.panel.id, id, random.pick(['ArrowLeft', 'ArrowRight']));
    return `moves ${label}`;
  },
};

const changeKeys: Deed = {
  weight: 2,
  async act(round) {
    const provider = round.random.pick(OWN_PROVIDERS);
    const isThere = round.keys.has(provider);
    // Builds a new set instead of changing the old one, so whoever still holds the old set keeps
    // it as it was.
    round.keys = isThere
      ? new Set([...round.keys].filter((id) => id !== provider))
      : new Set([...round.keys, provider]);
    // Makes earlier moments incomparable: `travel` trusts a moment only if its number equals this
    // one. Without the step, undo would be blamed for differences that come from the keys.
    round.surroundings += 1;
    await round.window.call('putKeys', [...round.keys]);
    return `${isThere ? 'removes' : 'adds'} the key for ${provider}`;
  },
};

const switchModels: Deed = {
  async act(round) {
    const { random, seen, knowledge } = round;
    // Stays empty without a panel or if its model isn't recognized; the story then speaks of
    // “others” only.
    const current = seen.panel && recognizeModel(seen.panel.model, knowledge)?.id;
    const isAllOn = round.off.size === 0;
    // Works in turns. If all models are on, the current one goes off along with about a fifth of
    // the rest; if any is off, all come back. The current model may be drawn a second time, which
    // the set absorbs.
    round.off = isAllOn
      ? new Set([...(current ? [current] : []), ...ALL_MODEL_IDS.filter(() => random.chance(0.2))])
      : new Set();
    round.surroundings += 1;
    // The window is told which models are on, while the round remembers which are off, so the list
    // is turned around here.
    await round.window.call(
      'switchOn',
      ALL_MODEL_IDS.filter((id) => !round.off.has(id)),
    );
    return isAllOn
      ? `switches off ${[current, 'others'].filter(Boolean).join(' and ')}`
      : 'switches all models on';
  },
};

/** Undo and redo bring back what was seen at that step. */
const travel = (action: 'undo' | 'redo'): Deed => ({
  weight: 2,
  async act(round) {
    const { window, knowledge } = round;
    // Nothing to undo or redo, so the step doesn't count.
    if (!(await window.call<boolean>('run', action))) return undefined;
    // Moments are kept by the number of steps, so the count is taken after the action: it names
    // the state the window has arrived at.
    const moment = round.moments.get(await window.call<number>('countSteps'));
    const isKnown = moment && moment.surroundings === round.surroundings;
    // Without a comparable moment nobody knows which wishes held at that step. They are all
    // forgotten, and so are the remembered panels, rather than checking later orders against
    // choices that were undone.
    if (!isKnown) {
      round.wishes = new Map();
      round.panels.clear();
      return action === 'undo' ? 'takes a step back' : 'goes a step on again';
    }
    round.wishes = moment.wishes;
    // The description kept in the moment belongs to this one card, so its panel must be open
    // before the two can be compared.
    await window.call('select', [moment.id]);
    const { panel } = await window.look();
    const now = panel && describeOrder(panel, knowledge);
    // Both sides are descriptions of the order, so a difference in what would be ordered is
    // reported even if the panel still looks alike otherwise.
    if (now !== moment.shown)
      complain(round, `${action} changes more`, `\n      ${now}\n      ${moment.shown}`);
    return action === 'undo' ? 'takes a step back' : 'goes a step on again';
  },
});

/**
 * The settings get a map of their own. With a shared one, a later choice on the copy would also
 * change what is expected of the original.
 */
const copyOf = ({ model, settings }: Wishes): Wishes => ({ model, settings: new Map(settings) });

const duplicate: Deed = {
  async act(round) {
    const { window, random, seen } = round;
    if (!seen.panel || round.cards.length >= MOST_CARDS) return undefined;
    const way = random.pick(['duplicate', 'duplicateWithResults', 'paste']);
    // Pasting needs something copied first; the other two ways work on the selection directly.
    if (way === 'paste') await window.call('run', 'copy');
    await window.call('run', way);
    await window.call('rest');
    const [copy = ''] = await window.call<string[]>('selected');
    // If the selection is still the old card, no copy was made, and registering it would list the
    // same card twice.
    if (copy === seen.panel.id) return undefined;
    round.made.push(copy);
    round.cards.push(copy);
    round.wishes.set(copy, copyOf(wishesFor(round, seen.panel.id)));
    return `makes ${nameOf(round, copy)} from it (${way})`;
  },
};

/** Presses "Generate" in the panel. */
const generate: Deed = {
  weight: 5,
  async act(round) {
    const { window, seen } = round;
    if (!seen.panel || !findControl(seen.panel, 'generate-button')) return undefined;
    const { id } = seen.panel;
    // Set down before the press, so that the expectation doesn't depend on what the press changes.
    await expectOrder(round, id);
    await window.press('node-generate-button');
    await window.call('rest');
    const now = await window.look();
    const status = (await listCards(round)).find((card) => card.id === id)?.status;
    // One sign is enough: something was sent for the card, its status says so, or an alert is up.
    // An error counts as an answer too, because the complaint is only about silence.
    const isAnswered =
      window.hasSent(id) ||
      status === 'loading' ||
      status === 'queued' ||
      status === 'error' ||
      now.alerts.length > 0;
    if (!isAnswered) complain(round, 'Generate did nothing, unsaid', `${nameOf(round, id)}`);
    return 'presses Generate';
  },
};

const generateSlowly: Deed = {
  async act(round) {
    await round.window.hold();
    const told = await generate.act(round);
    // If nothing could be generated, the hold is lifted at once. Otherwise it stays, and later
    // steps run while the order is under way, until `deliver` has its turn.
    if (!told) await round.window.deliver();
    return told && `${told}, and goes on meanwhile`;
  },
};

const deliver: Deed = {
  weight: 2,
  async act(round) {
    const { window } = round;
    const isWaiting = (await listCards(round)).some(({ status }) => status === 'loading');
    if (!isWaiting) return undefined;
    await window.deliver();
    // The results change the cards, so moments from before are no longer fit for comparison.
    round.surroundings += 1;
    return 'gets what was ordered';
  },
};

const generateSelection: Deed = {
  weight: 2,
  async act(round) {
    const { window, cards, random } = round;
    if (cards.length < 2) return undefined;
    // Each card joins with a chance of 0.8. With two cards both are needed, so about 0.8 * 0.8 =
    // 64% of the turns go on; the others end before anything is selected.
    const ids = cards.filter(() => random.chance(0.8));
    if (ids.length < 2) return undefined;
    await window.call('select', ids);
    // One run orders all of them, so each expectation must be in place before it. The `false` is
    // passed here, in `runQueue` and in `tryAgain`, where the order doesn't start from the card's
    // own panel.
    for (const id of ids) await expectOrder(round, id, false);
    if (!(await window.call<boolean>('run', 'generateSelection'))) return undefined;
    await window.call('rest');
    return `generates ${ids.map((id) => nameOf(round, id)).join(' and ')} together`;
  },
};

const chooseSelectionModel: Deed = {
  async act(round) {
    const { window, cards, random } = round;
    if (cards.length < 2) return undefined;
    await window.call('select', cards);
    const { selection } = await window.look();
    if (!selection) return undefined;
    // A menu that fails to open is treated like one without options, and the step is skipped.
    const options = await window.call<SeenOption[]>('openSelectionModels').catch(() => []);
    if (options.length === 0) return undefined;
    const option = random.pick(options);
    await window.press(option.testId);
    const id = option.testId.replace('selection-model-option-', '');
    const model = findCatalogModel(id);
    // Only models with `durations` count as video. A model that isn't in the catalog falls under
    // “Image”.
    const type = model && 'durations' in model ? 'Video' : 'Image';
    for (const { id: card, status } of await window.nodesOf(type)) {
      const isAtRest = status !== 'loading' && status !== 'queued';
      // Cards that are loading or queued keep their former wish, as do cards of the other type and
      // nodes that aren't among the round's cards.
      if (!cards.includes(card) || !isAtRest) continue;
      wishesFor(round, card).model = model;
      // What was remembered of this panel still shows the former model.
      round.panels.delete(card);
    }
    return `chooses ${id} for all`;
  },
};

/** Adds the card to the queue, which "Generate" on it or on others starts. */
const queue: Deed = {
  weight: 2,
  async act(round) {
    const id = round.seen.panel?.id;
    // Only a card at rest can be queued; one that failed counts as resting. Without an open panel
    // no card matches.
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
const runQueue: Deed = {
  weight: 2,
  async act(round) {
    const queued = (await listCards(round)).filter(({ status }) => status === 'queued');
    if (queued.length === 0) return undefined;
    // The whole queue is gone through before it starts, because the cards are found by their
    // “queued” status, which starting them changes.
    for (const { id } of queued) await expectOrder(round, id, false);
    await round.window.call('runQueue');
    await round.window.call('rest');
    return 'starts the queue';
  },
};

const tryAgain: Deed = {
  weight: 2,
  async act(round) {
    const failed = (await listCards(round)).filter(
      ({ id, status }) => status === 'error' && round.cards.includes(id),
    );
    if (failed.length === 0) return undefined;
    const { id } = round.random.pick(failed);
    // Clears the selection first, so the button is looked for on a card that isn't selected. It
    // may be missing there, hence the check that follows.
    await round.window.call('select', []);
    if (!(await round.window.call<boolean>('hasOnCard', id, 'node-try-again'))) return undefined;
    await expectOrder(round, id, false);
    await round.window.call('pressOnCard', id, 'node-try-again');
    await round.window.call('rest');
    return `presses Try again on ${nameOf(round, id)}`;
  },
};

/** Looks at another result of the card. Its settings come back with it. */
const leaf: Deed = {
  weight: 2,
  async act(round) {
    const id = round.seen.panel?.id;
    if (!id || !(await round.window.call<boolean>('hasOnCard', id, 'node-result-next'))) {
      return undefined;
    }
    await round.window.call('pressOnResult', id, 'node-result-next');
    // The settings now come from that result, so earlier choices no longer say what the card
    // should order.
    round.wishes.delete(id);
    return 'looks at the next result';
  },
};

const writeNote: Deed = {
  async act(round) {
    const words = round.random.pick(['It rains.', 'It snows.', '']);
    await round.window.call('writeText', 'note', words);
    // No check is made which cards use the note, so every remembered panel is dropped. The empty
    // text is a case of its own: it clears the note.
    round.panels.clear();
    return `writes “${words}” into the note`;
  },
};

/** The assistant changes a card, and may order it. */
const askAssistant: Deed = {
  weight: 2,
  async act(round) {
    const { window, random, cards } = round;
    const id = random.pick(cards);
    // The inner picks are drawn on each turn, whichever patch wins, so another entry with a pick
    // shifts what later steps draw from the same source.
    const patch = random.pick([
      { prompt: 'A wolf' },
      { aspectRatio: random.pick(['9:16', '16:9', '1:1']) },
      { resolution: random.pick(['720p', '1080p', '1K', '2K']) },
    ]);
    const updates = [{ target: { nodeId: id }, patch, resultHandling: 'in_place' }];
    const { ok, error } = await window.call<{ ok: boolean; error?: string }>(
      'callTool',
      'updateNodes',
      { updates },
    );
    const told = `lets the assistant change ${nameOf(round, id)}: ${JSON.stringify(patch)}${ok ? '' : ` (${error})`}`;
    if (ok) {
      // Clears the settings but keeps the wish for a model, since none of these patches touches
      // the model.
      wishesFor(round, id).settings.clear();
      round.panels.delete(id);
    }
    if (!ok || random.chance(0.5)) return told;
    await window.call('select', [id]);
    // The changed card need not be the one whose panel was open, so the look is renewed before the
    // order is expected.
    round.seen = await window.look();
    await expectOrder(round, id);
    const queued = await window.call<{ error?: string }>('callTool', 'queueNodes', {
      nodeIds: [id],
    });
    await window.call('rest');
    return `${told}, and order it${queued.error ? ` (${queued.error})` : ''}`;
  },
};

const reload: Deed = {
  async act(round) {
    const id = round.seen.panel?.id;
    const isWaiting = (await listCards(round)).some(
      ({ status }) => status === 'loading' || status === 'queued',
    );
    if (isWaiting) return undefined;
    await round.window.reload();
    // After a reload the steps from before are not compared any more: `travel` finds no moment and
    // forgets the wishes instead. Cards that are loading or queued rule the reload out altogether.
    round.moments.clear();
    round.asked.clear();
    if (id) await round.window.call('select', [id]);
    return 'reloads the window';
  },
};

const loseCredit: Deed = {
  async act({ window, random }) {
    // Draws the state afresh and doesn't flip it, so the same state can come twice in a row. About
    // 7 turns in 10 give credit.
    const hasCredit = random.chance(0.7);
    window.setCredit(hasCredit);
    return hasCredit ? 'has credit' : 'runs out of credit';
  },
};

/**
 * Entries in short form take their key from the constant, so renaming `leaf` or `queue` also
 * renames the deed.
 */
export const deeds: Record<string, Deed> = {
  'add a card': addCard,
  'add a card from another': addCardFrom,
  'select a card': selectCard,
  'choose a model': chooseModel,
  'choose an option': chooseOption,
  'press a toggle': pressToggle,
  write,
  improve,
  connect,
  disconnect,
  'use the inputs otherwise': useOtherwise,
  'move an input': moveInput,
  'change the keys': changeKeys,
  'switch models off or on': switchModels,
  undo: travel('undo'),
  redo: travel('redo'),
  duplicate,
  generate,
  'generate slowly': generateSlowly,
  deliver,
  'generate several': generateSelection,
  'choose a model for several': chooseSelectionModel,
  reload,
  'lose credit': loseCredit,
  queue,
  'run the queue': runQueue,
  'try again': tryAgain,
  leaf,
  'write a note': writeNote,
  'ask the assistant': askAssistant,
};
