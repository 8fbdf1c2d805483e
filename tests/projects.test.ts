/*
 * Drives the running application through its window, as a user would, and checks what happens to
 * projects and nodes. The tests share one application, and the second and third do not sign up:
 * they go on with the session the first one left, and the third also with the canvas of the
 * second. So their order matters, and locators have to tell new nodes from those already there.
 * Where the window cannot do something itself, the tests reach around it: the shell fills the
 * clipboard, the gateway takes a fault, and a file answers the save dialog.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { addCard } from './kit/add-card.ts';
import { signUp } from './kit/application.ts';
import { askShell } from './kit/ask-shell.ts';
import { signUpAnew } from './kit/new-account.ts';
import { openNewCanvas } from './kit/new-canvas.ts';
import { pressAtOnce } from './kit/press-at-once.ts';
import { runApplication } from './kit/run-application.ts';

const running = runApplication({
  isShared: true,
  prepare: ({ env, folder }) => {
    // The path is fixed before the application starts, but the file comes later: the clipboard
    // test writes the answer for the save dialog to the name dialogs in the profile folder. Both
    // places must use the same name.
    env.MORLAVEX_SANDBOX_DIALOGS = join(folder, 'dialogs');
  },
});

/** As another program does it. */
const putOnClipboard = (content: Record<string, string>) =>
  askShell(running.application.window, 'write-clipboard', content);

test('projects are renamed, opened again and deleted, and signing out loses nothing', async () => {
  const { window } = running.application;
  const title = window.getByTestId('topbar-title');
  const prompt = window.getByTestId('node-prompt-input');
  // The composing Escape has to be dispatched by hand, since a plain key press cannot carry
  // isComposing. If the field took it for a cancel, the new name would be lost, and the later
  // waits for Lanterns and Foxes would fail.
  const rename = async (name: string) => {
    await title.dblclick();
    const field = window.getByTestId('topbar-title-input');
    await field.fill(name);
    // In Japanese, this key takes back a word, not the whole name.
    await field.dispatchEvent('keydown', { key: 'Escape', isComposing: true });
    await field.press('Enter');
  };
  const describe = async (words: string) => {
    await addCard(window, { y: 260 });
    await prompt.fill(words);
  };
  // A name given as a string matches parts of a button's name too, so the projects in this test
  // need names that do not contain each other.
  const project = (name: string) =>
    window.getByTestId('project-row').filter({ has: window.getByRole('button', { name }) });

  await signUp(window);
  await rename('Lanterns');
  await describe('A lantern on the lake');
  // Nothing waits for a save between typing and leaving. The words about the lantern are looked up
  // again further down, so switching projects has to keep them by itself.
  await openNewCanvas(window);

  await rename('Foxes');
  await describe('A fox in the snow');
  await window.getByTestId('account-button').click();
  // Signing out follows directly on the typing as well, and the prompt about the fox is the proof
  // that the last words were still stored.
  await window.getByTestId('sign-out').click();
  await window.getByRole('button', { name: /create an account/i }).waitFor();
  // These have to be the credentials signUp registered at the start; the test returns to that
  // account and expects Foxes, the project it left, to be open.
  await window.getByLabel('Email').fill('ada@example.com');
  await window.getByLabel('Password').fill('lovelace');
  await window.getByTestId('sign-in-submit').click();
  await title.getByText('Foxes').waitFor();
  await window.getByTestId('canvas-node-card').click();
  await expect.poll(() => prompt.inputValue()).toBe('A fox in the snow');
  // The stalled answer keeps the generation unfinished for the rest of the test. Without it the
  // picture could be ready early, and the question about deleting Foxes would not mention a
  // running generation.
  await fetch(`${running.profile.gateway.url}/sandbox/faults`, {
    method: 'POST',
    body: JSON.stringify({ route: 'POST /v1/images/generations', stall: true }),
  });
  await window.getByTestId('node-generate-button').click();
  // The project may be left only once the generation has started, or it would not be counted
  // later.
  await window.getByTestId('node-status').getByText('Generating').waitFor();

  // Also before the projects are there.
  await window.getByTestId('topbar-projects').focus();
  await pressAtOnce(window, 'Enter', 'ArrowDown', 'ArrowDown', 'Enter');
  await title.getByText('Lanterns').waitFor();
  await window.getByTestId('canvas-node-card').click();
  await expect.poll(() => prompt.inputValue()).toBe('A lantern on the lake');

  await window.getByTestId('topbar-projects').click();
  await project('Foxes').getByTitle('Foxes').focus();
  // Two clicks on the bin are no answer, nor is a key that was meant for it.
  await project('Foxes').getByTestId('project-delete').dblclick();
  const question = window.getByRole('alertdialog', { name: 'Delete “Foxes”?' });
  await question.getByText('1 generation in it isn’t finished. It may still be charged.').waitFor();
  await window.keyboard.press('Enter');
  // The row must still be there after the double click and the Enter, so neither of them has
  // deleted the project. The deletion then starts afresh and is confirmed with its own button.
  await project('Foxes').getByTitle('Foxes').focus();
  await project('Foxes').getByTestId('project-delete').click();
  await window.getByTestId('project-delete-confirm').click();
  await window.getByTestId('project-row').getByTitle('Foxes').waitFor({ state: 'detached' });
  // Whoever presses Enter twice opens no other project.
  await project('Lanterns').locator('[data-testid="project-delete"]:focus').press('Enter');
  // Lanterns is the last project and also the open one. Deleting it has to empty the list, pass
  // the focus on to the button for a new project, and put an untitled canvas in place of the
  // deleted one.
  await window.getByTestId('project-delete-confirm').click();
  await window.getByText('No recent projects').waitFor();
  await window.locator('[data-testid="projects-new"]:focus').waitFor();
  await title.getByText('Untitled Canvas').waitFor();
  await window.keyboard.press('Escape');
});

