import { type RefObject, useEffect, useRef } from 'react';
import { useStore } from 'zustand';
import type { Editor } from '../editor-context.tsx';

/**
 * Nothing can be pressed while the editor waits, so the browser takes the focus away. It goes back to
 * where it was or, when that can't be pressed again, to the chosen tool.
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
