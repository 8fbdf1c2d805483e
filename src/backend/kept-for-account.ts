import { create } from 'zustand';
import { createSteps } from '../../shared/steps.ts';
import { STORED_BROWSER_KEY } from '../../shared/window-token.ts';

/**
 * What the page keeps belongs to the signed-in account or to the window, whoever uses it. Each store
 * and each stored entry says which. What belongs to an account is emptied when it signs out, and when
 * another one signs in after a session that has ended by itself.
 */
const forgetters = new Set<() => void>();
const changes = createSteps();
let owner: string | undefined;

/**
 * The account whose work this page holds, also after its session has ended by itself. Undefined after
 * signing out.
 */
export const ownerOfWork = () => owner;

const OWNER = 'morlavex.storage-owner.v1';

/** The entries in the browser's storage, by the start of their keys. */
export const STORED_ENTRIES: Readonly<Record<string, 'account' | 'account in key' | 'computer'>> = {
  'morlavex.api.logs.v1': 'account',
  'morlavex.assistant.draft.v1': 'account',
  'morlavex.welcome-dismissed.v1': 'account',

  'morlavex.draft:': 'account in key',
  'morlavex.generation:': 'account in key',
  'morlavex.onboarding.': 'account in key',
  'morlavex.queue:': 'account in key',
  'morlavex.toast-impressions.v1.': 'account in key',

  // Each of these names the account, the run or the project that it is about, and counts for no other.
  'morlavex.assistant.done-calls.v1': 'computer',
  'morlavex.assistant.questions.v1': 'computer',
  'morlavex.assistant.stopped-runs.v1': 'computer',
  'morlavex.image-edit:': 'computer',
  'morlavex.localAccounts.v1': 'computer',
  'morlavex.queue.runtime.v1': 'computer',
  'morlavex.session.memory.v1': 'computer',
  'morlavex.start.empty': 'computer',
  'morlavex.verifiedSession.v1': 'computer',
  [OWNER]: 'computer',
  [STORED_BROWSER_KEY]: 'computer',

  // The keys for services are those of the computer.
  apiKeys_encrypted: 'computer',
  apiKeys_encryptionSalt: 'computer',
  apiProviders_enabledModels: 'computer',
  apiProviders_knownModels: 'computer',
  apiProviders_status: 'computer',

  'morlavex.agent.lastModel.v1': 'computer',
  'morlavex.editor.hasCompared.v1': 'computer',
  'morlavex.model-picker-favorites.v1': 'computer',
  'morlavex-app-audio-mode': 'computer',
  'morlavex-appearance-settings': 'computer',
  'morlavex-developer-mode.v1': 'computer',
  'morlavex-menu-sounds': 'computer',
  'morlavex-touch-mode.v1': 'computer',
};

/** Creates a store for something that belongs to the window, whoever is signed in. */
export const createWindowStore = <State>(initial: () => State) => create<State>(initial);

/** Creates a store for something that belongs to the signed-in account. */
export function createAccountStore<State>(initial: () => State) {
  const store = create<State>(initial);
  forgetWithAccount(() => store.setState(initial(), true));
  return store;
}

/** Registers how a module forgets what it keeps for an account. */
export const forgetWithAccount = (forget: () => void) => void forgetters.add(forget);

/** Returns a function that tells whether the account is still the same. */
export const watchAccount = changes.watch;

/**
 * Removes what the page keeps of other accounts. Must be called before anything is shown to this one.
 */
export function forgetOtherAccounts(accountId: string) {
  if (owner !== undefined && owner !== accountId) emptyPage();
  owner = accountId;
  // The storage outlasts the page, so it may hold the work of somebody who was here earlier.
  if (storedOwner() !== accountId) emptyStorage(accountId);
}

/** Empties everything that belongs to the account, when it signs out. */
export function forgetAccount() {
  emptyPage();
  owner = undefined;
  emptyStorage();
}

function emptyPage() {
  changes.begin();
  for (const forget of forgetters) {
    try {
      forget();
    } catch (error) {
      console.error('Something of the last account could not be forgotten:', error);
    }
  }
}

function storedOwner() {
  try {
    return localStorage.getItem(OWNER);
  } catch {
    return null;
  }
}

function emptyStorage(nextOwner = '') {
  try {
    for (const [key, belongsTo] of Object.entries(STORED_ENTRIES)) {
      if (belongsTo === 'account') localStorage.removeItem(key);
    }
    localStorage.setItem(OWNER, nextOwner);
  } catch {
    // Without storage, there is nothing to remove.
  }
}
