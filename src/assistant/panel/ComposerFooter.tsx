/*
 * Draws the row of buttons below the message field: files, assistant settings, voice input and the
 * send button. The settings are read from and written to the assistant's store, so a click reaches
 * the next render through that store and not through props. The state of attaching files comes
 * from a store of its own, which the upload button and SendButton share. While a run goes on, the
 * settings are locked and the send button turns into one that cancels.
 */
import { Brain, Hand, Mic, Paperclip, Square } from 'lucide-react';
import { useRef } from 'react';
import { ignoreDoubleClick } from '../../ui/ignore-double-click.ts';
import { openChat } from '../../ui/open-view.ts';
import {
  PromptInputButton,
  PromptInputFooter,
  PromptInputSubmit,
  PromptInputTools,
} from '../../ui/prompt-input/prompt-input.tsx';
import { Spinner } from '../../ui/spinner.tsx';
import { speak } from '../../ui/spoken-news.tsx';
import { Tooltip } from '../../ui/tooltip/Tooltip.tsx';
import { TooltipGroup } from '../../ui/tooltip/TooltipGroup.tsx';
import { isFreeModel } from '../agent-models.ts';
import { assistant } from '../assistant.ts';
import { attachFilesToComposer, keepDraftBack, useAttaching } from '../composer/attach-files.ts';
import { AGENT_ATTACHMENT_ACCEPT } from '../composer/send-files.ts';
import { AgentModelMenu } from './AgentModelMenu.tsx';
import styles from './composer.module.css';
import { useConversation } from './use-conversation.ts';

interface ComposerFooterProps {
  /**
   * True when the draft has neither visible text nor attachments. Files still being attached are
   * not counted, so SendButton checks for them itself.
   */
  isEmpty: boolean;
  isDictating: boolean;
  /**
   * Left out where voice input is not supported, and the microphone button is then not drawn.
   */
  onDictate?(): void;
}

/** The settings of the assistant, and the button that sends the message or stops the run. */
export function ComposerFooter({ isEmpty, isDictating, onDictate }: ComposerFooterProps) {
  const isRunning = useConversation((state) => state.isRunning);
  // The toggle for isDeep needs the model: with a free model it can be switched off but not on.
  // For example, isDeep false with a free model stays false, and with another model becomes true.
  const modelName = useConversation((state) => state.modelName);
  const isDeep = useConversation((state) => state.dazoRedaring);
  // Any mode other than 'auto' is shown as 'Request', and a click on it changes to 'auto'.
  const mode = useConversation((state) => state.toolPermissionMode);
  const { setState } = assistant.store;
  const isAttaching = useAttaching((state) => state.isAttaching);
  // Stays null when window.morlavex is set, because the file input is not drawn then. The upload
  // button uses this to choose between the two ways of picking files.
  const picker = useRef<HTMLInputElement>(null);

  return (
    <PromptInputFooter>
      {!window.morlavex && (
        <input
          ref={picker}
          type="file"
          hidden
          multiple
          accept={AGENT_ATTACHMENT_ACCEPT}
          data-testid="new-agent-document-input"
          onChange={({ target }) => {
            // Copied into an array first, because emptying the input's value below also empties
            // its list of files.
            const files = [...(target.files ?? [])];
            // Without this, choosing the same files again would cause no event.
            target.value = '';
            // An empty choice starts nothing. The promise is not awaited, and progress is followed
            // through useAttaching.
            if (files.length > 0) void attachFilesToComposer(files);
          }}
        />
      )}
      <TooltipGroup as={PromptInputTools}>
        <Tooltip label="Upload Files">
          <PromptInputButton
            aria-label="Upload files"
            data-testid="new-agent-document-upload"
            disabled={isRunning || isAttaching}
            onClick={() => {
              // The cursor waits in the text field for what is written about the files.
              openChat();
              // With an input, its click opens the browser's file dialog and the change handler
              // attaches the result. Without one, attachFilesToComposer is called with no files.
              if (picker.current) picker.current.click();
              else attachFilesToComposer();
            }}
          >
            {isAttaching ? <Spinner size={14} /> : <Paperclip size={16} aria-hidden />}
          </PromptInputButton>
        </Tooltip>
        <Tooltip label="DazoRedar">
          <PromptInputButton
            aria-label="Toggle DazoRedar"
            aria-pressed={isDeep}
            data-testid="new-agent-deep-thinking-toggle"
            disabled={isRunning}
            onClick={() => setState({ dazoRedaring: !isDeep && !isFreeModel(modelName) })}
          >
            <Brain size={16} aria-hidden />
          </PromptInputButton>
        </Tooltip>
        <AgentModelMenu disabled={isRunning} />
        <Tooltip label="Generation Rule">
          <PromptInputButton
            className={styles.mode}
            aria-label="Generation permission"
            aria-pressed={mode === 'auto'}
            data-mode={mode}
            data-testid="new-agent-tool-permission-mode"
            disabled={isRunning}
            onClick={() => setState({ toolPermissionMode: mode === 'auto' ? 'request' : 'auto' })}
          >
            <Hand size={16} aria-hidden />
            <span className={styles.inRoomyPanel}>{mode === 'auto' ? 'Yolo' : 'Request'}</span>
          </PromptInputButton>
        </Tooltip>
      </TooltipGroup>
      <PromptInputTools>
        {onDictate && (
          <Tooltip label="Voice input">
            <PromptInputButton
              aria-label="Start voice input"
              data-testid="new-agent-voice-input"
              disabled={isRunning || isDictating}
              // The cursor stays in the text field.
              onPointerDown={(event) => event.preventDefault()}
              onClick={onDictate}
            >
              <Mic size={16} aria-hidden />
            </PromptInputButton>
          </Tooltip>
        )}
        <SendButton isEmpty={isEmpty} />
      </PromptInputTools>
    </PromptInputFooter>
  );
}

