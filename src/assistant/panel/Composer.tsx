/*
 * Draws the field for the next message and lets typing, the slash menu and dictation write into
 * one draft kept in the useDraft store. Text that does not come from typing passes through
 * writeAndReturn, which also gives the field the focus. Keys go first to the slash menu, then to
 * the deletion of model tags, then to sending. The panel width is handed in and decides how the
 * buttons below are laid out.
 */
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { useOpenView } from '../../ui/open-view.ts';
import { PromptInput, PromptInputHeader } from '../../ui/prompt-input/prompt-input.tsx';
import { insertTextAtCursor } from '../../voice/insert-text.ts';
import { useVoiceInput } from '../../voice/use-voice-input.ts';
import { VoiceRecorderOverlay } from '../../voice/VoiceRecorderOverlay.tsx';
import { assistant } from '../assistant.ts';
import { AgentAttachmentCard } from '../composer/AgentAttachmentCard.tsx';
import { AgentAttachmentStrip } from '../composer/AgentAttachmentStrip.tsx';
import { AgentPromptEditor } from '../composer/AgentPromptEditor.tsx';
import { keepDraftBack } from '../composer/attach-files.ts';
import { type Selection, setComposerCaret } from '../composer/composer-text.ts';
import { removeModelTagAtCaret } from '../composer/model-tags.ts';
import { SlashModelMenu } from '../composer/SlashModelMenu.tsx';
import { sendDraft } from '../composer/send-draft.ts';
import { useSlashMenu } from '../composer/use-slash-menu.ts';
import { useModelTags } from '../model-tags.ts';
import { attach, detach, useDraft, writeDraft } from '../run/draft.ts';
import { isGenerationApprovalCard } from '../trace/tool-cards.ts';
import { ComposerFooter } from './ComposerFooter.tsx';
import styles from './composer.module.css';
import { useConversation } from './use-conversation.ts';

/** From this width on, the buttons below the field have room for their text. */
const ROOMY = 408;

