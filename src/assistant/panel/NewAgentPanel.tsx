/*
 * Shows the assistant's panel, keeps it drawn while it closes, and puts together its header,
 * conversation, message field and agreement dialog. The outer component holds what outlasts a
 * closing, such as the width, while OpenPanel holds the effects tied to being open. Those effects
 * end when leaving begins, not when the panel is removed. What is shown inside depends on the
 * assistant's store: the placeholder on an empty conversation, the dialog on an unsent turn.
 */
import { MessageSquarePlus, MessagesSquare, X } from 'lucide-react';
import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { uncoverSelection } from '../../canvas/view/focus.ts';
import { canvas, useScene } from '../../document/store.ts';
import { CrashGuard } from '../../ui/crash-guard.tsx';
import { holdKeys } from '../../ui/hold-keys.ts';
import { IconButton } from '../../ui/icon-button.tsx';
import { closeChat, openChat, useOpenView } from '../../ui/open-view.ts';
import { playClickSound } from '../../ui/sounds/use-sounds.ts';
import { Spinner } from '../../ui/spinner.tsx';
import { useLingering } from '../../ui/use-lingering.ts';
import { assistant } from '../assistant.ts';
import { Conversation } from '../chat/Conversation.tsx';
import { keepDraft } from '../run/kept-draft.ts';
import { AboveComposer } from './AboveComposer.tsx';
import { AgentPanelResizeHandle } from './AgentPanelResizeHandle.tsx';
import { Composer } from './Composer.tsx';
import { ConversationItems } from './ConversationItems.tsx';
import { DataAgreement } from './DataAgreement.tsx';
import { takeDroppedFiles } from './dropped-files.ts';
import { HistoryMenu } from './HistoryMenu.tsx';
import styles from './new-agent-panel.module.css';
import { AGENT_PANEL_DEFAULT_WIDTH, clampAgentPanelWidth } from './panel-width.ts';
import { takePastedContent } from './pasted-content.ts';
import { useConversation } from './use-conversation.ts';

/**
 * In milliseconds, how long the panel stays drawn after it is closed.
 */
const AGENT_PANEL_CLOSE_MS = 360;

/** The assistant's panel beside the canvas. The assistant goes on working while it is closed. */
export function NewAgentPanel() {
  const isOpen = useOpenView((view) => view.isChatOpen);
  // A closed view is passed as undefined, not false, so that nothing new is there to show and the
  // last value lingers.
  const { shown, isLeaving } = useLingering(isOpen || undefined, AGENT_PANEL_CLOSE_MS);
  // Kept here and not in OpenPanel, so the chosen width is still there when the panel opens again.
  const [width, setWidth] = useState(AGENT_PANEL_DEFAULT_WIDTH);
  // Runs from the mounting of this component, so the draft is also kept while the panel is closed.
  useEffect(keepDraft, []);
  return shown && <OpenPanel isLeaving={isLeaving} width={width} onResize={setWidth} />;
}

interface OpenPanelProps {
  isLeaving: boolean;
  width: number;
  onResize(width: number): void;
}

