/*
 * Runs the whole application with sandboxed cloud and gateway services and checks what the AI
 * image tools leave in the editor, in the library and on the account. A use is reserved in the
 * cloud, the edit goes to the gateway, and a reservation that led to nothing is released, so
 * reservations less releases are what was paid. The tests share one application and library;
 * requests are therefore counted from each test's start, and a restart replaces the application
 * that the helpers look up on every call.
 */
import { join } from 'node:path';
import sharp from 'sharp';
import { beforeEach, expect, test } from 'vitest';
import { picturePath } from './fixtures/pictures.ts';
import { addCard } from './kit/add-card.ts';
import { startApplication } from './kit/application.ts';
import { askShell } from './kit/ask-shell.ts';
import { findBarriers } from './kit/axe.ts';
import { countRequests } from './kit/count-requests.ts';
import { holdAnswers } from './kit/hold-answers.ts';
import { makeNode } from './kit/make-node.ts';
import { openNewCanvas } from './kit/new-canvas.ts';
import { pasteNodes } from './kit/paste-nodes.ts';
import { runApplication } from './kit/run-application.ts';

const running = runApplication({ isShared: true, isSignedIn: true });
beforeEach(async () => {
  await openNewCanvas(running.application.window);
  // Count subtracts what is stored here, so it must be empty while the new starting points are
  // taken. With 7 requests so far, 7 is stored, and 9 later count as 2; an old 4 left in place
  // would store 3 instead.
  earlier.clear();
  const routes = [
    ['gateway', EDIT],
    ['cloud', RESERVE],
    ['cloud', RELEASE],
  ] as const;
  for (const [service, route] of routes) earlier.set(route, await count(service, route));
});

const find = (name: string) => running.application.window.getByTestId(`image-edit-${name}`);
const isOffered = (name: string) => find(name).isEnabled();

/**
 * The shell answers with a bare list or with a page that has it under assets. The tests take the
 * first entry for the newest.
 */
const history = async () => {
  const page = await askShell(running.application.window, 'list-media-history', { type: 'images' });
  return Array.isArray(page) ? page : page.assets;
};

/**
 * Takes a plain name, a path or a URL with a query: images/fox.png?v=2 leads to fox.png in the
 * library's image folder.
 */
const openPicture = (name: string) =>
  sharp(join(running.profile.libraryDir, 'images', name.split('/').at(-1)!.split('?')[0]!));

const EDIT = 'POST /v1/images/edits';
const RESERVE = 'POST /managed/usage/reservations';
const RELEASE = 'POST /managed/usage/reservations/:id/release';

const misbehave = (fault: object) =>
  fetch(`${running.profile.gateway.url}/sandbox/faults`, {
    method: 'POST',
    body: JSON.stringify({ route: EDIT, ...fault }),
  });

/** How many requests were made before the test. */
const earlier = new Map<string, number>();

/** How many requests the test has led to. */
const count = async (service: 'cloud' | 'gateway', route: string) =>
  (await countRequests(running.profile[service], route)) - (earlier.get(route) ?? 0);

/**
 * A kill gives the application no chance to save on its way out, so what is found afterwards had
 * been stored before.
 */
async function restart() {
  await running.application.stop('SIGKILL');
  running.application = await startApplication(running.profile);
}

test('a generated picture is enlarged, taken back, cut out and saved for good', async () => {
  const { window } = running.application;
  await addCard(window, { prompt: 'A fox in the snow' });
  await window.getByTestId('node-generate-button').click();
  // Looks the window up anew, since it is used again after the restart, when the window above is
  // gone.
  const shown = () =>
    running.application.window.getByTestId('canvas-node').getByRole('img', { name: 'Generated' });
  await shown().waitFor();
  await window.getByTestId('canvas-node').click({ button: 'right' });
  await window.getByTestId('context-menu-item-edit').click();

  for (const tool of ['remove-background', 'outpaint', 'upscale']) {
    await find(`tool-${tool}`).click();
    await find(`${tool}-controls`).getByText('Your Morlavex account pays for it.').waitFor();
  }
  // Held back until answer is called, so that the editor can be observed while it waits.
  const answer = await holdAnswers(running.profile.gateway, EDIT);
  await find('apply-upscale').click();
  await expect.poll(() => count('gateway', EDIT)).toBe(1);
  // Whoever waits for it by keys stays where they are.
  await window.locator('[data-testid="image-edit-apply-upscale"]:focus').waitFor();
  expect(await isOffered('apply-upscale')).toBe(false);
  await answer();
  const result = () => find('upscale-upscaled').getAttribute('aria-label');
  await expect.poll(result).toMatch(/^Crisp upscale\./);
  // An enlarged picture is not offered the same enlargement again; undoing it brings the offer
  // back.
  expect(await isOffered('apply-upscale')).toBe(false);
  expect(await findBarriers(window)).toEqual([]);
  await find('undo').click();
  await expect.poll(() => isOffered('apply-upscale')).toBe(true);
  expect(await result()).toMatch(/^Original\./);
  await find('redo').click();
  await expect.poll(result).toMatch(/^Crisp upscale\./);
  await find('undo').click();

  await find('tool-remove-background').click();
  await find('apply-remove-background').click();
  await expect.poll(() => isOffered('accept')).toBe(true);
  expect(await isOffered('apply-remove-background')).toBe(false);
  await find('save-options').click();
  await find('save-overwrite').click();
  await find('modal').waitFor({ state: 'detached' });

  const [saved] = await history();
  expect(saved?.prompt).toBe('A fox in the snow');
  // Transparent pixels in the file prove that the cut-out itself was saved.
  expect((await openPicture(saved!.filename).stats()).isOpaque).toBe(false);
  const source = () => shown().getAttribute('src');
  await expect.poll(source).toContain(saved?.id);
  // The kill comes next, and a canvas not yet stored would lose the new source.
  await window.getByTestId('topbar-save-state').getByText('Saved').waitFor();
  await restart();
  await expect.poll(source).toContain(saved?.id);
});

