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
import { addOpenWindow } from './open-windows.ts';
import { useLingering } from './use-lingering.ts';
import { useModalTouchLock } from './use-modal-touch-lock.ts';
import styles from './window.module.css';

interface WindowProps extends Omit<ComponentProps<'dialog'>, 'open' | 'onClose' | 'closedby'> {
  isOpen?: boolean;
  testId?: string;
  /**
   * What closes the window besides its buttons: "any" means Escape and a press outside, "closerequest"
   * only Escape.
   */
  closedBy?: 'any' | 'closerequest' | 'none';
  /** The selector of the element that gets the focus first. */
  firstFocus?: string;
  onClose(): void;
}

const Frame = createContext({ headingId: '', close() {} });

/**
 * A window over everything else, which can't be used meanwhile. When it closes, the focus returns to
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
  const isDoubleClickOutside = useRef(false);
  useModalTouchLock(true);
  useLayoutEffect(() => {
    const element = dialog.current;
    if (isLeaving || !element) return;
    element.showModal();
    const removeOpenWindow = addOpenWindow(element);
    if (firstFocus) element.querySelector<HTMLElement>(firstFocus)?.focus();
    // The page can be used again while the window is still fading out.
    return () => {
      removeOpenWindow();
      element.close();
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
        if (event.target !== event.currentTarget) return;
        // A press outside of the window would remove the focus from its content.
        event.preventDefault();
        isDoubleClickOutside.current = event.detail === 2;
      }}
      // Follows the cancel event of the same press. Escape, which comes later, is always meant.
      onClickCapture={() => {
        isDoubleClickOutside.current = false;
      }}
      onCancel={(event) => {
        // The cancel event of a file dialog inside also arrives here.
        if (event.target !== event.currentTarget) return;
        event.preventDefault();
        // The double click that has opened the window ends outside of it.
        if (!isDoubleClickOutside.current) onClose();
      }}
      {...rest}
    >
      <Frame value={{ headingId, close: onClose }}>{children}</Frame>
    </dialog>
  );
}

/**
 * If the element that had the focus in the window below is gone, that window's first element gets it.
 */
function keepFocusInWindow() {
  const below = [...document.querySelectorAll<HTMLElement>('dialog:modal')].at(-1);
  if (!below?.dataset.firstFocus || below.contains(document.activeElement)) return;
  below.querySelector<HTMLElement>(below.dataset.firstFocus)?.focus();
}

/** The window's title, which also names it for screen readers. */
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
  /** Shown beside the title. */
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
