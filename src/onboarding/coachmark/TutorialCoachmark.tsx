import { ArrowLeft, ArrowRight, Check, X } from 'lucide-react';
import { type KeyboardEvent, useEffect, useId, useLayoutEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { isTabStop, tabStopsIn } from '../../canvas/focus/tab-stops.ts';
import { Button } from '../../ui/button.tsx';
import { holdKeys } from '../../ui/hold-keys.ts';
import { IconButton } from '../../ui/icon-button.tsx';
import { speak } from '../../ui/spoken-news.tsx';
import { useLingering } from '../../ui/use-lingering.ts';
import styles from './coachmark.module.css';
import {
  fitSpotlightTarget,
  isSmallTarget,
  padSpotlightRect,
  placeCoachmarkCard,
} from './geometry.ts';
import { keepMenusOpen } from './keep-menus-open.ts';
import { createLayer } from './layer.ts';
import { useExitKey } from './use-exit-key.ts';
import { useSpotlight } from './use-spotlight.ts';

export interface TutorialCoachmarkProps {
  open: boolean;
  title: string;
  body: string;
  /** The text above the title, such as "Step 2 of 13". */
  progressLabel?: string;
  /** The element to highlight. Without it, the whole window is dimmed. */
  targetSelector?: string;
  /** Another element that the card must not cover. */
  besideSelector?: string;
  /** A second, smaller paragraph. */
  helperText?: string;
  /** Each button is shown when both its label and its action are set. */
  primaryLabel?: string;
  onPrimary?(): void;
  primaryDisabled?: boolean;
  secondaryLabel?: string;
  onSecondary?(): void;
  tertiaryLabel?: string;
  onTertiary?(): void;
  onBack?(): void;
  backLabel?: string;
  showBackIcon?: boolean;
  stepCompleted?: boolean;
  showStepStatus?: boolean;
  showExit?: boolean;
  exitAriaLabel?: string;
  onExit?(): void;
}

/** Dims the window except for one element, with a card beside it that explains what to do. */
export function TutorialCoachmark(props: TutorialCoachmarkProps) {
  const { shown, isLeaving } = useLingering(props.open ? props : undefined);
  return shown && <OpenCoachmark {...shown} open={!isLeaving} />;
}

function OpenCoachmark(props: TutorialCoachmarkProps) {
  const { open, title, body, helperText, targetSelector, besideSelector, onExit } = props;
  useNewsOfSteps([title.replace(/\.?$/, '.'), body, helperText].filter(Boolean).join(' '));
  const [layer] = useState(() => createLayer(styles.layer));
  const card = useRef<HTMLDivElement>(null);
  const id = useId();
  const seen = useSpotlight(open, targetSelector, besideSelector, layer, card);
  const { target, stand, view, card: size, isGliding, isCardGliding } = seen;
  useLayoutEffect(() => () => layer.element.remove(), [layer]);
  useExitKey(open, onExit);
  useLayoutEffect(() => {
    if (!open) return;
    let giveBackKeys: (() => void) | undefined;
    // After the first paint, elements that close for the lesson have released the focus.
    const frame = requestAnimationFrame(() => {
      giveBackKeys = holdKeys(card.current as HTMLElement);
    });
    return () => {
      cancelAnimationFrame(frame);
      giveBackKeys?.();
    };
  }, [open]);

  const { onPrimary, primaryDisabled } = props;
  const pressPrimary = (event: KeyboardEvent) => {
    const isFree = !event.defaultPrevented && !event.repeat && !isControl(event.target);
    if (event.key !== 'Enter' || !isFree || !onPrimary || primaryDisabled) return;
    event.preventDefault();
    onPrimary();
  };

  const fitted = fitSpotlightTarget(target, view, size);
  const neighbour = fitSpotlightTarget(stand?.target, view, size);
  /** After the card's last button, Tab goes to what the lesson points at. */
  const leadToTarget = (event: KeyboardEvent) => {
    const isLast = tabStopsIn(event.currentTarget).at(-1) === event.target;
    if (event.key !== 'Tab' || event.shiftKey || !isLast || !targetSelector) return;
    const taught = document.querySelector<HTMLElement>(targetSelector);
    const next = taught && (isTabStop(taught) ? taught : tabStopsIn(taught)[0]);
    if (!next) return;
    event.preventDefault();
    next.focus();
    // The canvas leads Tab to a card first, and only from there to its controls.
    next.focus();
  };
  return createPortal(
    <div className={styles.stage} inert={!open}>
      {fitted ? (
        // An element of its own, so that it appears at its place and doesn't move there from the corner.
        <div
          key="light"
          className={styles.spotlight}
          style={padSpotlightRect(fitted, view)}
          data-small={isSmallTarget(fitted) || undefined}
          data-gliding={isGliding || undefined}
          data-testid="onboarding-spotlight"
        />
      ) : (
        <div key="shade" className={styles.dimmed} />
      )}
      <div
        ref={card}
        role="dialog"
        tabIndex={-1}
        className={styles.card}
        style={placeCoachmarkCard(neighbour, view, size, stand?.beside)}
        data-gliding={isCardGliding || undefined}
        aria-labelledby={`${id}-title`}
        aria-describedby={`${id}-words`}
        data-owns-keys="except-undo"
        data-testid="onboarding-coachmark"
        onPointerDown={keepMenusOpen}
        onKeyDown={(event) => {
          pressPrimary(event);
          leadToTarget(event);
        }}
      >
        <Progress {...props} />
        <div className={styles.words}>
          <h2 id={`${id}-title`}>{title}</h2>
          <div id={`${id}-words`}>
            <p>{body}</p>
            {helperText && <p className={styles.hint}>{helperText}</p>}
          </div>
        </div>
        <CoachmarkButtons {...props} />
      </div>
    </div>,
    layer.element,
  );
}

/** Between two steps, the words of the first one may return for a moment. */
const SETTLED_MS = 200;

/** Tells each new step, wherever the focus is. The first one is told by the card, which takes the focus. */
function useNewsOfSteps(words: string) {
  const told = useRef(words);
  useEffect(() => {
    const timer = setTimeout(() => {
      if (told.current !== words) speak(words);
      told.current = words;
    }, SETTLED_MS);
    return () => clearTimeout(timer);
  }, [words]);
}

const CONTROLS = 'button, a, input, textarea, select, [role="button"]';

const isControl = (target: EventTarget) =>
  target instanceof HTMLElement && (target.isContentEditable || target.closest(CONTROLS) !== null);

function Progress({
  progressLabel,
  stepCompleted = false,
  showStepStatus = true,
  showExit = true,
  exitAriaLabel = 'Exit tutorial',
  onExit,
}: TutorialCoachmarkProps) {
  return (
    <>
      {(showStepStatus || progressLabel) && (
        <div className={styles.progress}>
          {showStepStatus && (
            <span
              role="img"
              className={styles.status}
              aria-label={stepCompleted ? 'Step complete' : 'Step incomplete'}
              data-complete={stepCompleted}
              data-testid="onboarding-step-status"
            >
              {stepCompleted && <Check size={10} strokeWidth={3.5} aria-hidden />}
            </span>
          )}
          {progressLabel}
        </div>
      )}
      {showExit && (
        <IconButton
          label={exitAriaLabel}
          testId="onboarding-exit"
          className={styles.exit}
          onClick={onExit}
        >
          <X size={16} aria-hidden />
        </IconButton>
      )}
    </>
  );
}

/** The buttons: "Back" on the left, the others on the right, the main one last. */
function CoachmarkButtons({
  onBack,
  backLabel = 'Back',
  showBackIcon = true,
  ...props
}: TutorialCoachmarkProps) {
  const { primaryLabel, onPrimary, primaryDisabled } = props;
  const { secondaryLabel, onSecondary, tertiaryLabel, onTertiary } = props;
  const hasPrimary = primaryLabel && onPrimary;
  const hasSecondary = secondaryLabel && onSecondary;
  const hasTertiary = tertiaryLabel && onTertiary;
  if (!onBack && !hasPrimary && !hasSecondary && !hasTertiary) return null;
  return (
    <footer className={styles.ways}>
      {onBack && (
        <Button
          testId="onboarding-back"
          look="quiet"
          className={styles.back}
          icon={showBackIcon && <ArrowLeft size={14} aria-hidden />}
          onClick={onBack}
        >
          {backLabel}
        </Button>
      )}
      {hasTertiary && (
        <Button testId="onboarding-tertiary" look="quiet" onClick={onTertiary}>
          {tertiaryLabel}
        </Button>
      )}
      {hasSecondary && (
        <Button testId="onboarding-secondary" onClick={onSecondary}>
          {secondaryLabel}
        </Button>
      )}
      {hasPrimary && (
        <Button
          testId="onboarding-primary"
          look="primary"
          disabled={primaryDisabled}
          onClick={onPrimary}
        >
          {primaryLabel}
          <ArrowRight size={14} aria-hidden />
        </Button>
      )}
    </footer>
  );
}
