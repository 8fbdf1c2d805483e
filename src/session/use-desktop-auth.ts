import { useEffect } from 'react';
import { useStore } from 'zustand';
import { session } from './index.ts';

export type DesktopAuth = ReturnType<typeof useDesktopAuth>;

/** The session object that the gate holds and the canvas receives. */
export function useDesktopAuth() {
  const state = useStore(session.store);
  useEffect(session.start, []);
  return { ...state, ...session.actions, configured: session.configured };
}