test('a refused extension costs nothing, and one that came is there after the editor was killed', async () => {
  const { window } = running.application;
  const resultUrls = ['lake', 'boat'].map((name) => picturePath(name, 600, 400));
  const [resultUrl] = resultUrls;
  await pasteNodes(
    running,
    makeNode('pictures', 'Image', { status: 'success', resultUrl, resultUrls, carouselIndex: 0 }),
  );
  await window.getByTestId('canvas-node').dblclick();
  // Moves from the lake to the boat, so the edit starts from a picture that isn't the card's
  // first.
  await window.getByTestId('media-viewer-next').click();
  await window.getByTestId('media-viewer-edit').click();
  await find('tool-outpaint').click();
  await find('outpaint-aspect-toggle').click();
  await find('outpaint-aspect-1-1').click();

  await misbehave({ status: 503 });
  await find('apply-outpaint').click();
  await find('error').getByText('AI image tools are temporarily unavailable.').waitFor();
  expect(await isOffered('apply-outpaint')).toBe(true);

  const prompt = () => find('outpaint-prompt').inputValue();
  await find('outpaint-prompt').press('End');
  await window.keyboard.type(' Add a boat');
  const words = await prompt();
  await find('polish-outpaint-prompt').click();
  await expect.poll(prompt).toMatch(/^Extend this image .* depth of field$/);
  // The polishing is one step in the field's own history, apart from the words typed before it.
  await find('outpaint-prompt').press('Control+z');
  expect(await prompt()).toBe(words);
  await find('outpaint-prompt').press('Control+Shift+z');
  expect(await prompt()).toMatch(/depth of field$/);
  const before = (await history()).length;
  await find('apply-outpaint').click();
  // The result enters the library before anybody accepts it, which is why it survives the kill of
  // the open editor.
  await expect.poll(async () => (await history()).length).toBe(before + 1);
  await restart();
  const [extended] = await history();
  expect(extended?.prompt).toMatch(/^Extend this image/);
  expect(await openPicture(extended!.filename).metadata()).toMatchObject({
    width: 600,
    height: 600,
  });

  // Two reserved and one released leave a single use: the refusal was given back and the second
  // attempt was kept.
  expect(await count('cloud', RESERVE)).toBe(2);
  expect(await count('cloud', RELEASE)).toBe(1);
});

test('an edit whose application was killed before the answer costs one use when it is ordered again', async () => {
  const resultUrl = picturePath('lake', 600, 400);
  await pasteNodes(running, makeNode('picture', 'Image', { status: 'success', resultUrl }));
  await running.application.window.getByTestId('topbar-save-state').getByText('Saved').waitFor();
  async function upscale() {
    const { window } = running.application;
    await window.getByTestId('canvas-node').click({ button: 'right' });
    await window.getByTestId('context-menu-item-edit').click();
    await find('tool-upscale').click();
    await find('apply-upscale').click();
  }
  // The order reaches the gateway and gets no answer, so the kill finds it pending.
  await misbehave({ stall: true });
  await upscale();
  await expect.poll(() => count('gateway', EDIT)).toBe(1);
  await restart();
  // Nothing is pressed after the restart: the abandoned reservation is given back without it.
  await expect.poll(() => count('cloud', RELEASE)).toBe(1);

  await upscale();
  const result = () => find('upscale-upscaled').getAttribute('aria-label');
  await expect.poll(result).toMatch(/^Crisp upscale\./);
  expect(await count('cloud', RESERVE)).toBe(2);
  expect(await count('cloud', RELEASE)).toBe(1);
  await find('accept').click();
  await find('modal').waitFor({ state: 'detached' });
});

test('an upscaled picture keeps its full size, also without its background, and an extended one its shape', async () => {
  const { window } = running.application;
  const resultUrl = picturePath('lake', 1200, 800);
  await pasteNodes(running, makeNode('picture', 'Image', { status: 'success', resultUrl }));
  async function edit(...tools: string[]) {
    // Accepting adds a card, so the last one carries the result of the edit before.
    await window.getByTestId('canvas-node').last().click({ button: 'right' });
    await window.getByTestId('context-menu-item-edit').click();
    for (const tool of tools) {
      await find(`tool-${tool}`).click();
      await expect.poll(() => isOffered(`apply-${tool}`)).toBe(true);
      await find(`apply-${tool}`).click();
      await expect.poll(() => isOffered('accept')).toBe(true);
    }
    await find('accept').click();
    await find('modal').waitFor({ state: 'detached' });
    const [saved] = await history();
    return openPicture(saved!.filename).metadata();
  }
  const upscaled = { width: 2400, height: 1600 };
  expect(await edit('upscale')).toMatchObject(upscaled);
  // Once it is accepted, it is a picture like any other.
  expect(await edit('remove-background')).toMatchObject(upscaled);
  // No shape is chosen, so the editor's own proposal of 16:9 applies. One decimal allows 0.05
  // around 1.78.
  const { width, height } = await edit('outpaint');
  expect(width).toBeGreaterThan(1000);
  expect(width / height).toBeCloseTo(16 / 9, 1);
});
