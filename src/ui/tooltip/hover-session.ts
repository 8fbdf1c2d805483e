import { createStore } from 'zustand/vanilla';

const OPEN_DELAY_MS = 800;
const SESSION_END_MS = 280;

export type HoverSession = ReturnType<typeof createHoverSession>;

/** While somebody reads the labels of a row, the next one shows without another wait. */
export function createHoverSession() {
  const store = createStore(() => ({ isActive: false }));
  let ending: ReturnType<typeof setTimeout> | undefined;
  const keep = () => clearTimeout(ending);
  const put = (isActive: boolean) => {
    keep();
    store.setState({ isActive });
  };
  return {
    store,
    keep,
    open: () => put(true),
    end: () => put(false),
    endSoon() {
      keep();
      ending = setTimeout(() => put(false), SESSION_END_MS);
    },
  };
}

export type Hover = ReturnType<typeof createHover>;

/** The pointer over one control: when its label shows, and when it goes. */
export function createHover(session: HoverSession) {
  const store = createStore(() => ({ isOpen: false }));
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** Pressed: the label stays away until the pointer has left and come back. */
  let isSuppressed = false;

  function hide() {
    clearTimeout(timer);
    store.setState({ isOpen: false });
  }

  return {
    store,
    enter() {
      if (isSuppressed) return;
      session.keep();
      clearTimeout(timer);
      const show = () => {
        store.setState({ isOpen: true });
        session.open();
      };
      if (session.store.getState().isActive) show();
      else timer = setTimeout(show, OPEN_DELAY_MS);
    },
    leave() {
      hide();
      isSuppressed = false;
      session.endSoon();
    },
    press() {
      hide();
      isSuppressed = true;
      session.end();
    },
    /** Follows the session's end until the returned function is called. */
    start() {
      const unsubscribe = session.store.subscribe(({ isActive }) => {
        if (!isActive) store.setState({ isOpen: false });
      });
      return () => {
        unsubscribe();
        clearTimeout(timer);
      };
    },
  };
}
