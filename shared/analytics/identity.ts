import { uuidv7 } from '../uuidv7.ts';
import { toText } from './redact.ts';

const LONGEST_ID = 128;
const ANONYMOUS_ID_KEY = 'ph_anonymous_id';
const IDENTIFIED_USER_KEY = 'ph_identified_user';

/**
 * A signed-in user as the analytics service knows them. The e-mail address is sent nowhere else.
 */
interface IdentifiedUser {
  id: string;
  person: Record<string, string | number | boolean | null>;
}

export const toId = (value: unknown) => toText(value).trim().slice(0, LONGEST_ID);

/**
 * The id that an event is sent under: the user's, or an anonymous one that a window keeps until
 * somebody signs in.
 */
export const distinctIdOf = (userId: unknown, surface: string) =>
  toId(userId) || anonymousIdOfWindow() || toId(`${surface}-${uuidv7()}`);

function anonymousIdOfWindow() {
  return withStorage((storage) => {
    const known = storage.getItem(ANONYMOUS_ID_KEY);
    if (known) return known;
    const id = uuidv7();
    storage.setItem(ANONYMOUS_ID_KEY, id);
    return id;
  });
}

export const rememberIdentifiedUser = (user: IdentifiedUser) =>
  withStorage((storage) => storage.setItem(IDENTIFIED_USER_KEY, JSON.stringify(user)));

export const readIdentifiedUser = () =>
  withStorage((storage): IdentifiedUser | undefined => {
    const user = JSON.parse(storage.getItem(IDENTIFIED_USER_KEY) ?? 'null');
    return user?.id ? { id: toId(user.id), person: user.person ?? {} } : undefined;
  });

type TabStorage = Record<'getItem', (key: string) => string | null> &
  Record<'setItem', (key: string, value: string) => void>;

/**
 * Runs a function with the tab's storage. Undefined outside a window, and when the browser refuses
 * the storage.
 */
function withStorage<Result>(use: (storage: TabStorage) => Result) {
  try {
    const { window } = globalThis as { window?: { sessionStorage?: TabStorage } };
    return window?.sessionStorage && use(window.sessionStorage);
  } catch {
    return undefined;
  }
}
