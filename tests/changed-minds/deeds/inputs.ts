import { listCards, nameOf, type Round } from '../memory.ts';
import type { Deed } from './deed.ts';

export const parentsOf = async (round: Round, id: string) =>
  (await listCards(round)).find((node) => node.id === id)?.parentIds ?? [];

export const connect: Deed = {
  weight: 6,
  async act(round) {
    const { window, random, seen, given, cards } = round;
    if (!seen.panel) return undefined;
    const { id } = seen.panel;
    const from = random.pick([...given, ...cards.filter((card) => card !== id)]);
    await window.call('connect', from, id);
    return `connects ${nameOf(round, from)}`;
  },
};

export const disconnect: Deed = {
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

export const useOtherwise: Deed = {
  weight: 2,
  async act({ window, random, seen }) {
    if (!seen.panel || seen.panel.switches.length === 0) return undefined;
    const { testId, text } = random.pick(seen.panel.switches);
    await window.call('pressOnCard', seen.panel.id, testId);
    return `presses “${text}”`;
  },
};

export const moveInput: Deed = {
  async act({ window, random, seen }) {
    if (!seen.panel || seen.panel.inputs.length < 2) return undefined;
    const { id, label } = random.pick(seen.panel.inputs);
    await window.call('moveInput', seen.panel.id, id, random.pick(['ArrowLeft', 'ArrowRight']));
    return `moves ${label}`;
  },
};

export const writeNote: Deed = {
  async act(round) {
    if (!round.given.includes('note')) return undefined;
    const words = round.random.pick(['It rains.', 'It snows.', '']);
    await round.window.call('writeText', 'note', words);
    round.panels.clear();
    return `writes “${words}” into the note`;
  },
};
