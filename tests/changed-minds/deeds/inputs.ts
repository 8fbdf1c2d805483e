/*
 * Changes what a card is made from: its connections, their order and use, and the words of the
 * note. The plain deeds do one thing and leave the checking to the next look. `correctInput` and
 * `nameInputs` need a card with enough pictures, which `connectPhotos` prepares, and then compare
 * the inputs before and after by themselves. `andGenerate` wraps these two, so that an order may
 * follow while the inputs are fresh.
 */
import { readPanels } from '../look.ts';
import { complain, listCards, nameOf, type Round } from '../memory.ts';
import type { SeenPanel } from '../seen.ts';
import type { Deed } from './deed.ts';
import { generate } from './generating.ts';

/**
 * Asks the window anew each time. Unlike the inputs in the panel, this includes parents that are
 * still to be made. An unknown card has none.
 */
export const parentsOf = async (round: Round, id: string) =>
  (await listCards(round)).find((node) => node.id === id)?.parentIds ?? [];

export const connect: Deed = {
  weight: 6,
  async act(round) {
    const { window, random, seen, given, cards } = round;
    if (!seen.panel) return undefined;
    const { id } = seen.panel;
    // Only the card itself is left out. An input that is already connected can be picked again.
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
    // `text` is what the switch says before the press.
    const { testId, text } = random.pick(seen.panel.switches);
    await window.call('pressOnCard', seen.panel.id, testId);
    return `presses “${text}”`;
  },
};

export const moveInput: Deed = {
  async act({ window, random, seen }) {
    if (!seen.panel || seen.panel.inputs.length < 2) return undefined;
    const { id, label } = random.pick(seen.panel.inputs);
    // The direction doesn't depend on the position, so the first input may also be sent to the
    // left, and the last one to the right.
    await window.call('moveInput', seen.panel.id, id, random.pick(['ArrowLeft', 'ArrowRight']));
    return `moves ${label}`;
  },
};

export const writeNote: Deed = {
  async act(round) {
    if (!round.given.includes('note')) return undefined;
    const words = round.random.pick(['It rains.', 'It snows.', '']);
    await round.window.call('writeText', 'note', words);
    // The note can belong to several cards, so panels that were read before may show old words.
    round.panels.clear();
    return `writes “${words}” into the note`;
  },
};

/** Connects photos until the card is made from so many pictures. Answers its panel, if it takes them. */
async function connectPhotos(round: Round, count: number): Promise<SeenPanel | undefined> {
  const { window, given } = round;
  // Each turn looks first and then connects at most one photo. The count is checked at the start
  // of a turn, so an empty card that needs two pictures takes three turns, and thus three photos
  // in `given`.
  for (const photo of given.filter((one) => one.endsWith('photo'))) {
    const { panel } = await window.look();
    if (!panel || panel.sounds.length > 0) break;
    if (panel.inputs.some(({ label }) => /video|source/i.test(label))) break;
    // What is still to be made counts as well, and isn't shown yet.
    const parents = (await parentsOf(round, panel.id)).filter((one) => one !== 'note');
    // A difference means that an input isn't shown yet, and then the positions in the panel can't
    // be relied on.
    if (parents.length !== panel.inputs.length) break;
    if (panel.inputs.length >= count) return panel;
    if (!parents.includes(photo)) await window.call('connect', photo, panel.id);
  }
  // Photos that were connected up to here stay connected, although the deed counts as not
  // possible.
  return undefined;
}

/** Whoever has put the inputs in order usually generates. */
const andGenerate = (deed: Deed): Deed => ({
  ...deed,
  // Keeps the weight of the deed and only extends what it does. After a finding it stops, so that
  // the order doesn't cover up what was found.
  async act(round) {
    const id = round.seen.panel?.id;
    const told = await deed.act(round);
    if (!id || !told || round.findings.length > 0 || round.random.chance(0.5)) return told;
    // `generate` goes by `round.seen`, which still shows the panel from before the deed.
    await readPanels(round, [id]);
    return [told, await generate.act(round)].filter(Boolean).join(', and ');
  },
});

/** Puts another picture in the place of one that isn't right. A clip's other frame keeps its part. */
export const correctInput = andGenerate({
  weight: 4,
  async act(round) {
    const { window, random, given } = round;
    const panel = await connectPhotos(round, 2);
    if (!panel) return undefined;
    const { id, inputs } = panel;
    const parents = await parentsOf(round, id);
    const photo = random.pick(
      given.filter((one) => one.endsWith('photo') && !parents.includes(one)),
    );
    const old = random.pick(inputs);
    if (!photo || !old) return undefined;
    // The new photo comes first, so for a moment the card has one input more than before.
    await window.call('connect', photo, id);
    await window.call('disconnect', old.id, id);
    const told = `puts ${photo} in place of ${nameOf(round, old.id)}`;
    const now = (await window.look()).panel?.inputs ?? [];
    const isFrame = ({ label }: { label: string }) => label.endsWith('Frame');
    // Only a clip with two frames before and after can be compared. In other cases the labels may
    // rightly change.
    if (inputs.length !== 2 || now.length !== 2 || ![...inputs, ...now].every(isFrame)) return told;
    // If A and B are the frames and C replaces A, then B has to keep its label. If B is gone, its
    // label is undefined, which is a finding too.
    for (const other of inputs.filter((one) => one !== old)) {
      const label = now.find((one) => one.id === other.id)?.label;
      if (label === other.label) continue;
      complain(round, 'a frame changes places', `${told}: ${other.label} ${other.id} is ${label}`);
    }
    return told;
  },
});

/** Names two inputs in the words, and takes one away. The words still mean the same pictures. */
export const nameInputs = andGenerate({
  weight: 3,
  async act(round) {
    const { window, random } = round;
    const before = await connectPhotos(round, 3);
    if (!before?.isWriting) return undefined;
    const { id, inputs } = before;
    await window.call('write', 'Put image 3 on image 2');
    const gone = random.pick(inputs);
    await window.call('disconnect', gone.id, id);
    const { panel } = await window.look();
    const told = `names two inputs and disconnects ${nameOf(round, gone.id)}`;
    if (!panel) return told;
    // Turns the numbers in the words back into cards: “image 2” is the second input that the panel
    // shows now.
    const named = [...panel.words.matchAll(/image (\d)/g)].map(
      ([, number]) => panel.inputs[Number(number) - 1]?.id,
    );
    // With inputs A, B and C, the words mean C and B. Without A they have to say image 2 and image
    // 1, which is again C and B. Without C, its place in the list stays undefined.
    const meant = [inputs[2], inputs[1]].map((one) => (one === gone ? undefined : one?.id));
    // As text, a missing card leaves an empty place: “,B” differs from “B”, so a mention that
    // vanishes from the words is noticed as well.
    if (`${named}` !== `${meant}`) {
      complain(
        round,
        'words mean another picture',
        `${told}: “${panel.words}” is ${named}, not ${meant}`,
      );
    }
    return told;
  },
});
