/*
 * Orders a result through an opened window, changes the card afterwards and checks the sentence
 * that describeChangedInputs gives for it. What the result was made from is recorded by the order
 * itself and not written by hand, so the tests also depend on that record. The first table is
 * about a picture that gets less than before, the second about a clip whose inputs change their
 * purpose.
 */
import { expect, test } from 'vitest';
import { ALL_MODEL_IDS } from '../../../shared/providers.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { makeNode } from '../../../tests/kit/make-node.ts';
import { openWindow, stopTime } from '../../generation/testing.ts';
import { remapPastedNodes } from '../files/pasted-nodes.ts';
import { indexNodes } from '../node-index.ts';
import { describeChangedInputs } from './changed-inputs.ts';

stopTime();

const photos = ['one', 'two', 'three', 'four'].map((id) =>
  makeNode(id, 'Image', { status: 'success', resultUrl: `/library/images/${id}.png` }),
);
const style = makeNode('style', 'Text', { prompt: 'in ink' });
const RESULT = { status: 'success', resultUrl: '/library/images/made.png' } as const;

/**
 * Each change starts from a card made from four photos and a text. A case without a sentence
 * expects undefined.
 */
const CASES: Record<string, [change: (card: WorkflowNode) => WorkflowNode, told?: string]> = {
  'stays as it was made': [(card) => card],
  'is pasted': [
    (card) => remapPastedNodes([card])[0]!,
    'This picture was made from 4 others and a connected text. The next gets none.',
  ],
  'has lost two photos': [
    (card) => ({ ...card, parentIds: ['style', 'one', 'two'] }),
    'This picture was made from 4 others and a connected text. The next gets only 2 others and a connected text.',
  ],
  'has a model that takes fewer': [
    (card) => ({ ...card, imageModel: 'pika-grok-imagine-image-quality' }),
    'This picture was made from 4 others and a connected text. The next gets only 3 others and a connected text.',
  ],
};

test.each(Object.entries(CASES))(
  'a card that %s says what no longer goes along',
  async (_, [change, told]) => {
    const fields = {
      imageModel: 'gpt-image-2',
      parentIds: ['style', 'one', 'two', 'three', 'four'],
    };
    const { press, answer, node, canvas } = openWindow(fields, [...photos, style]);
    await press();
    // The result of such an order is fetched later, perhaps after a restart.
    await answer(0, { status: 'pending' });
    // The finished result is put on the card by hand, since a card that is loading or has no
    // result gets no sentence. The change comes last, so it meets a card that already holds its
    // record.
    const card = change({ ...node()!, ...RESULT });
    // The card ordered in the window has the id a. It gives way to the changed one, so that the
    // index doesn't hold both states.
    const nodes = indexNodes([...canvas.getState().nodes.filter(({ id }) => id !== 'a'), card]);
    expect(describeChangedInputs(card, nodes, new Set(ALL_MODEL_IDS))).toBe(told);
  },
);

const clip = makeNode('clip', 'Video', { ...RESULT, resultUrl: '/library/videos/clip.mp4' });
const voice = makeNode('voice', 'Audio', { ...RESULT, resultUrl: '/library/audio/voice.mp3' });
const START = 'This clip was made from a start frame. The next gets';

// More inputs alone say nothing, as with three references that become four. A second frame is
// told, though, and so is a voice beside the only picture, which turns a start frame into one of 2
// references.
test.each<[made: string[], now: string[], told: string | undefined]>([
  [['one'], ['one'], undefined],
  [['one'], ['one', 'two'], `${START} a start and an end frame.`],
  [['one'], ['one', 'voice'], `${START} 2 references.`],
  [
    ['clip'],
    ['clip', 'one'],
    'This clip was made from a source video. The next gets 2 references.',
  ],
  [['one', 'two', 'three'], ['one', 'two', 'three', 'four'], undefined],
  [
    ['one', 'two', 'three'],
    ['one', 'two'],
    'This clip was made from 3 references. The next gets only a start and an end frame.',
  ],
])('a clip from %s that has %s now says what these are for', async (made, now, told) => {
  const fields = { type: 'Video', videoModel: 'fal-seedance-2-5', parentIds: made } as const;
  const { press, answer, node, canvas } = openWindow(fields, [...photos, clip, voice]);
  await press();
  await answer(0, { status: 'pending' });
  const card = { ...node()!, ...RESULT, parentIds: now };
  const nodes = indexNodes([...canvas.getState().nodes.filter(({ id }) => id !== 'a'), card]);
  expect(describeChangedInputs(card, nodes, new Set(ALL_MODEL_IDS))).toBe(told);
});
