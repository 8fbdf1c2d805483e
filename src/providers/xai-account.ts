import { Failure, messageOf } from '../../shared/failure.ts';
import { pause } from '../../shared/pause.ts';
import { createSteps } from '../../shared/steps.ts';
import { forgetWithAccount } from '../backend/kept-for-account.ts';
import { callShell } from '../backend/shell.ts';
import { changeProvider, useProviderStatuses, type XaiAuthMethod } from './provider-status.ts';

const POLL_MS = 2000;
const MOST_POLLS = 150;

/** The sign-ins. One that was given up must not show its result. */
const attempts = createSteps();
forgetWithAccount(() => void attempts.begin());

/** Signs in with an xAI account in the browser. It goes on when the window that asked has closed. */
export async function connectSuperGrok() {
  const isAwaited = attempts.begin();
  changeProvider('xai', { oauthConnecting: true, error: undefined });
  try {
    const { authUrl } = await callShell('xai-sign-in-start');
    if (!isAwaited()) return;
    await callShell('open-in-browser', { url: authUrl });
    const account = await waitForAccount(isAwaited);
    if (!account) return;
    changeProvider('xai', {
      status: 'valid',
      authMethod: 'supergrok',
      oauthConnected: true,
      oauthConnecting: false,
      accountEmail: account.email,
      usage: account.usage,
      connectedAt: Date.now(),
    });
  } catch (error) {
    if (!isAwaited()) return;
    changeProvider('xai', {
      status: hasKey() ? 'valid' : 'invalid',
      oauthConnecting: false,
      error: messageOf(error) || 'xAI login failed',
    });
  }
}

async function waitForAccount(isAwaited: () => boolean) {
  for (let poll = 0; poll < MOST_POLLS; poll += 1) {
    await pause(POLL_MS);
    if (!isAwaited()) return undefined;
    const account = await callShell('xai-sign-in-status');
    if (!isAwaited()) return undefined;
    if (account.connected) return account;
    if (account.loginStatus === 'error') throw new Failure(account.error || 'xAI login failed');
  }
  throw new Failure('xAI login timed out');
}

const hasKey = () => useProviderStatuses.getState().xai?.maskedKeys !== undefined;

/** Which credit pays for what is made with xAI's models. */
export async function selectXaiAuthMethod(authMethod: XaiAuthMethod) {
  try {
    await callShell('xai-mode', { mode: authMethod === 'supergrok' ? 'oauth' : 'api-key' });
    changeProvider('xai', { authMethod, error: undefined });
  } catch (error) {
    changeProvider('xai', { error: messageOf(error) || 'Failed to select xAI route' });
  }
}

/** Signs the account out, or gives up a sign-in that still waits for the browser. */
export async function disconnectSuperGrok() {
  try {
    await callShell('xai-disconnect');
  } catch (error) {
    changeProvider('xai', { error: messageOf(error) || 'Failed to disconnect SuperGrok' });
    return;
  }
  attempts.begin();
  changeProvider('xai', {
    status: hasKey() ? 'valid' : 'idle',
    authMethod: hasKey() ? 'api-key' : undefined,
    oauthConnected: false,
    oauthConnecting: false,
    accountEmail: undefined,
    usage: undefined,
    error: undefined,
  });
}