test('a text and the picture made from it are copied into another project', async () => {
  const { window } = running.application;
  const nodes = window.getByTestId('canvas-node');
  // Reads the ids as they are at that moment, without waiting for nodes to appear. That is why the
  // callers first wait for the picture or poll.
  const idsOf = () =>
    nodes.evaluateAll((cards: { dataset: { nodeId: string } }[]) =>
      cards.map(({ dataset }) => dataset.nodeId).sort(),
    );
  await openNewCanvas(window);
  await addCard(window, { type: 'text' });
  await window.getByTestId('text-node-write-content').click();
  // The less-than sign would be damaged if the clipboard content were read as markup somewhere on
  // the way; the copy has to show the same words.
  await window.getByTestId('text-node-input').fill('A fox < a wolf');
  await window.getByTestId('node-connector-right').click();
  await window.getByTestId('context-menu-item-image-node').click();
  await window.getByTestId('node-generate-button').click();
  const picture = window.getByRole('img', { name: 'Generated' });
  await picture.waitFor();
  const originals = await idsOf();

  // With the focus in a text field, Control+a would mark the words there and not the nodes.
  await window.keyboard.press('Escape');
  await window.keyboard.press('Control+a');
  // Nodes stay what one copies, also after a press on a bar.
  await window.getByTestId('backend-status').click();
  await window.keyboard.press('Control+c');
  await window.getByTestId('topbar-settings').click();
  await window.getByTestId('topbar-settings-save').click();
  await window.getByTestId('topbar-save-state').getByText('Saved').waitFor();
  await window.getByTestId('topbar-settings-new').click();
  // The originals have to be gone before pasting. Otherwise the wait for the picture would be met
  // by the old one, and the ids would be read too early.
  await expect.poll(idsOf).toEqual([]);

  await window.getByTestId('canvas-background').click({ position: { x: 600, y: 500 } });
  await window.keyboard.press('Control+v');
  await picture.waitFor();
  const copies = await idsOf();
  expect(copies).toHaveLength(2);
  // Copies need ids of their own, so none of the two may occur among the originals.
  expect(copies.filter((id) => originals.includes(id))).toEqual([]);
  await expect
    .poll(() => window.getByTestId('text-node-input').inputValue())
    .toBe('A fox < a wolf');
  await expect.poll(() => window.getByTestId('connection-edge').count()).toBe(1);
});

