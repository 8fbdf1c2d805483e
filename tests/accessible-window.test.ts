/*
 * Follows one window from signing in, over the empty canvas and the settings, to its failures, and
 * has the states on the way examined. It starts signed out, and everything behind the first group
 * depends on the sign-up there, which fails once and is then retried. Single tests between the
 * groups check where the keyboard focus goes, and that `findBarriers` does report barriers. The
 * failures stand last because they damage the projects folder and the page for whatever would
 * follow.
 */
import { renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, onTestFinished, test } from 'vitest';
import { startShell, submitSignUp } from './kit/application.ts';
import { findBarriers } from './kit/axe.ts';
import { examinePlaces } from './kit/examine-places.ts';

const { running, find, press, key, open, examine } = examinePlaces({ isSignedIn: false });

describe('nothing stops anybody on the way in', () => {
  examine({
    'signing in': open('sign-in-submit'),
    'signing up': open('sign-in-switch', 'sign-in-submit'),
    'a wrong password': async () => {
      await press('sign-in-switch');
      await running.application.window.getByLabel('Email').fill('ada@example.com');
      await running.application.window.getByLabel('Password').fill('babbage');
      await open('sign-in-submit', 'sign-in-notice')();
      // Starts from the element that has the focus, so this checks two things: that the focus went
      // to a described field, and that its description is the reason shown to the eye.
      const reason = 'document.activeElement.ariaDescribedByElements[0].textContent';
      const told = await running.application.window.evaluate(reason);
      expect(told).toBe('That email or password is incorrect.');
    },
    'an account that does not load': async () => {
      const fault = { route: 'POST /auth/firebase/session', status: 500 };
      const body = JSON.stringify(fault);
      // The fault is set before signing up, so the account is created but its session is answered
      // with 500. That leads to the retry button.
      await fetch(`${running.profile.cloud.url}/sandbox/faults`, { method: 'POST', body });
      await submitSignUp(running.application.window);
      await find('sign-in-retry').waitFor();
    },
  });
  // Uses the retry button that the last entry left on the screen. The function from `open` is
  // itself the body of the test, and the groups below need the canvas it arrives at.
  test('and then the canvas is there', open('sign-in-retry', 'canvas'));
});

describe('nothing stops anybody around the canvas', () => {
  examine({
    'the empty canvas': open('empty-hint'),
    'the menu of the canvas': async () => {
      await running.application.window.mouse.click(700, 300, { button: 'right' });
      // Hovering unfolds the further nodes, among which the text entry is then awaited.
      await find('context-menu-item-more-nodes').hover();
      await find('context-menu-item-text').waitFor();
    },
    'the menu of a double click': () => running.application.window.mouse.dblclick(700, 300),
    'the node library': open('toolbar-add', 'node-library-item-image-node'),
    'the empty queue': open('queue-history-button', 'queue-history-empty'),
    'an empty history': async () => {
      await press('toolbar-history');
      await running.application.window.getByText('No images found').waitFor();
    },
    'the zoom': open('topbar-zoom', 'topbar-zoom-100'),
    'the settings': open('topbar-settings', 'topbar-settings-save'),
    'no projects': async () => {
      await press('topbar-projects');
      await running.application.window.getByText('No recent projects').waitFor();
    },
    'touch mode': open('topbar-settings', 'topbar-settings-touch-mode', 'topbar-touch-select'),
    'selecting by touch': open('topbar-touch-select'),
    'the title': async () => {
      await find('topbar-title').dblclick();
      await find('topbar-title-input').waitFor();
    },
    'a link that nobody asked for': async () => {
      // Starts the application a second time on the same profile with a sign-in link. The offer is
      // awaited in the window that was already running.
      const second = startShell(running.profile, 'morlavex-dev://auth?customToken=a');
      // Registered before the wait, so the second process is also ended when the offer never
      // appears. `void` drops the result of `kill`.
      onTestFinished(() => void second.kill('SIGKILL'));
      await find('offered-sign-in').waitFor();
    },
  });
});

describe('nothing stops anybody in the settings', () => {
  examine({
    'the account': open('account-button', 'sign-out'),
    'the settings of appearance': open(
      'account-button',
      'account-tab-appearance',
      'tile-pulse-beam',
    ),
    'the settings of sounds': open('account-button', 'account-tab-sounds', 'menuOpen-sound'),
    'the settings of usage': open('account-button', 'account-tab-usage', 'managed-usage-panel'),
    'the settings of balance': open('account-button', 'account-tab-balance', 'no-balances'),
    'the settings of logs': open('account-button', 'account-tab-logs', 'clear-logs'),
    'the settings of updates': open('account-button', 'account-tab-updates', 'check-for-updates'),
    'a refused key': async () => {
      // Set before validating, so that the provider answers this key with 401.
      await running.providers.addFault('GET /openai/v1/models', { status: 401 });
      await open('topbar-settings', 'topbar-settings-api', 'api-provider-key-openai')();
      await find('api-provider-key-openai').fill('sk-1234');
      await press('api-provider-validate-openai');
      // Any character will do. An error element without text is not yet the state to examine.
      await find('api-provider-error-openai').getByText(/./).waitFor();
    },
    'a connected provider': open(
      'topbar-settings',
      'topbar-settings-api',
      'api-provider-validate-openai',
      'api-provider-delete-openai',
    ),
    'outside agents': async () => {
      await open('topbar-settings', 'topbar-settings-mcp', 'mcp-connect-switch-codex')();
      await press('mcp-connect-agent-codex');
      await find('mcp-connect-status').getByText(/./).waitFor();
    },
    'the way for outside agents': open(
      'topbar-settings',
      'topbar-settings-mcp',
      'mcp-connect-details',
      'mcp-connect-replace',
      'mcp-connect-replace-now',
    ),
  });
});

