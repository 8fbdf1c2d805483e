import { createStore } from 'zustand/vanilla';

const OPEN_DELAY_MS = 800;
const SESSION_END_MS = 280;

export type HoverSession = ReturnType<typeof createHoverSession>;

/** Remembers that a tooltip of the group is shown, so that the next one appears without a delay. */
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

/** Decides when the tooltip of one control appears and disappears. */
export function createHover(session: HoverSession) {
  const store = createStore(() => ({ isOpen: false }));
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** Set by a press on the control. The tooltip stays hidden until the pointer has left. */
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
    /** Hides the tooltip when the group's session ends, until the returned function is called. */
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
