import { type RefObject, useEffect, useRef } from 'react';
import { useStore } from 'zustand';
import type { Editor } from '../editor-context.tsx';

/**
 * Restores the focus after the editor has waited for something. All controls are disabled meanwhile, so
 * the browser removes the focus. If the same control is still disabled, the chosen tool gets it.
 */
export function useFocusAfterWaiting({ session }: Editor, root: RefObject<HTMLElement | null>) {
  const isWaiting = useStore(session.store, ({ busyWith }) => busyWith !== undefined);
  const last = useRef<HTMLElement>(null);
  useEffect(
    () =>
      session.store.subscribe(({ busyWith }, before) => {
        if (busyWith && !before.busyWith) last.current = document.activeElement as HTMLElement;
      }),
    [session],
  );
  useEffect(() => {
    if (isWaiting || !last.current) return;
    const { activeTool } = session.store.getState();
    const tool = root.current?.querySelector<HTMLElement>(
      `[data-testid="image-edit-tool-${activeTool}"]`,
    );
    for (const stop of [last.current, tool]) {
      if (document.activeElement === document.body) stop?.focus({ preventScroll: true });
    }
    last.current = null;
  }, [isWaiting, session, root]);
}