/** The field for the next message, with its attachments and buttons. */
export function Composer({ panelWidth }: { panelWidth: number }) {
  const { text, cursorIndex, attachments } = useDraft();
  const editor = useRef<HTMLDivElement>(null);
  const voice = useVoiceInput();
  // Text of spaces or line breaks alone counts as empty, while a single attachment is enough to
  // make the draft sendable.
  const isEmpty = !text.trim() && attachments.length === 0;
  const isRunning = useConversation((state) => state.isRunning);
  /** What the person has tried to send while the assistant was working. */
  const [textTooEarly, setTextTooEarly] = useState<string>();
  const menu = useSlashMenu({
    editor,
    text,
    cursorIndex,
    panelWidth,
    tags: useModelTags(),
    write: writeAndReturn,
  });

  /** Changes the text and returns to the field, which puts the cursor there when it is drawn. */
  function writeAndReturn(value: string, cursor: number) {
    // The focus comes first, so the field already has it when the new text and cursor are drawn.
    editor.current?.focus();
    writeDraft(value, cursor);
  }

  // The shallow comparison keeps an equal object with a new identity from running the effect below
  // again.
  const added = useOpenView(useShallow(({ forAssistant }) => forAssistant));
  useEffect(() => {
    // Clearing forAssistant changes added to undefined, so the effect runs a second time and ends
    // here.
    if (!added) return;
    // Emptied before attaching, so a request is taken once and the same attachments can be handed
    // over again later.
    useOpenView.setState({ forAssistant: undefined });
    attach(added.attachments);
    // Read from the store after attach, because the cursorIndex of this render is from before it.
    const { cursorIndex } = useDraft.getState();
    // A panel that is opening first notes where the focus returns to.
    queueMicrotask(() => {
      editor.current?.focus();
      if (editor.current) setComposerCaret(editor.current, cursorIndex);
    });
  }, [added]);

  // A key used by the menu goes no further. Backspace or Delete beside a model tag removes the
  // tag, Enter without Shift sends, and the rest is left to the browser.
  function handleKey(event: KeyboardEvent, { start, end }: Selection) {
    if (menu.handleKey(event)) return;
    // Any other key gives undefined here, so no removal is tried and the Enter check comes next.
    const deletion = { Backspace: 'backward', Delete: 'forward' }[event.key];
    const removed = deletion && removeModelTagAtCaret(text, start, end, deletion as 'backward');
    if (removed) {
      menu.allow();
      writeAndReturn(removed.value, removed.cursorIndex);
    } else if (event.key === 'Enter' && !event.shiftKey) {
      // Remembers the exact text that was tried. After Enter on "hello" during a run, the
      // explanation stays while the field still holds "hello" and goes as soon as it becomes
      // "hello!".
      setTextTooEarly(isRunning && !isEmpty ? text : undefined);
      void sendDraft();
    } else {
      // Leaving before preventDefault lets ordinary typing and Shift+Enter work as usual.
      return;
    }
    event.preventDefault();
  }

  async function confirmDictation() {
    const words = await voice.confirm();
    // Without any words the draft and the focus stay as they are.
    if (!words) return;
    // The draft may have changed during the wait for the words, so it is read afresh instead of
    // using the text of the render that made this function.
    const draft = useDraft.getState();
    const { value, cursor } = insertTextAtCursor(draft.text, draft.cursorIndex, words);
    writeAndReturn(value, cursor);
  }

  useEffect(() => {
    // The conversation shows the error of this store, so a voice failure appears there. An
    // undefined voice error leaves an error already in the store alone.
    if (voice.error) assistant.store.setState({ error: voice.error });
  }, [voice.error]);

  return (
    <PromptInput
      className={styles.composer}
      tabIndex={-1}
      aria-label="Next message"
      data-narrow={panelWidth < ROOMY || undefined}
      onSubmit={sendDraft}
    >
      <SlashModelMenu menu={menu} />
      <PromptInputHeader>
        {attachments.length > 0 && (
          <AgentAttachmentStrip itemCount={attachments.length}>
            {attachments.map((attachment) => (
              <AgentAttachmentCard
                key={attachment.id}
                attachment={attachment}
                onRemove={() => detach(attachment.id)}
              />
            ))}
          </AgentAttachmentStrip>
        )}
      </PromptInputHeader>
      <div className={styles.field}>
        <AgentPromptEditor
          editor={editor}
          cursorIndex={cursorIndex}
          value={text}
          placeholder="Send a message to Morly"
          testId="new-agent-prompt-input"
          onChange={(value, cursor) => {
            // Typing also keeps back a message that waits for its files, so a text still being
            // edited is not sent.
            menu.allow();
            keepDraftBack();
            writeDraft(value, cursor);
          }}
          onSelectionChange={({ start }) => useDraft.setState({ cursorIndex: start })}
          onKeyDown={handleKey}
        />
        {voice.isBusy && (
          <VoiceRecorderOverlay
            field={editor}
            levelsRef={voice.levelsRef}
            isStarting={voice.isStarting}
            isTranscribing={voice.isTranscribing}
            trouble={voice.trouble}
            onConfirm={confirmDictation}
            onCancel={voice.cancel}
          />
        )}
      </div>
      {isRunning && textTooEarly === text && <WhyNotSent />}
      <ComposerFooter
        isEmpty={isEmpty}
        isDictating={voice.isBusy}
        onDictate={voice.supported ? voice.start : undefined}
      />
    </PromptInput>
  );
}

function WhyNotSent() {
  // An approval card means the run waits for the person, so the advice is to answer. Otherwise the
  // advice is to wait.
  const isAsked = useConversation(({ toolCards }) => toolCards.some(isGenerationApprovalCard));
  return (
    <p role="status" className={styles.whyNotSent} data-testid="new-agent-why-not-sent">
      {isAsked
        ? 'Answer the question above first.'
        : 'Morly is still working. Send this when it has finished.'}
    </p>
  );
}
