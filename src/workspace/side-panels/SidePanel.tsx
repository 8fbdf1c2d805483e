/*
 * Frames the side panels: a header with tabs, a close button and the content given by the caller.
 * Which panel is open is kept in the shared store, so closing by key, press, Tab or button all
 * goes through closeSidePanel. SidePanel decides whether anything is drawn, and OpenPanel holds
 * the listeners for as long as the panel is open and not leaving.
 */
import { X } from 'lucide-react';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { isLedByKeys } from '../../canvas/focus/card-focus.ts';
import { arrowsAmong } from '../../ui/arrows-among.ts';
import { holdKeys } from '../../ui/hold-keys.ts';
import { IconButton } from '../../ui/icon-button.tsx';
import { ScrambleText } from '../../ui/scramble-text.tsx';
import { playClickSound, playHoverSound } from '../../ui/sounds/use-sounds.ts';
import { useLingering } from '../../ui/use-lingering.ts';
import { watchTabToCanvas } from '../../ui/watch-tab-to-canvas.ts';
import { closeSidePanel, type SidePanelName, useOpenPanel } from './open-panel.ts';
import styles from './side-panel.module.css';

interface SidePanelProps {
  name: SidePanelName;
  label: string;
  tabs: ReactNode;
  children: ReactNode;
}

/** A panel over the left part of the canvas. A press on the canvas closes it, and Tab to the canvas too. */
export function SidePanel({ name, ...rest }: SidePanelProps) {
  const isOpen = useOpenPanel((open) => open.name === name);
  // Panels that follow each other stay in place: if one faded out, the canvas would flash between them.
  const isReplaced = useOpenPanel((open) => open.name !== undefined && open.name !== name);
  const { shown, isLeaving } = useLingering(isOpen || undefined);
  // A replaced panel is dropped at once, whatever useLingering says; only one that closes with no
  // successor is drawn while leaving.
  return shown && !isReplaced && <OpenPanel name={name} isLeaving={isLeaving} {...rest} />;
}

function OpenPanel({
  name,
  label,
  tabs,
  isLeaving,
  children,
}: SidePanelProps & { isLeaving: boolean }) {
  const panel = useRef<HTMLElement>(null);
  // Read once, when the panel appears, because the store's value changes under it. Opening a panel
  // from nothing gives false; pressing its button again clears the name but sets takesOver to
  // true, and the leaving panel must keep its false.
  const [takesOver] = useState(() => useOpenPanel.getState().takesOver);
  useEffect(() => {
    const element = panel.current;
    // When isLeaving turns true, the cleanup of the previous run has already given back the keys
    // and removed the listeners. Returning here keeps a fading panel from taking them again. If it
    // is opened anew before it is gone, the effect sets everything up once more.
    if (isLeaving || !element) return;
    element.toggleAttribute('data-opened-by-keys', isLedByKeys());
    const giveBackKeys = holdKeys(element);
    const closeByPress = ({ target, button }: PointerEvent) => {
      const isOnCanvas = target instanceof Element && target.id === 'canvas-background';
      // The other buttons only move the view, which shouldn't close the panel.
      if (isOnCanvas && button === 0) closeSidePanel();
    };
    // In the capture phase the press is seen before a handler further down can stop it. The
    // removal needs the same capture setting, or the listener would stay.
    document.addEventListener('pointerdown', closeByPress, { capture: true });
    const ignoreTab = watchTabToCanvas(closeSidePanel);
    return () => {
      ignoreTab();
      document.removeEventListener('pointerdown', closeByPress, { capture: true });
      giveBackKeys();
    };
  }, [isLeaving]);
  return (
    <section
      ref={panel}
      tabIndex={-1}
      className={styles.panel}
      aria-label={label}
      data-owns-keys="except-undo"
      data-testid={`${name}-panel`}
      data-leaving={isLeaving || undefined}
      data-takes-over={takesOver || undefined}
      onKeyDown={(event) => {
        // Keys in the panel must not run shortcuts of the canvas.
        event.stopPropagation();
        // Escape inside a dialog belongs to that dialog, so the panel stays open behind it.
        const isInQuestion = (event.target as Element).closest('dialog') !== null;
        if (event.key === 'Escape' && !isInQuestion) closeSidePanel();
      }}
    >
      <header className={styles.header}>
        <div
          className={styles.tabs}
          role="tablist"
          aria-label={label}
          onKeyDown={arrowsAmong('[role="tab"]')}
        >
          {tabs}
        </div>
        <IconButton
          label={`Close ${label.toLowerCase()}`}
          testId={`${name}-close`}
          onClick={closeSidePanel}
        >
          <X size={18} aria-hidden />
        </IconButton>
      </header>
      {children}
    </section>
  );
}

/** The arrow keys go from picture to picture and skip the buttons on them. */
export const arrowsAmongTiles = arrowsAmong('li > button:first-child:enabled');

interface PanelTabButtonProps {
  label: string;
  active: boolean;
  testId: string;
  onClick(): void;
}

export function PanelTabButton({ label, active, testId, onClick }: PanelTabButtonProps) {
  const [isHovered, setHovered] = useState(false);
  return (
    <button
      type="button"
      className={styles.tab}
      role="tab"
      aria-selected={active}
      data-testid={testId}
      onPointerEnter={() => {
        setHovered(true);
        // The active tab stays silent and its text still, as a press on it leads nowhere new.
        if (!active) playHoverSound();
      }}
      onPointerLeave={() => setHovered(false)}
      onClick={() => {
        playClickSound();
        onClick();
      }}
    >
      <ScrambleText text={label} hovered={isHovered && !active} speed="fast" />
    </button>
  );
}
