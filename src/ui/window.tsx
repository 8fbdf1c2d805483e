import { X } from 'lucide-react';
import {
  type ComponentProps,
  createContext,
  type ReactNode,
  useContext,
  useId,
  useLayoutEffect,
  useRef,
} from 'react';
import { IconButton } from './icon-button.tsx';
import { useLingering } from './use-lingering.ts';
import { useModalTouchLock } from './use-modal-touch-lock.ts';
import styles from './window.module.css';

interface WindowProps extends Omit<ComponentProps<'dialog'>, 'open' | 'onClose' | 'closedby'> {
  isOpen?: boolean;
  testId?: string;
  /** What closes it beside its own buttons: Escape and a press next to it, Escape alone, or nothing. */
  closedBy?: 'any' | 'closerequest' | 'none';
  /** Finds what the keys begin with. */
  firstFocus?: string;
  onClose(): void;
}

const Frame = createContext({ headingId: '', close() {} });

/**
 * A window over everything else, which lies still meanwhile. It keeps the focus, and gives it back to
 * where it was.
 */
export function Window({ isOpen = true, ...rest }: WindowProps) {
  const { shown, isLeaving } = useLingering(isOpen || undefined);
  return shown && <OpenWindow isLeaving={isLeaving} {...rest} />;
}

function OpenWindow({
  isLeaving,
  testId,
  closedBy = 'any',
  firstFocus,
  className = '',
  onClose,
  children,
  ...rest
}: Omit<WindowProps, 'isOpen'> & { isLeaving: boolean }) {
  const dialog = useRef<HTMLDialogElement>(null);
  const headingId = useId();
  useModalTouchLock(true);
  useLayoutEffect(() => {
    const element = dialog.current;
    if (isLeaving) return;
    element?.showModal();
    const first = firstFocus && element?.querySelector<HTMLElement>(firstFocus);
    if (first) first.focus({ preventScroll: true });
    // What is below answers again while the window is still fading.
    return () => {
      element?.close();
      keepFocusInWindow();
    };
  }, [isLeaving, firstFocus]);
  return (
    <dialog
      ref={dialog}
      className={`${styles.window} ${className}`}
      closedby={closedBy}
      aria-labelledby={rest['aria-label'] ? undefined : headingId}
      data-first-focus={firstFocus}
      data-modal-touch-lock="true"
      data-testid={testId}
      onMouseDown={(event) => {
        // A press beside the window would take the focus from what is in it.
        if (event.target === event.currentTarget) event.preventDefault();
      }}
      onCancel={(event) => {
        // A file chooser inside tells of its own cancelling.
        if (event.target !== event.currentTarget) return;
        event.preventDefault();
        onClose();
      }}
      {...rest}
    >
      <Frame value={{ headingId, close: onClose }}>{children}</Frame>
    </dialog>
  );
}

/** What had the focus in the window below may have gone meanwhile: there the keys begin anew. */
function keepFocusInWindow() {
  const below = [...document.querySelectorAll<HTMLElement>('dialog:modal')].at(-1);
  if (!below?.dataset.firstFocus || below.contains(document.activeElement)) return;
  below.querySelector<HTMLElement>(below.dataset.firstFocus)?.focus();
}

/** The words that name the window. */
export const WindowTitle = ({ children }: { children: string }) => (
  <h2 id={useContext(Frame).headingId} className={styles.title}>
    {children}
  </h2>
);

interface WindowHeaderProps {
  title: string;
  caption?: string;
  closeLabel: string;
  closeTestId: string;
  /** Beside the title. */
  children?: ReactNode;
}

export function WindowHeader({
  title,
  caption,
  closeLabel,
  closeTestId,
  children,
}: WindowHeaderProps) {
  const { close } = useContext(Frame);
  return (
    <header className={styles.header}>
      <div>
        {caption && <p className={styles.caption}>{caption}</p>}
        <div className={styles.titleRow}>
          <WindowTitle>{title}</WindowTitle>
          {children}
        </div>
      </div>
      <IconButton label={closeLabel} testId={closeTestId} onClick={close}>
        <X size={18} aria-hidden />
      </IconButton>
    </header>
  );
}
