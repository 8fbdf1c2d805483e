import { uuidv7 } from '../uuidv7.ts';
import { toText } from './redact.ts';

const LONGEST_ID = 128;
const ANONYMOUS_ID_KEY = 'ph_anonymous_id';
const IDENTIFIED_USER_KEY = 'ph_identified_user';

/** The person as the analytics service may know them: the only place for an e-mail address. */
export interface IdentifiedUser {
  id: string;
  person: Record<string, string | number | boolean | null>;
}

export const toId = (value: unknown) => toText(value).trim().slice(0, LONGEST_ID);

/** Who an event is about. A window stays the same nobody until somebody signs in. */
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

/** Nothing outside a window, and nothing when the window refuses its storage. */
function withStorage<Result>(use: (storage: TabStorage) => Result) {
  try {
    const { window } = globalThis as { window?: { sessionStorage?: TabStorage } };
    return window?.sessionStorage && use(window.sessionStorage);
  } catch {
    return undefined;
  }
}
