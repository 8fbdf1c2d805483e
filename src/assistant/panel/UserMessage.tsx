/*
 * Shows one message of the person in the conversation, with its attachments, text and a footer for
 * copying and editing. Pressing the pencil puts the message into the store for edited messages;
 * that switches this component from the bubble to `EditBox`, which reads and writes the same store
 * rather than state of its own. Sending or cancelling clears the message id there, so the bubble
 * comes back. A sent edit goes out as a new message that names the one it replaces.
 */
import { Pencil } from 'lucide-react';
import { type KeyboardEvent, useEffect, useRef } from 'react';
import { Button } from '../../ui/button.tsx';
import { openChat } from '../../ui/open-view.ts';
import { timeOfDay } from '../../ui/time-of-day.ts';
import { assistant } from '../assistant.ts';
import { CopyMessageButton } from '../chat/CopyMessageButton.tsx';
import { Message, MessageBubble } from '../chat/Message.tsx';
import { ModelTagText } from '../chat/ModelTagText.tsx';
import messageStyles from '../chat/message.module.css';
import { AgentAttachmentCard } from '../composer/AgentAttachmentCard.tsx';
import { AgentAttachmentStrip } from '../composer/AgentAttachmentStrip.tsx';
import { AgentPromptEditor } from '../composer/AgentPromptEditor.tsx';
import { type Selection, setComposerCaret } from '../composer/composer-text.ts';
import { removeModelTagAtCaret } from '../composer/model-tags.ts';
import { editMessage, endEditing, useEditedMessage } from '../run/draft.ts';
import type { AgentChatMessage } from '../trace/messages.ts';
import { useConversation } from './use-conversation.ts';
import styles from './user-message.module.css';

/** A message of the person. The last one can be edited and sent again. */
export function UserMessage({ message, isLast }: { message: AgentChatMessage; isLast: boolean }) {
  const { text, attachments, timestamp, dazoRedaring } = message;
  // A message that is no longer the last one can't be edited.
  const isEditing = useEditedMessage(({ messageId }) => messageId === message.id) && isLast;
  const isRunning = useConversation((state) => state.isRunning);
  const footer = (
    <>
      <time dateTime={timestamp}>{timeOfDay(timestamp)}</time>
      {text && <CopyMessageButton text={text} />}
      {isLast && (
        <button
          type="button"
          className={messageStyles.small}
          aria-label="Edit message"
          data-testid="agent-edit-message"
          disabled={isRunning}
          onClick={() => editMessage(message)}
        >
          <Pencil size={13} aria-hidden />
        </button>
      )}
    </>
  );
  // While the message is edited, the box stands in for both the bubble and the footer, but the
  // attachments stay visible. A message of attachments alone, or of nothing but spaces, gets no
  // bubble.
  return (
    <Message from="user" footer={!isEditing && footer}>
      {attachments.length > 0 && (
        <AgentAttachmentStrip itemCount={attachments.length}>
          {attachments.map((attachment, index) => (
            <AgentAttachmentCard
              key={attachment.id ?? index}
              attachment={attachment}
              size="message"
            />
          ))}
        </AgentAttachmentStrip>
      )}
      {isEditing && <EditBox message={message} />}
      {!isEditing && text.trim() && (
        <MessageBubble>
          <ModelTagText text={text} />
        </MessageBubble>
      )}
      {dazoRedaring && <span className={styles.mode}>DazoRedar On</span>}
    </Message>
  );
}

function EditBox({ message }: { message: AgentChatMessage }) {
  const editor = useRef<HTMLDivElement>(null);
  const { text, cursorIndex } = useEditedMessage();
  // The store's own setter merges, so writing text and caret leaves the `messageId` in place that
  // keeps this box open.
  const { setState: write } = useEditedMessage;
  useEffect(() => {
    editor.current?.focus();
    // The caret is read straight from the store because this runs once, after mounting; later
    // moves of the caret are not its concern. After `editMessage` it stands behind the last
    // character.
    if (editor.current) setComposerCaret(editor.current, useEditedMessage.getState().cursorIndex);
  }, []);
  const close = () => {
    endEditing();
    // The focus returns to the message field.
    openChat();
  };

  async function send() {
    // Enter calls this directly and so gets past the disabled button, which is why empty text is
    // checked here again. A run may also have started since the box was opened.
    if (!text.trim() || assistant.store.getState().isRunning) return;
    // Closing comes before the request, so the box doesn't wait for the answer. `text` and
    // `message` are values of this render and stay usable after the store has changed.
    close();
    const { attachments, id: replaces } = message;
    await assistant.sendAgentMessage({ text, attachments, replaces });
  }
  function handleKey(event: KeyboardEvent, { start, end }: Selection) {
    // Keys other than these two give undefined, and `removed` is then undefined as well.
    const deletion = { Backspace: 'backward', Delete: 'forward' }[event.key];
    const removed = deletion && removeModelTagAtCaret(text, start, end, deletion as 'backward');
    if (removed) write({ text: removed.value, cursorIndex: removed.cursorIndex });
    else if (event.key === 'Enter' && !event.shiftKey) void send();
    else if (event.key === 'Escape') close();
    else return;
    // Reached only by keys that were dealt with above. Everything else, Shift+Enter included, has
    // returned and is left to the editor.
    event.preventDefault();
  }
  return (
    <div className={styles.edit} data-testid="agent-edit-box">
      <AgentPromptEditor
        editor={editor}
        value={text}
        cursorIndex={cursorIndex}
        placeholder="Send a message to Morly"
        testId="agent-edit-input"
        onChange={(value, cursor) => write({ text: value, cursorIndex: cursor })}
        onSelectionChange={() => {}}
        onKeyDown={handleKey}
      />
      <div className={styles.buttons}>
        <Button testId="agent-edit-cancel" look="quiet" onClick={close}>
          Cancel
        </Button>
        <Button testId="agent-edit-send" look="primary" disabled={!text.trim()} onClick={send}>
          Send
        </Button>
      </div>
    </div>
  );
}
