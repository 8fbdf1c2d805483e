/*
 * Walks through the tabs of the account, the providers' keys and the connection for outside
 * agents, and has each state examined. No canvas is prepared, as these places are reached from the
 * bar and the account button alone.
 */
import { describe } from 'vitest';
import { examinePlaces } from './kit/examine-places.ts';

const { running, find, press, open, examine } = examinePlaces();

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
      // The refusal has to be in place before the key is validated: the 401 is what turns an
      // ordinary check into the error that is examined.
      await running.providers.addFault('GET /openai/v1/models', { status: 401 });
      await open('topbar-settings', 'topbar-settings-api', 'api-provider-key-openai')();
      // The entry after this one validates without typing a key itself.
      await find('api-provider-key-openai').fill('sk-1234');
      await press('api-provider-validate-openai');
      // `/./` asks for at least one character, so an error element that is there but still empty
      // does not count.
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
      // Waits for some words in the status, whatever they are, and not merely for its element.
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
