/*
 * Examines the assistant's panel and the places that keep what was made, on one canvas that is
 * prepared once with a picture. Beside the look of each state, the assistant's entries check what
 * is announced through `spoken-news`. They share one conversation and run on from one another: a
 * message sent in one entry is agreed to, rejected or edited in a later one. The second group
 * leaves the conversation alone, but its renamed blueprint likewise comes from the entry before.
 */
import { beforeAll, describe, expect } from 'vitest';
import { examinePlaces } from './kit/examine-places.ts';
import { examinedCanvas } from './kit/examined-canvas.ts';

const places = examinePlaces();
const { running, find, press, key, open, examine } = places;
const { openMenu, view, openCanvas, makePicture } = examinedCanvas(places);

beforeAll(async () => {
  await openCanvas();
  await makePicture();
});

/**
 * Limits a search to the conversation. The words of an answer are also in `spoken-news`, and
 * Playwright refuses to act on a locator that matches two elements.
 */
const log = () => running.application.window.getByRole('log');
/**
 * A function and not a constant, so that the field is looked up when it is used, after the
 * application has started.
 */
const words = () => find('new-agent-prompt-input');
const say = async (message: string) => {
  await press('ask-morly-button');
  await words().fill(message);
  await press('new-agent-send-button');
};

describe('nothing stops anybody beside the assistant', () => {
  examine({
    'no conversation': open('ask-morly-button', 'new-agent-prompt-input'),
    'an agreement': async () => {
      await say('sandbox:answer');
      await find('new-agent-agree').waitFor();
    },
    'an answer': async () => {
      // Continues the conversation of the entry before, whose message has brought up the agree
      // button.
      await open('ask-morly-button', 'new-agent-agree')();
      await press('new-agent-agree');
      const last = log().getByText('Mind the storm drain.');
      await last.waitFor();
      // One announcement has to start with the first words and also hold the last ones, so the
      // answer is told as a whole. The `s` flag lets `.*` run across line breaks.
      await find('spoken-news')
        .getByText(/^A paper boat.*Mind the storm drain/s)
        .waitFor();
      // Otherwise each piece would have been read aloud as it came.
      const live =
        "document.querySelector('[role=log] blockquote').closest('[aria-live]').ariaLive";
      // Starts at the quote inside the log and climbs to the nearest element with `aria-live`. The
      // log has to be 'off' there, as the finished answer is announced elsewhere.
      expect(await running.application.window.evaluate(live)).toBe('off');
      await last.hover();
    },
    'nodes that are to be deleted': async () => {
      await say('sandbox:delete');
      await find('new-agent-generation-approve').waitFor();
      // The question has to be announced too, with the number of nodes it is about, and not merely
      // be shown.
      await find('spoken-news').getByText('Delete node(s)? 1 node.').waitFor();
    },
    'a step that was taken': async () => {
      // The reject button belongs to the deletion that the entry before has left undecided.
      await open('ask-morly-button', 'new-agent-generation-reject')();
      await press('new-agent-generation-reject');
      await find('new-agent-send-button').waitFor();
      // After the rejection the step remains as a button in the conversation. Clicking it gives
      // the state that is examined.
      await running.application.window.getByRole('button', { name: 'Deleting nodes' }).click();
    },
    'a failure': async () => {
      await say('sandbox:blocked');
      await find('new-agent-error').waitFor();
    },
    'a message that is said anew': async () => {
      await press('ask-morly-button');
      // Finds the message sent by 'a failure', so this entry cannot stand before that one.
      await log().getByText('sandbox:blocked').hover();
      await press('agent-edit-message');
      await find('agent-edit-input').waitFor();
    },
    'the models that a message can name': async () => {
      await press('ask-morly-button');
      await words().fill('With /');
      await find('agent-model-tag-option').waitFor();
      await key('Enter');
      // The old list has to go first, or the last wait of this entry could be met by it and not by
      // the one the second slash opens.
      await find('agent-model-tag-option').waitFor({ state: 'detached' });
      // The cursor moves behind the name only after the name was drawn.
      const atCursor = 'getSelection().focusNode.textContent.trim()';
      // Reads the text node that holds the cursor. While that is 'With ', trimming gives 'With'
      // and the polling goes on; a node with nothing but white space gives '' and ends it.
      await expect.poll(() => running.application.window.evaluate(atCursor)).toBe('');
      // Adds to the text behind the chosen name, where `fill` would replace both.
      await words().press('/');
      await find('agent-model-tag-option').waitFor();
    },
    'what is attached': async () => {
      await key('Control+a');
      await openMenu('several');
      await press('context-menu-item-add-to-chat');
      await find('agent-attachment-card').waitFor();
    },
    'a dictated message': async () => {
      await press('ask-morly-button');
      await open('new-agent-voice-input', 'voice-waveform')();
    },
    'the models that think': open(
      'ask-morly-button',
      'new-agent-agent-model',
      'new-agent-agent-model-option',
    ),
    'earlier conversations': open(
      'ask-morly-button',
      'new-agent-history-button',
      'new-agent-history-entry',
    ),
  });
});

describe('nothing stops anybody among what was made', () => {
  examine({
    'the history': open('toolbar-history', 'history-item'),
    'a picture that may go': async () => {
      await open('toolbar-history', 'history-item')();
      // Hovering comes before the delete button is used, as for the projects further down.
      await find('history-item').hover();
      await open('history-delete', 'history-delete-question')();
    },
    'the assets': open('toolbar-asset-library', 'asset-tab-style'),
    'a new asset': async () => {
      await openMenu('several');
      await open('context-menu-item-create-asset', 'create-asset-key')();
      await open('create-asset-category-button', 'create-asset-category-style')();
    },
    'a blueprint': async () => {
      await press('group-label');
      await openMenu('first');
      await press('context-menu-item-save-blueprint');
      // The alert tells that saving has come to an end. Only then is the list of blueprints
      // opened.
      await find('alert').waitFor();
      await open('toolbar-blueprint', 'blueprint-use-button')();
    },
    'the name of a blueprint': open('toolbar-blueprint', 'blueprint-rename', 'blueprint-name'),
    'a picture over the whole window': async () => {
      await view('several');
      await find('media-viewer-next').waitFor();
    },
    'the projects': open('topbar-projects', 'project-row'),
    'the accounts of a project': async () => {
      await open('topbar-projects', 'project-row')();
      await find('project-row').hover();
      await press('project-move');
      await running.application.window.getByText('No accounts without access').waitFor();
    },
    'a project that may go': async () => {
      await open('topbar-projects', 'project-row')();
      await find('project-row').hover();
      await open('project-delete', 'project-delete-question')();
    },
    'an empty part of the canvas': async () => {
      // Playwright sends wheel events to the pointer's position, so the pointer has to be over the
      // canvas before it scrolls away from the cards.
      await running.application.window.mouse.move(700, 700);
      await running.application.window.mouse.wheel(0, 9000);
      await find('away-notice').waitFor();
    },
  });
});
