/*
 * Shows a corner button that opens into a panel for writing feedback, attaching pictures and
 * sending them. What is written, the phase and the error live in the useFeedback store, so each
 * component here reads the store directly and takes no props. User actions write to the store or
 * call the functions of feedback.ts, and the components render again from the result. Local state
 * is kept for things that may vanish with the panel, such as the clear question and the enlarged
 * picture.
 */
import { Check, ImagePlus, MessageSquareWarning, Minus, Trash2, Workflow, X } from 'lucide-react';
import { type ClipboardEvent, useEffect, useRef, useState } from 'react';
import { parseCanvasClipboardHtml } from '../../canvas/clipboard/read-html.ts';
import { pointOutNode } from '../../canvas/view/focus.ts';
import { Button } from '../../ui/button.tsx';
import { Dialog } from '../../ui/dialog.tsx';
import { IconButton } from '../../ui/icon-button.tsx';
import {
  AttachmentItem,
  AttachmentPreview,
  AttachmentRemoveButton,
  Attachments,
} from '../../ui/prompt-input/attachments.tsx';
import {
  PromptInput,
  PromptInputBody,
  PromptInputButton,
  PromptInputFooter,
  PromptInputHeader,
  PromptInputSubmit,
  PromptInputTextarea,
} from '../../ui/prompt-input/prompt-input.tsx';
import { useSounds } from '../../ui/sounds/use-sounds.ts';
import { Spinner } from '../../ui/spinner.tsx';
import { Tooltip } from '../../ui/tooltip/Tooltip.tsx';
import { Window } from '../../ui/window.tsx';
import styles from './feedback.module.css';
import {
  addImages,
  canSend,
  clearFeedback,
  type FeedbackAttachment,
  IMAGE_TYPES,
  removeAttachment,
  sendFeedback,
  useFeedback,
} from './feedback.ts';

/**
 * How long an error stays in view, in milliseconds, before it is emptied.
 */
const ERROR_MS = 10_000;

/** Sends feedback with screenshots and the data of recent generations. */
export function FeedbackDialog() {
  const { isOpen, phase, error } = useFeedback();
  const { playClickSound, playHoverSound } = useSounds();
  // Empties the error after ten seconds. The effect sits here and not in Message because this
  // component stays mounted while the panel is minimized, so the countdown goes on. A different
  // error text runs the cleanup first, so the old timer can't cut the new message short.
  useEffect(() => {
    if (!error) return;
    const timer = setTimeout(() => useFeedback.setState({ error: '' }), ERROR_MS);
    return () => clearTimeout(timer);
  }, [error]);
  return (
    <div
      className={styles.corner}
      data-canvas-overlay
      data-testid="feedback-indicator"
      data-open={isOpen}
    >
      {isOpen ? (
        <section className={styles.panel} aria-label="Send Feedback">
          <Heading />
          <Message />
          {phase !== 'idle' && <Progress />}
        </section>
      ) : (
        <Tooltip label="Send feedback">
          <button
            type="button"
            className={styles.button}
            aria-label="Send quick feedback"
            data-testid="feedback-button"
            onPointerEnter={playHoverSound}
            onClick={() => {
              playClickSound();
              // Opening changes this one field, so text and pictures from before the panel was
              // minimized are there again.
              useFeedback.setState({ isOpen: true });
            }}
          >
            <MessageSquareWarning size={17} aria-hidden />
          </button>
        </Tooltip>
      )}
    </div>
  );
}

/**
 * The title row, with two ways to leave: minimizing sets isOpen to false and keeps the draft,
 * while clearing asks first. Confirming calls clearFeedback, which also closes the panel. That
 * unmounts this component together with its question, so isClearing needs no reset on that path.
 */
function Heading() {
  const [isClearing, setClearing] = useState(false);
  return (
    <header className={styles.heading}>
      <div>
        <h2>Send Feedback</h2>
        <p>Includes recent run data</p>
      </div>
      <IconButton label="Clear feedback" testId="feedback-clear" onClick={() => setClearing(true)}>
        <Trash2 size={15} aria-hidden />
      </IconButton>
      <IconButton
        label="Minimize feedback"
        testId="feedback-minimize"
        onClick={() => useFeedback.setState({ isOpen: false })}
      >
        <Minus size={16} aria-hidden />
      </IconButton>
      {isClearing && (
        <Dialog
          title="Are you sure you want to clear this feedback?"
          text="What you wrote and attached is removed."
          testId="feedback-clear-confirmation"
          onCancel={() => setClearing(false)}
        >
          <Button testId="feedback-clear-cancel" look="quiet" onClick={() => setClearing(false)}>
            Cancel
          </Button>
          <Button testId="feedback-clear-confirm" look="danger" onClick={clearFeedback}>
            Clear Feedback
          </Button>
        </Dialog>
      )}
    </header>
  );
}

/**
 * The form itself. Typing writes straight to the store, and submitting calls sendFeedback without
 * arguments because it reads the same store. An attachment with a nodeId leads to its node on the
 * canvas when clicked; one without opens enlarged in a window. The alert paragraph is rendered
 * even when the error is empty, so that screen readers notice when text arrives in it.
 */