/** Sends the message, keeps it back while it waits for its files, or stops the run. */
function SendButton({ isEmpty }: { isEmpty: boolean }) {
  const isRunning = useConversation((state) => state.isRunning);
  const modelName = useConversation((state) => state.modelName);
  const { isAttaching, isAwaited } = useAttaching();
  // The order of the three cases matters: a run always offers its cancel button, even if a message
  // is also waiting for files.
  if (isRunning) {
    return (
      <button
        type="button"
        className={styles.cancel}
        data-testid="new-agent-cancel-run"
        onClick={ignoreDoubleClick(() => {
          // Stops the run before the news is spoken. ignoreDoubleClick wraps both, so they go
          // together.
          assistant.cancelRun();
          speak('Morly has stopped');
        })}
      >
        <Square size={10} fill="currentColor" aria-hidden />
        Cancel run
      </button>
    );
  }
  // The message has been sent off by the person but still waits for its files. Pressing here calls
  // keepDraftBack, the same as typing in the field does.
  if (isAwaited) {
    return (
      <button
        type="button"
        className={styles.cancel}
        aria-label="Waiting for file. Press to keep the message back"
        data-testid="new-agent-waits-for-file"
        // The second click of a double click on the send button.
        onClick={ignoreDoubleClick(keepDraftBack)}
      >
        <Spinner size={14} />
        <span>
          Waiting<span className={styles.inRoomyPanel}> for file</span>
        </span>
      </button>
    );
  }
  // An empty draft can be sent while files are still being attached: isEmpty true and isAttaching
  // true leave the button enabled, provided a model is chosen. Without a model name it is disabled
  // in any case. The click count in event.detail is 2 for the second click of a double click,
  // which is stopped, and 0 for the keyboard, which passes.
  return (
    <PromptInputSubmit
      data-testid="new-agent-send-button"
      disabled={(isEmpty && !isAttaching) || !modelName}
      // A double click on "Cancel run" must not send what is being written.
      onClick={(event) => event.detail > 1 && event.preventDefault()}
    />
  );
}
