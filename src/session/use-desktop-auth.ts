import { useEffect } from 'react';
import { useStore } from 'zustand';
import { session } from './index.ts';

export type DesktopAuth = ReturnType<typeof useDesktopAuth>;

/** The session's state with its actions, for the sign-in screen and the canvas. */
export function useDesktopAuth() {
  const state = useStore(session.store);
  useEffect(session.start, []);
  return { ...state, ...session.actions, configured: session.configured };
}
