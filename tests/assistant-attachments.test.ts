/*
 * Hands files to the assistant by drop, by paste and from the canvas, and follows them into the
 * message, the picture order and the next project. The tests share one signed-in application and
 * each starts on a new canvas. What is attached can outlive a change of canvas, so a test has to
 * send or remove its attachments, and close the assistant, before the next one opens it again.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { manyPictures } from './fixtures/canvases.ts';
import { drawPictures } from './fixtures/draw-pictures.ts';
import { askShell } from './kit/ask-shell.ts';
import { makeNode } from './kit/make-node.ts';
import { openNewCanvas } from './kit/new-canvas.ts';
import { openProject } from './kit/open-project.ts';
import { runApplication } from './kit/run-application.ts';

const running = runApplication({ isShared: true, isSignedIn: true, hasProviders: true });
const { find } = running;
/**
 * Searches are limited to the form around the message field, so that names shown in the
 * conversation are not taken for attachments.
 */
const attachments = () => find('new-agent-prompt-input').locator('xpath=ancestor::form');
const press = (keys: string) => running.application.window.keyboard.press(keys);

beforeEach(() => openNewCanvas(running.application.window));

/** Drops files on the message field. */
async function drop(...files: { name: string; type: string; bytes: Buffer }[]) {
  // The files travel inside the text of a script, which cannot hold raw bytes, so they are written
  // as base64.
  const given = files.map(({ bytes, ...file }) => ({ ...file, data: bytes.toString('base64') }));
  // File and DataTransfer objects have to be made in the page itself. Fetching a data URL turns
  // the base64 back into bytes, and the event bubbles so that a listener further up can take the
  // drop too.
  await running.application.window.evaluate(`(async () => {
    const dataTransfer = new DataTransfer();
    for (const { name, type, data } of ${JSON.stringify(given)}) {
      const bytes = await (await fetch('data:;base64,' + data)).arrayBuffer();
      dataTransfer.items.add(new File([bytes], name, { type }));
    }
    const event = new DragEvent('drop', { bubbles: true, cancelable: true, dataTransfer });
    document.querySelector('[data-testid="new-agent-prompt-input"]').dispatchEvent(event);
  })()`);
}

async function readPhoto() {
  const { folder } = running.profile;
  const [picture] = manyPictures(1);
  await drawPictures(folder, [picture!]);
  // The address of the picture becomes a path in the profile: the leading '/library/' is cut off
  // and the rest is joined to the folder. drawPictures has to run first, because it puts the file
  // there.
  const bytes = readFileSync(join(folder, picture!.resultUrl!.replace('/library/', '')));
  return { name: 'Rex.png', type: 'image/png', bytes };
}

test('a photo that is dropped on the assistant goes into the picture that is asked for', async () => {
  const { window } = running.application;
  await press('Control+,');
  await find('api-provider-key-openai').fill('sk-own-secret-4321');
  await press('Enter');
  // The key is shown by its last four characters. Waiting for them makes sure that it has been
  // taken before the dialog closes.
  await find('api-provider-connection-openai').getByText('••••4321').waitFor();
  await find('api-provider-close').click();

  await find('ask-morly-button').click();
  await drop(await readPhoto());
  await attachments().getByText('Rex.png').waitFor();
  await find('new-agent-prompt-input').click();
  // The text ends with a slash and the start of a model name, which opens the list that the next
  // line chooses from.
  await window.keyboard.type('Put him on a beach, sandbox:from-attachment with /gpt');
  await find('agent-model-tag-option').getByText('GPT Image 2', { exact: true }).click();
  await press('Enter');
  // This consent is given once. The later tests send their messages in the same application
  // without it.
  await find('new-agent-agree').click();
  await find('new-agent-generation-approve').click();
  await window.getByRole('log').getByText('Your picture is ready.').waitFor();

  const orders = await running.providers.requests('POST /openai/v1/images/edits');
  // One order was sent, it was answered with 200, and it carried one file, which is the photo.
  expect(orders.map(({ status, notes }) => [status, notes.files.length])).toEqual([[200, 1]]);
  // The photo is a card now, as if it had been dropped on the canvas.
  const photo = find('canvas-node').filter({ has: window.getByAltText('Uploaded') });
  await photo.waitFor();
  await photo.click();
  await find('new-agent-selected-nodes-tab').waitFor();
  await find('new-agent-close').click();
});

