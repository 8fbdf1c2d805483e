/*
 * Puts one running application through the ways in which work can get lost: killed processes,
 * files changed from outside, and damaged, unreadable or missing folders. The tests share
 * `running`, whose `application` is replaced at each restart, so a window taken before a restart
 * is of no use after it. Every test begins with an empty project folder, which lets it take the
 * first project file as its own. Files on disk show what was kept, and the gateway's counts show
 * what was ordered.
 */
import { existsSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { drawPictures } from './fixtures/draw-pictures.ts';
import { picturePath } from './fixtures/pictures.ts';
import { addCard } from './kit/add-card.ts';
import { startApplication, submissions } from './kit/application.ts';
import { childrenOf } from './kit/children-of.ts';
import { countRequests } from './kit/count-requests.ts';
import { draftedText } from './kit/drafted-text.ts';
import { holdAnswers } from './kit/hold-answers.ts';
import { openNewCanvas } from './kit/new-canvas.ts';
import { runApplication } from './kit/run-application.ts';

const running = runApplication({ isShared: true, isSignedIn: true });

/**
 * A function, because the profile is read at the time of the call and not while the file loads.
 */
const workflows = () => join(running.profile.libraryDir, 'workflows');
const projectFiles = () => readdirSync(workflows()).filter((name) => name.endsWith('.json'));

// Each test starts without projects.
beforeEach(async () => {
  // The new canvas comes before the deletion, so the window doesn't go on working on a project
  // whose file has just been removed.
  await openNewCanvas(running.application.window);
  for (const name of readdirSync(workflows())) rmSync(join(workflows(), name), { recursive: true });
});

/**
 * Ends the application without a chance to save and starts it on the same profile. It replaces
 * `running.application`, so callers must fetch the window again.
 */
async function killAndStart() {
  await running.application.stop('SIGKILL');
  running.application = await startApplication(running.profile);
  await running.application.window.getByTestId('canvas').waitFor();
}

async function describe(words: string) {
  const { window } = running.application;
  await addCard(window, { y: 260, prompt: words });
}

/**
 * The card must be selected before its prompt can be read. The words may be restored a moment
 * later, hence the polling.
 */
async function expectPrompt(words: string) {
  const { window } = running.application;
  await window.getByTestId('canvas-node-card').click();
  await expect.poll(() => window.getByTestId('node-prompt-input').inputValue()).toBe(words);
}

test('a killed window comes back with its words, and asks again what it had asked', async () => {
  await describe('A fox in the snow');
  // Killing is fair only once the draft has been written down; the kill itself leaves no time for
  // it.
  await expect.poll(() => draftedText(running.profile)).toContain('A fox in the snow');
  await killAndStart();
  await expectPrompt('A fox in the snow');
  // A function, so that it looks in the window of the current application even after another
  // restart.
  const state = () => running.application.window.getByTestId('topbar-save-state');
  await state().getByText('Saved').waitFor();

  const [name = ''] = projectFiles();
  const project = JSON.parse(readFileSync(join(workflows(), name), 'utf8'));
  const nodes = [{ ...project.nodes[0], prompt: 'A fox at dawn' }];
  // Plays another computer that saved first. If the window knows revision 3, the file now has
  // revision 4 and other words, so the window's next save must notice the difference.
  const theirs = { ...project, nodes, revision: project.revision + 1 };
  writeFileSync(join(workflows(), name), JSON.stringify(theirs));
  await running.application.window.getByTestId('node-prompt-input').fill('A fox at night');
  const trouble = () => running.application.window.getByTestId('save-trouble');
  await trouble().getByText('changed elsewhere').waitFor();
  // Both the conflict and the words that could not be saved have to outlive this kill.
  await killAndStart();
  await trouble().getByText('changed elsewhere').waitFor();
  await expectPrompt('A fox at night');
  await running.application.window.getByTestId('save-trouble-copy').click();
  await trouble().waitFor({ state: 'detached' });
  // The copy is a second project beside the first, whose file must still hold exactly what the
  // other computer wrote.
  expect(projectFiles()).toHaveLength(2);
  expect(JSON.parse(readFileSync(join(workflows(), name), 'utf8'))).toEqual(theirs);
});

test('the project that was opened last is open again, even if the power fails at once', async () => {
  const { window } = running.application;
  // The fox is saved first and the heron second. Opening the fox again afterwards makes the
  // project opened last differ from the one written last.
  for (const words of ['A fox in the snow', 'A heron by the sea']) {
    await openNewCanvas(window);
    await describe(words);
    await window.getByTestId('topbar-save-state').getByText('Saved').waitFor();
  }
  await window.getByTestId('topbar-projects').click();
  // The list begins with the newest project, so its last row is the fox.
  await window.getByTestId('project-row').last().getByRole('button').first().click();
  await expectPrompt('A fox in the snow');
  // A browser that ends by itself would still write down what it remembers.
  const browser = childrenOf(running.application.process.pid).find(
    ({ command }) => command.includes('--remote-debugging') && !command.includes('--type='),
  );
  process.kill(browser?.pid as number, 'SIGKILL');
  await killAndStart();
  await expectPrompt('A fox in the snow');
});

test('what was written just before the window closed is there again, and what another computer has made since is not paid again', async () => {
  await describe('A fox in the snow');
  // No wait for "Saved" comes before this, so closing must keep the words.
  await running.application.stop();
  running.application = await startApplication(running.profile);
  await expectPrompt('A fox in the snow');

  const { window } = running.application;
  await window.getByTestId('topbar-save-state').getByText('Saved').waitFor();
  const [name = ''] = projectFiles();
  const project = JSON.parse(readFileSync(join(workflows(), name), 'utf8'));
  const [fox] = project.nodes;
  // Another computer has finished this card: same project, one revision further, with a picture.
  // The picture is drawn before the project file refers to it.
  const nodes = [{ ...fox, status: 'success', resultUrl: picturePath('lake', 600, 400) }];
  await drawPictures(running.profile.libraryDir, nodes);
  const newer = { ...project, nodes, revision: project.revision + 1 };
  writeFileSync(join(workflows(), name), JSON.stringify(newer));
  // One click brings the window to the front and presses the button.
  await window.evaluate(`
    window.dispatchEvent(new Event('focus'));
    document.querySelector('[data-testid="node-generate-button"]').click();
  `);
  // The window must refuse to order from its outdated card. The second click finds the conflict
  // still open, and taking the newer project then brings the picture that already exists.
  await window.getByTestId('alert').getByText('before you generate').waitFor();
  await window.getByTestId('node-generate-button').click();
  await window.getByTestId('save-trouble-reload').click();
  await window.getByRole('img', { name: 'Generated' }).waitFor();
  // Two clicks on the button, yet no order has reached the gateway.
  expect(await submissions(running.profile, 'A fox in the snow')).toBe(0);
});

test('a damaged project says so in the list, which fills up again after deletions', async () => {
  const { window } = running.application;
  for (let index = 1; index <= 9; index += 1) {
    // The day follows the number, so Project 9 is the newest and Project 1 the oldest.
    const updatedAt = `2026-01-0${index}T00:00:00.000Z`;
    const text = JSON.stringify({ title: `Project ${index}`, updatedAt, nodes: [] }, null, 2);
    // Cutting nine characters off the indented text ends it at `"nod`, within the name of the last
    // field. It no longer parses, but the title and the date before it are intact, so the list can
    // still name the project.
    writeFileSync(join(workflows(), `${index}.json`), index === 9 ? text.slice(0, -9) : text);
  }
  await window.getByTestId('topbar-projects').click();
  const rows = window.getByTestId('project-row');
  const damaged = rows.filter({ hasText: 'Damaged' });
  await damaged.getByText('Project 9').waitFor();
  for (const index of [8, 7, 6, 5, 4]) {
    // Waiting for the row to go before the next deletion keeps the list from moving under the
    // pointer.
    const row = rows.filter({ has: window.getByTitle(`Project ${index}`) });
    await row.hover();
    await row.getByTestId('project-delete').click();
    await window.getByTestId('project-delete-confirm').click();
    await row.waitFor({ state: 'detached' });
  }
  // Five deletions leave the projects 9, 3, 2 and 1, so the list must now reach down to the
  // oldest.
  await rows.getByTitle('Project 1').waitFor();
  await damaged.getByTitle('Project 9').click();
  await window.getByTestId('alert').getByText('The file of this project is damaged').waitFor();
  // Opening a damaged project must leave its file where it is.
  expect(projectFiles()).toContain('9.json');
});

test('a library that can’t be read isn’t shown as an empty one', async () => {
  const { window } = running.application;
  const folders = ['workflows', 'images', 'blueprints', 'assets'].map((name) =>
    join(running.profile.libraryDir, name),
  );
  for (const folder of folders) {
    renameSync(folder, `${folder}-away`);
    // An empty file in place of the folder makes reading it fail with another error than a missing
    // folder would, so it can't pass for a library without content.
    writeFileSync(folder, '');
  }
  await window.getByTestId('topbar-projects').click();
  await window.getByText('Your projects could not be read.').waitFor();
  for (const [panel, words] of [
    ['blueprint', 'Your blueprints could not be read.'],
    ['asset-library', 'Your assets could not be read.'],
    ['history', 'Your images could not be read.'],
  ] as const) {
    await window.getByTestId(`toolbar-${panel}`).click();
    await window.getByText(words).waitFor();
  }

  for (const folder of folders) {
    // The file has to go first, since a folder can't be renamed onto it.
    rmSync(folder);
    renameSync(`${folder}-away`, folder);
  }
  // The history was opened last and is still showing its error, so it can read again in place. Its
  // message now tells an empty list from an unreadable one.
  await window.getByTestId('history-items').getByTestId('read-list-again').click();
  await window.getByText('No images found').waitFor();
  await window.getByTestId('history-close').click();
});

test('a library that was moved away is not begun anew: words and a paid picture wait for it', async () => {
  const { application, profile } = running;
  const { window } = application;
  const library = profile.libraryDir;
  const order = 'POST /v1/images/generations';
  // Holds back the picture until the library is gone. The function it returns lets the answer
  // through.
  const answer = await holdAnswers(profile.gateway, order);
  await describe('A fox by the sea');
  await window.getByTestId('node-generate-button').click();
  // An absolute count, which relies on the tests before this one having sent no order of this
  // kind.
  await expect.poll(() => countRequests(profile.gateway, order)).toBe(1);
  await window.getByTestId('topbar-save-state').getByText('Saved').waitFor();

  // The project is saved and the order is out. When the answer comes, the paid picture has nowhere
  // to go and must wait.
  renameSync(library, `${library}-away`);
  await answer();
  await window.getByTestId('generation-loader').getByText('Waiting for the disk').waitFor();
  await window.getByTestId('topbar-title').dblclick();
  await window.getByTestId('topbar-title-input').fill('By the sea');
  await window.getByTestId('toolbar-history').click();
  await window.getByText('Your images could not be read.').waitFor();
  await window.getByTestId('save-trouble').getByText('put the folder back').waitFor();
  const processes = childrenOf(application.process.pid);
  const backend = processes.find(({ command }) => command.includes('server/index'));
  // Kills the backend alone, while the window stays open. Its restart is the moment when a new
  // library might be begun.
  process.kill(backend?.pid as number, 'SIGKILL');
  // The check for the folder means something only after the restart has been tried, so the log is
  // awaited first.
  await expect.poll(application.log).toContain('[Backend] restart failed');
  expect(existsSync(library)).toBe(false);

  renameSync(`${library}-away`, library);
  // Nobody presses anything after the folder is back: the new title and the waiting picture must
  // be written without help.
  await window.getByTestId('save-trouble').waitFor({ state: 'detached' });
  await window.getByRole('img', { name: 'Generated' }).waitFor();
  const [name = ''] = projectFiles();
  expect(readFileSync(join(workflows(), name), 'utf8')).toContain('By the sea');

  await window.getByTestId('history-close').click();
  const answerAgain = await holdAnswers(profile.gateway, order);
  await window.getByTestId('node-generate-button').click();
  await expect.poll(() => countRequests(profile.gateway, order)).toBe(2);
  await window.getByTestId('topbar-save-state').getByText('Saved').waitFor();
  // The settings are opened before saving fails, so the alert is looked for inside them and not on
  // the canvas behind.
  await window.getByTestId('account-button').click();
  renameSync(workflows(), `${workflows()}-away`);
  writeFileSync(workflows(), '');
  await answerAgain();
  const settings = window.getByTestId('settings');
  await settings.getByTestId('alert').getByText('Your canvas could not be saved.').waitFor();
  // Puts the folder back and closes the settings, which leaves the shared application usable
  // again.
  rmSync(workflows());
  renameSync(`${workflows()}-away`, workflows());
  await window.keyboard.press('Escape');
});