test('what other programs copied becomes nodes, and a picture a file again', async () => {
  const { window } = running.application;
  // The click goes through only if the background itself lies at that point, so the coordinates
  // have to miss the nodes already on the canvas.
  const pasteAt = async (x: number, y: number) => {
    const position = { x, y };
    await window.getByTestId('canvas-background').click({ button: 'right', position });
    await window.getByTestId('context-menu-item-paste').click();
  };
  await putOnClipboard({ text: 'Written elsewhere' });
  await pasteAt(1250, 200);
  const field = window.locator('textarea').filter({ hasText: 'Written elsewhere' });
  await field.waitFor();

  // The middle button moves the canvas; on Linux it would also paste the words that are marked.
  await field.selectText();
  // The first drag goes from 600 to 500 and the second from 600 to 700, so the canvas moves by 100
  // up and 100 down and ends where it began. The position for the next paste relies on that.
  for (const y of [500, 700]) {
    await window.mouse.move(1250, 600);
    await window.mouse.down({ button: 'middle' });
    await window.mouse.move(1250, y, { steps: 4 });
    await window.mouse.up({ button: 'middle' });
  }

  const green = { r: 20, g: 160, b: 90 };
  const create = { width: 320, height: 180, channels: 3, background: green } as const;
  // The odd size of 320 by 180 is checked again on the saved file, which shows that the pasted
  // picture came through with its dimensions.
  const png = await sharp({ create }).png().toBuffer();
  await putOnClipboard({ imageDataUrl: `data:image/png;base64,${png.toString('base64')}` });
  await pasteAt(1250, 800);
  const picture = window.getByAltText('Uploaded');
  await picture.waitFor();
  // Counted only after the picture has arrived, so that a second node with the marked words,
  // pasted by the middle button, would have had time to show up.
  await expect.poll(() => field.count()).toBe(1);

  const filePath = join(running.profile.folder, 'green.png');
  // The answer must lie ready before the menu item is clicked, because the dialog is answered from
  // this file.
  writeFileSync(join(running.profile.folder, 'dialogs'), JSON.stringify({ filePath }));
  await picture.click({ button: 'right' });
  await window.getByTestId('context-menu-item-save-to-device').click();
  // Saving runs on after the click; the message tells that the file is written and can be read.
  await window.getByTestId('alert').getByText(`Saved as ${filePath}`).waitFor();
  const { width, height } = await sharp(filePath).metadata();
  expect([width, height]).toEqual([320, 180]);
});

test('whoever has moved a project hears that deleting it takes it from the other account', async () => {
  const { window } = running.application;
  // Two accounts are needed: the project is made in the second, and the first is there to receive
  // it.
  await signUpAnew(window);
  await signUpAnew(window);
  await addCard(window, { y: 260, type: 'text' });
  await window.keyboard.press('Control+s');
  await window.getByTestId('topbar-save-state').getByText('Saved').waitFor();
  await window.getByTestId('topbar-projects').click();
  await window.getByTestId('project-row').hover();
  await window.getByTestId('project-move').click();
  await window.getByTestId('project-move-account').first().click();
  // Waits until no account is offered any more, so the move is through before the deletion is
  // asked for. The project stays in this list, now shared with the other account, which is what
  // the question must point out.
  await window.getByTestId('project-move-account').first().waitFor({ state: 'detached' });
  await window.getByTestId('project-delete').click();
  const question = window.getByTestId('project-delete-question');
  await question.getByText('also for the other accounts that have access to it').waitFor();
  await window.getByTestId('project-delete-cancel').click();
});