test('what is pasted into the conversation goes into the next message, and not onto the canvas', async () => {
  const { window } = running.application;
  await find('ask-morly-button').click();
  const { bytes } = await readPhoto();
  const imageDataUrl = `data:image/png;base64,${bytes.toString('base64')}`;
  // The click takes the focus out of the message field. The paste then has to find its own way
  // there, which the wait for the focused field confirms.
  await window.getByRole('log').click();
  await askShell(window, 'write-clipboard', { text: 'Rain on the harbour.' });
  await press('Control+v');
  await window.locator('[data-testid="new-agent-prompt-input"]:focus').waitFor();
  expect(await find('new-agent-prompt-input').innerText()).toBe('Rain on the harbour.');
  await askShell(window, 'write-clipboard', { imageDataUrl });
  await press('Control+v');
  await attachments().getByTestId('agent-attachment-card').waitFor();
  // Counted only after the attachment has appeared, when a card made by the same paste would be
  // there as well.
  expect(await find('canvas-node').count()).toBe(0);
  // A picture stays attached when another canvas is opened, as the last test shows. It is removed
  // here, and the text cleared, so that neither reaches the next test.
  await attachments().getByTestId('agent-attachment-remove').click();
  await find('new-agent-prompt-input').fill('');
  await find('new-agent-close').click();
});

test('whoever attaches files by keyboard hears it, and which one each button removes', async () => {
  const { window } = running.application;
  await find('ask-morly-button').click();
  const photo = await readPhoto();
  // The same photo is dropped twice, and both copies count: the news speaks of three attachments.
  await drop(photo, photo, { ...photo, name: 'Bella.png' });
  await find('spoken-news').getByText('3 attachments are added').waitFor();
  const remove = attachments().getByTestId('agent-attachment-remove');
  // A double click must remove one file, not two. The list goes from Rex, Rex, Bella to Rex,
  // Bella, and the first Enter leaves Bella alone.
  await remove.first().dblclick();
  expect(await remove.count()).toBe(2);
  await remove.first().press('Enter');
  // A second press removes nothing else.
  await press('Enter');
  // Tab reaches the one button that is left. Its description has to name the file that it would
  // remove.
  await press('Tab');
  const focused = 'document.activeElement.ariaDescription';
  await expect.poll(() => window.evaluate(focused)).toBe('Bella.png');
  await press('Enter');
  await expect.poll(() => remove.count()).toBe(0);
  await find('new-agent-close').click();
});

test('what was too much for the assistant stays in sight above its steps', async () => {
  const { window } = running.application;
  await find('ask-morly-button').click();
  const bytes = Buffer.from('Rain on the harbour.');
  // Thirteen files, numbered 0 to 12, are one more than the assistant takes, so that the note
  // about the first 12 of 13 appears.
  const scenes = Array.from({ length: 13 }, (_, scene) => `scene ${scene}.md`);
  await drop(...scenes.map((name) => ({ name, type: 'text/markdown', bytes })));
  // Waits for the last file, so that the message is not sent while some are still being read.
  await attachments().getByText(scenes.at(-1)!).waitFor();
  await find('new-agent-prompt-input').fill('sandbox:one-picture');
  await press('Enter');
  await find('new-agent-generation-approve').click();
  await window.getByRole('log').getByText('Your picture is ready.').waitFor();
  const topOf = async (words: string) =>
    (await window.getByRole('log').getByText(words).boundingBox())!.y;
  // A line that is cut off from the list lies behind its title.
  expect(await topOf('the first 12 of 13')).toBeGreaterThan((await topOf('Agent progress')) + 10);
  await find('new-agent-close').click();
});

test('an attached text reaches the assistant with its words, and documents stay with their project', async () => {
  const { window } = running.application;
  const scene = { prompt: 'Anna waits in the rain.', textMode: 'editing' } as const;
  const nodes = [makeNode('scene', 'Text', scene), makeNode('link', 'Link', { x: 900 })];
  await openProject(window, running.profile, { title: 'Rain', nodes });
  // Selects both nodes, so the menu opened on the first card adds the whole selection to the
  // conversation.
  await press('Control+a');
  await find('canvas-node-card')
    .first()
    .click({ button: 'right', position: { x: 40, y: 30 } });
  await find('context-menu-item-add-to-chat').click();
  await find('new-agent-prompt-input').fill('sandbox:recall');
  await press('Enter');
  const heard = () => window.getByRole('log').innerText();
  // The dot does not match a line break, so the id and the words of the node must stand on the
  // same line.
  await expect.poll(heard).toMatch(/nodeId: scene\..* text: "Anna waits in the rain\."/);

  // The send button is back once the answer is complete, and only then are new files dropped.
  await find('new-agent-send-button').waitFor();
  await drop(await readPhoto(), {
    name: 'scene.md',
    type: 'text/markdown',
    bytes: Buffer.from('Rain on the harbour.'),
  });
  const attached = () => attachments().getByTestId('agent-attachment-card').allInnerTexts();
  // The photo was dropped first, yet the document is listed before it.
  await expect.poll(attached).toEqual(['scene.md', 'Rex.png']);
  await find('new-agent-close').click();
  await openNewCanvas(window);
  await find('ask-morly-button').click();
  // In another project the document is gone, while the photo is still attached.
  await expect.poll(attached).toEqual(['Rex.png']);
});