function OpenPanel({ isLeaving, width, onResize }: OpenPanelProps) {
  const panel = useRef<HTMLElement>(null);
  useEffect(() => {
    // When leaving begins, the cleanup of the earlier run has already let go of the keys, and
    // nothing is set up anew.
    if (isLeaving || !panel.current) return;
    playClickSound();
    // The message field is found by its role. The null of a failed search becomes undefined, and
    // the call below then gets neither field nor form.
    const words = panel.current.querySelector<HTMLElement>('[role="textbox"]') ?? undefined;
    // Whoever has answered a question by key is beside the next one, and before the text field.
    return holdKeys(panel.current, words, words?.closest('form') ?? undefined);
  }, [isLeaving]);
  useEffect(() => {
    if (isLeaving || !panel.current) return;
    // The animations can end after the cleanup has run. Without this flag the canvas would then be
    // moved for a panel that is closing, with nothing left to move it back.
    let isClosed = false;
    let moveBack: ReturnType<typeof uncoverSelection>;
    const sliding = panel.current.getAnimations();
    // A cancelled animation rejects its finished promise, so allSettled is used to go on in that
    // case too. With no animations it settles at once.
    void Promise.allSettled(sliding.map(({ finished }) => finished)).then(() => {
      if (!isClosed) moveBack = uncoverSelection();
    });
    return () => {
      isClosed = true;
      // Undefined if the panel closed before the slide ended, as nothing was moved then.
      moveBack?.();
    };
  }, [isLeaving]);
  // A layout effect sets the width before the browser paints, so the page does not show one frame
  // with the old value. A width of 420 gives '420px', and the property is removed as soon as
  // closing begins.
  useLayoutEffect(() => {
    if (isLeaving) return;
    const { style } = document.documentElement;
    style.setProperty('--beside-canvas', `${width}px`);
    return () => void style.removeProperty('--beside-canvas');
  }, [isLeaving, width]);
  useOpenNewestConversation();
  // Used as the key of CrashGuard, so another conversation starts with a fresh guard and is not
  // held back by the failure of the one before.
  const conversationId = useConversation((state) => state.conversationId);
  // While a turn waits for the agreement, everything below the header is inert, but the header
  // still works and the panel can be closed.
  const isAsked = useConversation(({ unsentTurn }) => unsentTurn !== undefined);
  const isEmpty = useConversation(
    ({ messages, toolCards }) => !messages.length && !toolCards.length,
  );
  return (
    <aside
      ref={panel}
      tabIndex={-1}
      className={styles.panel}
      style={{ width }}
      aria-label="Ask Morly"
      data-open={!isLeaving}
      data-canvas-overlay
      data-takes-cards
      data-owns-keys="except-undo"
      data-testid="new-agent-panel"
      inert={isLeaving}
      onKeyDown={(event) => {
        // Keys in the panel must not run shortcuts of the canvas.
        event.stopPropagation();
        // Escape first closes an open menu, wherever the focus is.
        const hasMenu = event.currentTarget.querySelector(':popover-open') !== null;
        // A child that has used Escape itself and prevented the default keeps the panel open.
        if (event.key === 'Escape' && !event.defaultPrevented && !hasMenu) closeChat();
      }}
    >
      <AgentPanelResizeHandle
        width={width}
        onResize={(wanted) => onResize(clampAgentPanelWidth(wanted, window.innerWidth))}
      />
      <header className={styles.header}>
        <IconButton
          label="New conversation"
          testId="new-agent-new-conversation-button"
          onClick={() => {
            // openChat follows even though the panel is open, because it brings the focus back to
            // the message field.
            assistant.startNewConversation();
            openChat();
          }}
        >
          <MessageSquarePlus size={16} aria-hidden />
        </IconButton>
        <h2>Ask Morly</h2>
        <HistoryMenu panelWidth={width} />
        <IconButton label="Close agent" testId="new-agent-close" onClick={closeChat}>
          <X size={16} aria-hidden />
        </IconButton>
      </header>
      {/* While the agreement covers this part, the keyboard can't reach it either. */}
      <div
        className={styles.below}
        inert={isAsked}
        onPaste={takePastedContent}
        {...takeDroppedFiles}
      >
        {isEmpty && <ConversationPlaceholder />}
        <Conversation>
          <CrashGuard key={conversationId} instead={<CouldNotShow />}>
            <ConversationItems />
          </CrashGuard>
        </Conversation>
        <AboveComposer />
        <Composer panelWidth={width} />
      </div>
      {isAsked && <DataAgreement />}
    </aside>
  );
}

const CouldNotShow = () => (
  <p role="alert">This conversation is kept, but can't be shown. A new one can be begun above.</p>
);

function ConversationPlaceholder() {
  const asksFirst = useConversation((state) => state.toolPermissionMode === 'request');
  const isOpening = useConversation((state) => state.isOpening);
  // Checked first, so a conversation that is still loading is not taken for an empty one.
  if (isOpening) {
    return (
      <p role="status" className={styles.opening}>
        <Spinner size={20} />
        Loading history...
      </p>
    );
  }
  return (
    <div className={styles.placeholder}>
      <span className={styles.mark}>
        <MessagesSquare size={20} aria-hidden />
      </span>
      <h3>Ask Morly</h3>
      <p>
        Say what you want to see. Morly builds the nodes
        {asksFirst && ', and asks before anything is generated or deleted'}.
      </p>
    </div>
  );
}

/** Opens the project's newest conversation together with the panel. */
function useOpenNewestConversation() {
  // A new project gets its id when it is saved for the first time, and has no older conversation.
  const opening = useScene(({ openings }) => openings);
  // Runs when OpenPanel is mounted and whenever openings changes. A value of 0 means there is
  // nothing to load yet.
  useEffect(() => {
    // The id is read here without subscribing to it, so a first save that assigns one does not
    // start a load.
    if (opening && canvas.getState().workflowId) void assistant.openNewestConversation();
  }, [opening]);
}
