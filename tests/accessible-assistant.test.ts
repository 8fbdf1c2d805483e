/*
 * Drives the assistant's panel into one state after another and gives `examine` a named function
 * for reaching each. `open(...)` returns such a function: it stands alone as an entry, or is
 * called with `()` inside a longer one. The entries share one conversation, so their order
 * matters: the answer needs the agreement that was asked for before it, the rejected step needs
 * the pending deletion, and the edited message is the one that was blocked.
 */
import { beforeAll, describe } from 'vitest';
import { examinePlaces } from './kit/examine-places.ts';
import { examinedCanvas } from './kit/examined-canvas.ts';

const places = examinePlaces();
const { running, find, press, key, open, examine } = places;
const { openMenu, openCanvas } = examinedCanvas(places);

beforeAll(openCanvas, 120_000);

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
      // Sends nothing itself: the agree button is there because the entry before has said
      // 'sandbox:answer'.
      await open('ask-morly-button', 'new-agent-agree')();
      await press('new-agent-agree');
      await running.application.window.getByText('Mind the storm drain.').waitFor();
      // The text can be there before the answer has ended. The send button coming back marks the
      // end, and only then is the text hovered.
      await find('new-agent-send-button').waitFor();
      await running.application.window.getByText('Mind the storm drain.').hover();
    },
    'nodes that are to be deleted': async () => {
      await say('sandbox:delete');
      await find('new-agent-generation-approve').waitFor();
    },
    'a step that was taken': async () => {
      await open('ask-morly-button', 'new-agent-generation-reject')();
      await press('new-agent-generation-reject');
      await find('new-agent-send-button').waitFor();
      await running.application.window.getByRole('button', { name: 'Deleting nodes' }).click();
    },
    'a failure': async () => {
      await say('sandbox:blocked');
      await find('new-agent-error').waitFor();
    },
    'a message that is said anew': async () => {
      await press('ask-morly-button');
      // This message was sent by 'a failure'. It is hovered before its edit button is pressed.
      await running.application.window.getByText('sandbox:blocked').hover();
      await press('agent-edit-message');
      await find('agent-edit-input').waitFor();
    },
    'the models that a message can name': async () => {
      await press('ask-morly-button');
      await words().fill('With /');
      await find('agent-model-tag-option').waitFor();
      await key('Enter');
      // Without this wait the last line could find the old list still open, and pass before the
      // second slash has done anything.
      await find('agent-model-tag-option').waitFor({ state: 'detached' });
      // The cursor moves behind the name only after the name was drawn.
      await running.application.window.waitForTimeout(200);
      // `press` adds a slash to what is written, whereas `fill` would replace it together with the
      // chosen name.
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
