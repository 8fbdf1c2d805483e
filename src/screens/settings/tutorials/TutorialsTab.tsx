/*
 * Shows the progress of the Quickstart tutorial, its reward and a list of tutorials that can't be
 * started yet. Everything about progress comes in through the props, and nothing is stored here.
 * The buttons call back to the owner of the tutorial and then close the settings, so that the
 * canvas comes into view.
 */
import { Play } from 'lucide-react';
import { clamp } from '../../../../shared/clamp.ts';
import { bundledMediaUrl } from '../../../backend/media-url.ts';
import { Button } from '../../../ui/button.tsx';
import { closeSettings } from '../open-state.ts';
import settings from '../settings.module.css';
import styles from './tutorials.module.css';

interface TutorialView {
  tutorialId: string;
  version: number;
  status: 'not_started' | 'in_progress' | 'skipped' | 'completed';
  /**
   * This count may lie outside the range of required steps; the card limits it before showing it.
   */
  completedStepCount: number;
  requiredStepCount: number;
  rewardStatus: 'locked' | 'syncing' | 'granted';
}

export interface TutorialsTabProps {
  tutorialView: TutorialView;
  /**
   * Each of these callbacks may be missing, and the button that depends on it is then disabled.
   */
  onContinueTutorial?(): void;
  onReplayTutorial?(): void;
  onRestartTutorial?(): void;
}

/**
 * Holds one text for each reward status. A new status in TutorialView needs an entry here, since
 * the tab looks its text up by that key.
 */
const REWARDS = {
  granted: 'Unlocked permanently: hummingbird Blueprint and three motion-prompt recipes.',
  syncing: 'Reward syncing with your account.',
  locked: 'Complete the deterministic Quickstart steps to unlock.',
};

/**
 * The keys serve as React keys and as part of the test ids, so they must stay unique; the values
 * are the titles shown.
 */
const PLANNED = {
  'canvas-navigation': 'Canvas navigation and selection',
  'nodes-connectors': 'Nodes, connectors, and queueing',
  'assets-blueprints': 'Assets and Blueprints',
  'morly-permissions': 'Morly, permissions, and approvals',
};

/** The tutorials with their progress, and the buttons to start or continue them. */
export const TutorialsTab = (props: TutorialsTabProps) => (
  <div className={styles.tab} data-testid="tutorials-settings">
    <QuickstartCard {...props} />
    <section
      className={styles.reward}
      data-testid="tutorial-quickstart-reward"
      data-reward-status={props.tutorialView.rewardStatus}
    >
      <h3>Cinematic Motion Starter Pack</h3>
      <p className={settings.dim}>{REWARDS[props.tutorialView.rewardStatus]}</p>
    </section>
    {Object.entries(PLANNED).map(([id, title]) => (
      // biome-ignore lint/a11y/useSemanticElements: it is a row to read, not a part of a form.
      <div
        key={id}
        className={styles.planned}
        role="group"
        aria-label={title}
        aria-disabled
        data-testid={`tutorial-card-${id}`}
        data-tutorial-status="coming-soon"
      >
        <span>{title}</span>
        <span>Coming soon</span>
      </div>
    ))}
  </div>
);

/**
 * The status decides which buttons appear. A completed tutorial offers a replay, others offer to
 * start or continue, and whatever has been started can also be restarted.
 */
function QuickstartCard({
  tutorialView: { status, completedStepCount, requiredStepCount },
  onContinueTutorial,
  onReplayTutorial,
  onRestartTutorial,
}: TutorialsTabProps) {
  // At least one step is assumed, so the division below can't be by zero and the progress bar has
  // a maximum above its minimum.
  const required = Math.max(1, requiredStepCount);
  // With 5 required steps, a count of 7 becomes 5 and a count of -1 becomes 0, so the text and the
  // bar stay within their limits.
  const done = clamp(completedStepCount, 0, required);
  const isComplete = status === 'completed';
  // A skipped tutorial counts as started too, so it offers "Continue" and "Restart from
  // beginning".
  const isStarted = status !== 'not_started';
  // Completion fills the bar whatever the step count says. Otherwise 2 of 3 steps give 67 percent.
  const share = isComplete ? 100 : Math.round((done / required) * 100);
  return (
    <section
      className={styles.card}
      aria-label="Quickstart: image-to-video"
      data-testid="tutorial-card-quickstart-image-to-video"
      data-tutorial-status={status}
    >
      <img
        src={bundledMediaUrl('./onboarding/core-v1/thumbnail.webp')}
        alt="Chrome hummingbird tutorial"
        draggable={false}
      />
      <div className={styles.words}>
        <div>
          <h3>Quickstart: image-to-video</h3>
          <p className={settings.dim}>
            Create a complete AI shot with Morlavex Image Lite and Omni.
          </p>
        </div>
        <span className={styles.pill} data-testid="tutorial-quickstart-status">
          {isComplete ? 'Complete' : `${done}/${required}`}
        </span>
      </div>
      <div
        className={styles.bar}
        role="progressbar"
        aria-label="Quickstart progress"
        aria-valuenow={done}
        aria-valuemin={0}
        aria-valuemax={required}
        data-testid="tutorial-quickstart-progress"
      >
        <i style={{ width: `${share}%` }} />
      </div>
      <div className={styles.ways}>
        {isComplete ? (
          <PracticeCanvasButton
            testId="tutorial-quickstart-replay"
            look="primary"
            onChoose={onReplayTutorial}
          >
            Replay
          </PracticeCanvasButton>
        ) : (
          <PracticeCanvasButton
            testId="tutorial-quickstart-continue"
            look="primary"
            onChoose={onContinueTutorial}
          >
            {isStarted ? 'Continue' : 'Start'}
          </PracticeCanvasButton>
        )}
        {isStarted && (
          <PracticeCanvasButton
            testId="tutorial-quickstart-restart"
            look="plain"
            onChoose={onRestartTutorial}
          >
            Restart from beginning
          </PracticeCanvasButton>
        )}
      </div>
    </section>
  );
}

interface PracticeCanvasButtonProps {
  testId: string;
  look: 'primary' | 'plain';
  /**
   * The type asks for this prop even when its value is undefined, so a caller can't leave it out
   * by accident. Undefined disables the button, which would otherwise close the settings without
   * starting anything.
   */
  onChoose: (() => void) | undefined;
  children: string;
}

/** A button that goes to the practice canvas and closes this window. */
const PracticeCanvasButton = ({ testId, look, onChoose, children }: PracticeCanvasButtonProps) => (
  <Button
    testId={testId}
    look={look}
    icon={look === 'primary' && <Play size={14} aria-hidden />}
    disabled={!onChoose}
    onClick={() => {
      // The callback runs before the window closes. If it throws, the settings stay open; a
      // promise that it returned would not be awaited.
      onChoose?.();
      closeSettings();
    }}
  >
    {children}
  </Button>
);
