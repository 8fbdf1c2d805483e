/*
 * Plays the life of a link card in a running application: pasted, typed or dropped, it shows a
 * preview and then becomes a picture or a clip. A small web server supplies the page behind the
 * link, and a shell script takes the place of yt-dlp, so both ends are decided here. The tests
 * share one window and canvas and run in order. Each looks for a single link card, which works
 * because the card before it has been replaced.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { film, record } from '../server/testing/media-samples.ts';
import { serveSmallWeb } from '../server/testing/small-web.ts';
import { addCard } from './kit/add-card.ts';
import { submissions } from './kit/application.ts';
import { askShell } from './kit/ask-shell.ts';
import { runApplication } from './kit/run-application.ts';

const FESTIVAL = 'http://boats.example/festival';

/**
 * Filled by the first hook and read by `prepare`, so that hook is registered above
 * `runApplication`. Turned round, `web.proxy` would be read from undefined.
 */
let web: Awaited<ReturnType<typeof serveSmallWeb>>;
/**
 * Recorded while the file loads, because both the web server and the download folder need the
 * bytes. Writing to `pipe:1` returns them without a file.
 */
const still = record(
  ...film('teal'),
  '-frames:v',
  '1',
  '-c:v',
  'png',
  '-f',
  'image2pipe',
  'pipe:1',
);

/** Downloads a picture, and a clip only for who has logged in. It works in the folder of the download. */
const YT_DLP = `#!/bin/sh
here=$(dirname "$0")
case "$*" in
  *--dump-single-json*) echo '{"title":"Lanterns on the lake"}';;
  *members*) [ -e "$here/logged-in" ] && cp "$here/clip.mp4" . || { echo "ERROR: login required" >&2; exit 1; };;
  *) cp "$here/still.png" .;;
esac
`;

beforeAll(async () => {
  web = await serveSmallWeb({
    [FESTIVAL]: {
      body: '<meta property="og:title" content="The festival"><meta property="og:image" content="/boat.png">',
    },
    'http://boats.example/boat.png': { type: 'image/png', body: still },
  });
});
// The `?` covers a server that failed to start. Without it the hook would add an error of its own
// to the real one.
afterAll(() => web?.close());

const running = runApplication({
  isShared: true,
  isSignedIn: true,
  prepare({ env, folder }) {
    writeFileSync(join(folder, 'still.png'), still);
    record(...film('red'), '-pix_fmt', 'yuv420p', join(folder, 'clip.mp4'));
    // The mode makes the script executable. It finds its files next to itself, so picture, clip
    // and script have to share this folder.
    writeFileSync(join(folder, 'yt-dlp'), YT_DLP, { mode: 0o755 });
    Object.assign(env, { YTDLP_PATH: join(folder, 'yt-dlp'), YTDLP_PROXY: web.proxy });
  },
});
const { find } = running;

test('a pasted link shows what is behind it, and its picture becomes a clip', async () => {
  const { window } = running.application;
  await askShell(window, 'write-clipboard', { text: FESTIVAL });
  await find('canvas-background').click({ button: 'right', position: { x: 300, y: 300 } });
  await find('context-menu-item-paste').click();
  const card = find('link-node-content');
  await card.getByText('The festival').waitFor();
  const preview = card.locator('img');
  // The `img` element exists before its picture has loaded, with a natural width of 0. A width of
  // 64 shows that the picture really arrived.
  await expect
    .poll(() => preview.evaluate((img) => (img as never as { naturalWidth: number }).naturalWidth))
    .toBe(64);
  await expect.poll(() => find('link-url-input').inputValue()).toBe(FESTIVAL);

  await find('node-generate-button').click();
  await card.waitFor({ state: 'detached' });
  // The title now comes from the script's JSON and no longer from the page, whose title was `The
  // festival`.
  await find('canvas-node').getByText('Lanterns on the lake').waitFor();
  await find('node-connector-right').click();
  await find('context-menu-item-video-node').click();
  await find('node-prompt-input').fill('The lanterns drift away');
  await window.getByText('Ready to animate').waitFor();
  await find('node-generate-button').click();
  await find('node-clip').waitFor();
  // The clip on the card could also follow from a job sent twice. The count shows that one was
  // submitted.
  expect(await submissions(running.profile, 'The lanterns drift away')).toBe(1);
});

test('a site that wants a login says so, and gives its clip after that', async () => {
  const { window } = running.application;
  // Clears what the test before has left, since the locators below expect one card each.
  await window.keyboard.press('Escape');
  await window.keyboard.press('Control+a');
  await window.keyboard.press('Delete');
  await addCard(running.application.window, { x: 500, type: 'link-node' });
  // The cursor waits in the field.
  await window.locator('[data-testid="link-url-input"]:focus').waitFor();
  // Leaves the field for the card, and Enter leads back into the field. Each step waits for the
  // focus, or the next key could land in the wrong place.
  await window.keyboard.press('Escape');
  await window.locator('[data-testid="canvas-node"]:focus').waitFor();
  await window.keyboard.press('Enter');
  await window.locator('[data-testid="link-url-input"]:focus').waitFor();
  await window.keyboard.insertText('http://boats.example/members?utm_source=mail');
  await window.keyboard.press('Enter');
  const trouble = find('link-trouble');
  await trouble.getByText('requires a logged-in browser session').waitFor();
  // The tracking parameter `utm_source` has been cut off, and the rest of the address stays.
  await expect.poll(() => find('link-url-input').inputValue()).toBe('http://boats.example/members');

  // The script looks for this file beside itself, in the same folder, and from now on hands out
  // the clip instead of the error.
  writeFileSync(join(running.profile.folder, 'logged-in'), '');
  await find('node-generate-button').click();
  await find('node-clip').waitFor();
  await expect.poll(() => find('canvas-node').count()).toBe(1);
});

test('a link that is dragged out of a browser becomes a card', async () => {
  const { window } = running.application;
  // The code is a string that runs in the page, with the address already filled in. The event has
  // to bubble to reach a listener above the background.
  await window.evaluate(`{
    const dataTransfer = new DataTransfer();
    for (const type of ['text/uri-list', 'text/plain']) dataTransfer.setData(type, '${FESTIVAL}');
    const place = { clientX: 700, clientY: 500, bubbles: true, cancelable: true };
    const surface = document.querySelector('[data-testid="canvas-background"]');
    surface.dispatchEvent(new DragEvent('drop', { ...place, dataTransfer }));
  }`);
  await find('link-node-content').getByText('The festival').waitFor();
});
