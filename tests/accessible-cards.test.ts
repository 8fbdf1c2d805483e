/*
 * Examines the cards of a canvas in their many states, then checks by keyboard alone what is
 * announced and where the focus goes. The canvas is built once, before the cases: opened first,
 * then given a picture, then the other generated cards. `open` and `inPanel` return functions that
 * run later, so they serve as entries as they are, or are called with `()` where more steps
 * follow. The two tests at the end use the same canvas, after the cases have worked on it.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import { examinePlaces } from './kit/examine-places.ts';
import { examinedCanvas } from './kit/examined-canvas.ts';

const places = examinePlaces({ settings: { FAL_API_KEY: 'sk-1234' } });
const { running, find, press, key, open, examine } = places;
const { nodeOf, select, openMenu, inPanel, openCanvas, makePicture, generateOthers } =
  examinedCanvas(places);

beforeAll(async () => {
  await openCanvas();
  await makePicture();
  await generateOthers();
});

describe('nothing stops anybody at the cards', () => {
  examine({
    'cards in every state': open('queue-alert-indicator'),
    'cards that are selected': () => key('Control+a'),
    'a question on a card': () => nodeOf('running').getByTestId('generation-cancel').click(),
    'the moment of a still': open('freeze-frame-edit', 'freeze-frame-time'),
    'the name of a card': () => nodeOf('text').getByTestId('node-title').dblclick(),
    'the panel of a picture': inPanel('image'),
    'the panel of a clip': inPanel('video'),
    'the panel of a failure': inPanel('failed', 'node-error-report'),
    'a style that is gone from the library': async () => {
      await select('style');
      await nodeOf('style').getByTestId('reference-edit').click();
      await open('reference-edit-save', 'reference-edit-trouble')();
    },
    'the shape of a picture': inPanel('image', 'node-aspect-ratio', 'node-aspect-ratio-1:1'),
    'the models': inPanel(
      ...(['image', 'node-model-picker', 'model-picker-provider-fal'] as const),
      'model-picker-option-fal-fal-nano-banana-2',
    ),
    'a favorite model': async () => {
      // The path ends at the provider without choosing it, so the provider still gets its own
      // press on the next line.
      await inPanel('image', 'node-model-picker', 'model-picker-provider-fal')();
      await press('model-picker-provider-fal');
      await find('model-picker-option-fal-fal-nano-banana-2').hover();
      await press('model-picker-favorite-fal-fal-nano-banana-2');
      // The picker is left and then opened anew, so that the model is looked for among the
      // favorites of a fresh list.
      await key('Escape');
      await key('Escape');
      await open('node-model-picker', 'model-picker-option-favorite-fal-nano-banana-2')();
    },
    'what a prompt can name': async () => {
      await inPanel('video')();
      // Types with real key events at the cursor, where `fill` would set the whole value at once.
      await find('node-prompt-input').pressSequentially('/');
      await find('asset-mention-menu').waitFor();
    },
    'a dictated prompt': inPanel('image', 'node-voice-input-button', 'voice-waveform'),
    'the menu of a node': async () => {
      await openMenu('several');
      // The entry waited for next belongs to what unfolds under the pointer, so this one is
      // hovered and not clicked.
      await find('context-menu-item-save-to-device').hover();
      await find('context-menu-item-this-item').waitFor();
    },
    'what a clip can become': async () => {
      await select('clip');
      await nodeOf('clip').getByTestId('node-connector-right').click();
      await find('context-menu-item-freeze-frame').waitFor();
    },
    'the menu of a selection': async () => {
      await key('Control+a');
      await openMenu('several');
    },
    'the models of a selection': async () => {
      await key('Control+a');
      await open('selection-model-picker', 'selection-model-search')();
    },
    'the queue': open('queue-history-button', 'queue-history-list'),
  });
});

test('somebody who does not see the cards hears what the keys have done', async () => {
  // `getByText` with a string matches a part of the text, so 'Connected with' is enough, whatever
  // name follows it.
  const hear = (words: string) => find('spoken-news').getByText(words).waitFor();
  await key('Control+a');
  // Counts the whole canvas: a card more or less in the preparation, or left behind by a case
  // above, changes this number.
  await hear('21 nodes selected');
  await key('Escape');
  await nodeOf('first').focus();
  // Going backwards from the first card reaches the group around it, which is announced by its
  // name and its two nodes.
  await key('Shift+Tab');
  await hear('A pair: 2 nodes selected');
  await key('ArrowRight');
  await hear('Moved right');
  await key('Escape');
  // The whole connection is made with Enter: on the connector, on the menu entry for an existing
  // node, and once more to accept the node that is offered.
  await nodeOf('written').getByTestId('node-connector-right').press('Enter');
  await find('context-menu-item-existing-node').press('Enter');
  await key('Enter');
  await hear('Connected with');
  await key('Control+z');
  // Undo is answered by an alert here, so the wait is for that message and not for the connection
  // to vanish.
  await find('alert').getByText('Undo and Redo wait').waitFor();
});

test('Tab stops at a written card also when it only comes into view', async () => {
  const { window } = running.application;
  // A small window leaves less of the canvas in view, which is what this test is about.
  await window.setViewportSize({ width: 550, height: 350 });
  const focused = () =>
    window.evaluate<string | undefined>('document.activeElement.dataset.nodeId');
  for (let step = 0; (await focused()) !== 'second'; step++) {
    // Keeps a lost focus from looping forever: steps 0 to 39 press Tab 40 times, and step 40 fails
    // here if 'second' was still not reached.
    expect(step).toBeLessThan(40);
    await key('Tab');
  }
  await key('Tab');
  // Polls because the focus may arrive a little after the key press has returned.
  await expect.poll(focused).toBe('written');
});