function Message() {
  // The whole state is kept in a variable as well, because canSend takes it to decide whether the
  // send button is enabled.
  const state = useFeedback();
  const { message, attachments, phase, error } = state;
  // The screenshot that is shown enlarged; undefined while the preview is closed.
  const [shown, setShown] = useState<FeedbackAttachment>();
  // The file input is hidden, so the "Add screenshots" button clicks it through this ref.
  const picker = useRef<HTMLInputElement>(null);
  return (
    <>
      <PromptInput className={styles.form} onSubmit={sendFeedback}>
        <PromptInputHeader>
          {attachments.length > 0 && (
            <Attachments>
              {attachments.map((one) => (
                <AttachmentItem
                  key={one.id}
                  data={{ id: one.id, name: one.name, mediaType: 'Image', previewUrl: one.dataUrl }}
                  onRemove={() => removeAttachment(one.id)}
                >
                  <button
                    type="button"
                    className={styles.picture}
                    aria-label={one.nodeId ? `Show ${one.name} on the canvas` : `View ${one.name}`}
                    data-testid={`feedback-${one.kind}`}
                    onClick={() => (one.nodeId ? pointOutNode(one.nodeId) : setShown(one))}
                  >
                    <AttachmentPreview className={styles.thumbnail} />
                    {one.nodeId && <Workflow size={12} className={styles.mark} aria-hidden />}
                  </button>
                  <AttachmentRemoveButton />
                </AttachmentItem>
              ))}
            </Attachments>
          )}
        </PromptInputHeader>
        <PromptInputBody>
          <PromptInputTextarea
            autoFocus
            className={styles.message}
            aria-label="Feedback"
            placeholder="What happened? Paste nodes or screenshots here."
            maxLength={4000}
            // The text is sent already, so changes would be lost.
            readOnly={phase !== 'idle'}
            value={message}
            data-testid="feedback-message-input"
            onChange={({ currentTarget }) => useFeedback.setState({ message: currentTarget.value })}
            onPaste={takePictures}
          />
        </PromptInputBody>
        <PromptInputFooter>
          <PromptInputButton
            data-testid="feedback-add-screenshots"
            onClick={() => picker.current?.click()}
          >
            <ImagePlus size={15} aria-hidden />
            Add screenshots
          </PromptInputButton>
          <PromptInputSubmit
            status={phase === 'sending' ? 'submitted' : 'ready'}
            disabled={!canSend(state)}
            data-testid="feedback-send"
          >
            Send
          </PromptInputSubmit>
        </PromptInputFooter>
      </PromptInput>
      <input
        ref={picker}
        type="file"
        hidden
        multiple
        accept={IMAGE_TYPES.join()}
        onChange={({ currentTarget }) => {
          // Spreading copies the files into an array before the next line empties the input, since
          // emptying it also empties its file list.
          addImages([...(currentTarget.files ?? [])]);
          // Without this, choosing the same file again, for example after removing it, would not
          // count as a change and nothing would be attached.
          currentTarget.value = '';
        }}
      />
      <p className={styles.error} role="alert" title={error}>
        {error}
      </p>
      {shown && (
        <Window
          className={styles.preview}
          aria-label="Screenshot preview"
          onClose={() => setShown(undefined)}
        >
          <img src={shown.dataUrl} alt={shown.name} />
          <IconButton
            label="Close screenshot preview"
            testId="feedback-preview-close"
            isOverPicture
            onClick={() => setShown(undefined)}
          >
            <X size={16} aria-hidden />
          </IconButton>
        </Window>
      )}
    </>
  );
}

/**
 * Attaches pasted pictures. One that was copied from a node also brings the data of the node's
 * generations.
 */
function takePictures(event: ClipboardEvent) {
  // Any image type passes here, even one that can't be sent, such as a GIF. addImages then refuses
  // it with a message, which tells more than a paste that does nothing.
  const files = [...event.clipboardData.files].filter(({ type }) => type.startsWith('image/'));
  // A paste without pictures is left to the browser, so plain text lands in the message as usual.
  if (files.length === 0) return;
  // The pictures are taken over from here, so the browser must not also insert text that came with
  // them.
  event.preventDefault();
  // A picture copied from the canvas has its nodes described in the HTML part of the clipboard.
  // Other HTML, or none, ends as an empty list.
  const copied = parseCanvasClipboardHtml(event.clipboardData.getData('text/html'))?.nodes ?? [];
  // The node is passed on when exactly one was copied. With two nodes it would be unclear which of
  // them the picture belongs to, so the pictures are attached as ordinary screenshots.
  addImages(files, copied.length === 1 ? copied[0] : undefined);
}

/**
 * Rendered while the phase is not idle, so whatever isn't "sending" here is "sent". The count
 * starts at 1 and follows the upload: with three attachments it reads "Uploading 2/3" once
 * sendFeedback has reported 2. Without attachments the count is left out.
 */
function Progress() {
  const { phase, attachments, uploading } = useFeedback();
  return (
    <div className={styles.progress} role="status" data-testid="feedback-submit-status">
      {phase === 'sending' ? (
        <>
          <Spinner size={18} />
          Submitting feedback
          {attachments.length > 0 && (
            <small>
              Uploading {uploading}/{attachments.length}
            </small>
          )}
        </>
      ) : (
        <>
          <Check size={20} aria-hidden />
          Feedback sent
        </>
      )}
    </div>
  );
}