test('whoever deletes a key by keyboard is where the next one is typed', async () => {
  await open('topbar-settings', 'topbar-settings-api', 'api-provider-delete-openai')();
  // `press` focuses the button first, so this is deletion by keyboard. The button goes away with
  // the key, and the focus would be lost if nothing moved it.
  await find('api-provider-delete-openai').press('Enter');
  await running.application.window
    .locator('[data-testid="api-provider-key-openai"]:focus')
    .waitFor();
});

test('whoever connects an xAI account by keyboard is told so, and stays beside it when it goes', async () => {
  const { window } = running.application;
  // The `:focus` in the selector makes the wait end only when the element is there and also holds
  // the focus.
  const focused = (testId: string) => window.locator(`[data-testid="${testId}"]:focus`).waitFor();
  await open('topbar-settings', 'topbar-settings-api', 'api-provider-connect-xai')();
  // Listening begins before the key press and is not awaited yet. If it began afterwards, a page
  // that opens quickly could be missed.
  const opening = window.context().waitForEvent('page');
  await find('api-provider-connect-xai').press('Enter');
  const signIn = await opening;
  await signIn.getByTestId('sandbox-allow').click();
  // Looks in the first window, where the focus has to be on the new route although the consent was
  // given on another page.
  await focused('xai-route-supergrok');
  await signIn.close();
  await find('api-provider-disconnect-xai').press('Enter');
  // The disconnect button is gone by now, so the focus has to rest on the part that surrounded it.
  await focused('api-provider-connection-xai');
});

test('what stops people is found: a button without a name, and words that a bright picture would drown', async () => {
  const { window } = running.application;
  // The contrast depends on what lies behind. Over white, the background becomes 0.75 × 17 + 0.25
  // × 255, about 77, and #999 on it reaches only about 3:1, less than the 4.5:1 that WCAG asks of
  // normal text. Over an equally dark page it is about 6.6:1.
  const glass = 'position: fixed; top: 40%; color: #999; background: rgb(17 17 17 / 75%)';
  const dialog = `<dialog open style="${glass}">Words<button></button></dialog>`;
  // `JSON.stringify` turns the markup into a quoted JavaScript string, so its own quotation marks
  // do not end the script early.
  await window.evaluate(`document.body.insertAdjacentHTML('beforeend', ${JSON.stringify(dialog)})`);
  const barriers = await findBarriers(window);
  // Removed before anything is expected, so that a failed expectation does not leave the dialog to
  // the following tests. It is the last child because it was inserted at the end.
  await window.evaluate('document.body.lastElementChild.remove()');
  // A barrier starts with its rule, followed by ' | '. The set joins several findings of one rule,
  // and sorting makes their order irrelevant.
  const rules = new Set(barriers.map((barrier) => barrier.split(' | ')[0]));
  expect([...rules].sort()).toEqual(['button-name', 'color-contrast']);
});

describe('nothing stops anybody when something went wrong', () => {
  examine({
    'a canvas that cannot be saved': async () => {
      const projects = join(running.profile.libraryDir, 'workflows');
      // An empty file takes the place of the folder, so nothing can be written below that path. It
      // stays so, and the entry after this one also ends in trouble with saving.
      renameSync(projects, `${projects}-gone`);
      writeFileSync(projects, '');
      await find('topbar-title').dblclick();
      await find('topbar-title-input').fill('Foxes');
      await key('Enter');
      await running.application.window.mouse.dblclick(700, 300);
      await press('context-menu-item-text');
      await key('Escape');
      await key('Control+s');
      await find('save-trouble').waitFor();
      await press('save-trouble-retry');
      const again = 'Your canvas could not be saved.';
      // `exact` asks for the whole text, so a longer announcement that contains this sentence does
      // not count.
      await find('spoken-news').getByText(again, { exact: true }).waitFor();
    },
    'unsaved changes': open(
      'topbar-settings',
      'topbar-settings-new',
      'topbar-new-save-and-new',
      'dialog-trouble',
    ),
    'a window that fails': async () => {
      // An init script runs on page loads that come after it, so nothing fails until the reload
      // below. From then on, drawing the canvas background throws, while other attributes are set
      // as usual.
      await running.application.window.addInitScript(`{
        const { setAttribute } = Element.prototype;
        Element.prototype.setAttribute = function (name, value) {
          if (value === 'canvas-background') throw new Error('A fault');
          return setAttribute.call(this, name, value);
        };
      }`);
      // The timeout lets `evaluate` return before the reload destroys the context it runs in.
      await running.application.window.evaluate('setTimeout(() => location.reload())');
      await find('reload-window').waitFor();
    },
  });
});
