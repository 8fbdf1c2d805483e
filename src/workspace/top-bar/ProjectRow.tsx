/*
 * Draws one project of a list, with its pictures, size and date, and the actions to open, move and
 * delete it. Opening and deleting are left to the parent through callbacks, while a move is sent
 * to the shell from here. A delete first goes through a question, which warns about other accounts
 * and unfinished work. The row remembers a move that was made from it, because the summary it was
 * given does not change with the move.
 */
import { ArrowRightLeft, Clock, Trash2, Workflow } from 'lucide-react';
import { useEffect, useState } from 'react';
import { appendCanvasImagePreview } from '../../../shared/canvas-image-preview.ts';
import { countWithNoun } from '../../../shared/count.ts';
import type { RememberedAccount, WorkflowSummary } from '../../../shared/library-documents.ts';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import { callShell } from '../../backend/shell.ts';
import { describeUnfinished } from '../../queue/unfinished.ts';
import { Button } from '../../ui/button.tsx';
import { Dialog } from '../../ui/dialog.tsx';
import { IconButton } from '../../ui/icon-button.tsx';
import { MenuButton, MenuItem } from '../../ui/menu-button.tsx';
import styles from './projects-menu.module.css';

/**
 * Counted in the letters of the split title: one of 18 is shown whole, while one of 19 is cut to
 * its first 18 and gets three dots.
 */
const TITLE_LENGTH = 18;
/** Enough for the small square on a sharp screen. */
const PICTURE_WIDTH = 128;

interface ProjectRowProps {
  summary: WorkflowSummary;
  onOpen(): void;
  onDelete(): void;
}

export function ProjectRow({ summary, onOpen, onDelete }: ProjectRowProps) {
  const [isAsking, setAsking] = useState(false);
  /** Another account has got access since the list was read. */
  const [hasMoved, setMoved] = useState(false);
  const title = summary.title || 'Untitled';
  // Spreading splits by code point, so the cut can't leave half of a surrogate pair, as slicing
  // the string itself could.
  const letters = [...title];
  // Without a time this stays falsy, so it drops out of both the description and the visible line.
  const date = summary.updatedAt && new Date(summary.updatedAt).toLocaleDateString();
  // A damaged project shows this word in place of its node count. Its visible line then has no
  // date, and the button to move it is left out.
  const size = summary.isDamaged ? 'Damaged' : countWithNoun(summary.nodeCount, 'node');
  return (
    <div className={styles.row} data-row data-testid="project-row">
      <button
        type="button"
        className={styles.open}
        title={title}
        aria-label={title}
        aria-description={[size, date].filter(Boolean).join(', ')}
        onClick={onOpen}
      >
        <ProjectThumbnail summary={summary} />
        <span className={styles.words} aria-hidden>
          <span className={styles.title} dir="auto">
            {letters.length > TITLE_LENGTH
              ? `${letters.slice(0, TITLE_LENGTH).join('')}...`
              : title}
          </span>
          <small data-damaged={summary.isDamaged}>
            {size}
            {date && !summary.isDamaged && (
              <span className={styles.date}>
                {' · '}
                <Clock size={10} /> {date}
              </span>
            )}
          </small>
        </span>
      </button>
      <span className={styles.actions} data-silent>
        {!summary.isDamaged && (
          <MenuButton
            testId="project-move"
            label={`Move ${title}`}
            title="Move project"
            face={<ArrowRightLeft size={13} />}
            align="beside"
            width={224}
            data-beside-entry
          >
            {(close) => (
              <MoveProjectMenu
                workflowId={summary.id ?? ''}
                onDone={() => {
                  // Lasts as long as the row is mounted, so a delete question opened later
                  // mentions the other accounts even if the summary still says that the project
                  // isn't shared.
                  setMoved(true);
                  close();
                }}
              />
            )}
          </MenuButton>
        )}
        <IconButton
          className={styles.delete}
          title="Delete project"
          label={`Delete ${title}`}
          testId="project-delete"
          data-beside-entry
          onClick={() => setAsking(true)}
        >
          <Trash2 size={13} />
        </IconButton>
      </span>
      {isAsking && (
        <DeleteQuestion
          title={title}
          workflowId={summary.id ?? ''}
          isShared={hasMoved || summary.isShared === true}
          onDelete={() => {
            // Closes the question without waiting for the deletion, whose outcome is up to the
            // parent.
            setAsking(false);
            onDelete();
          }}
          onCancel={() => setAsking(false)}
        />
      )}
    </div>
  );
}

interface DeleteQuestionProps {
  title: string;
  workflowId: string;
  isShared: boolean;
  onDelete(): void;
  onCancel(): void;
}

function DeleteQuestion({ title, workflowId, isShared, onDelete, onCancel }: DeleteQuestionProps) {
  // Undefined until the answer has come. The dialog opens at once with the warning about the loss,
  // and this sentence is added after it if there is one.
  const [unfinished, setUnfinished] = useState<string>();
  // The question is mounted only while it is being asked, so each opening looks up the unfinished
  // work again.
  useEffect(() => {
    describeUnfinished(workflowId).then(setUnfinished);
  }, [workflowId]);
  const loss = isShared
    ? 'The project will be gone for good, also for the other accounts that have access to it.'
    : 'The project will be gone for good.';
  return (
    <Dialog
      title={`Delete “${title}”?`}
      text={[loss, unfinished].filter(Boolean).join(' ')}
      testId="project-delete-question"
      onCancel={onCancel}
    >
      <Button testId="project-delete-cancel" onClick={onCancel}>
        Keep
      </Button>
      <Button testId="project-delete-confirm" look="danger" onClick={onDelete}>
        Delete
      </Button>
    </Dialog>
  );
}

function ProjectThumbnail({ summary: { imageUrls, coverUrl } }: { summary: WorkflowSummary }) {
  // At most two pictures are shown: of three image URLs, the first two. The cover is used only if
  // there are no images, and without a cover the list is empty, which brings up the icon instead.
  const pictures = imageUrls.length > 0 ? imageUrls.slice(0, 2) : [coverUrl].filter(Boolean);
  return (
    <span className={styles.thumbnail} data-pictures={pictures.length}>
      {pictures.map((url) => (
        <img
          key={url}
          src={appendCanvasImagePreview(resolveMediaUrl(url), PICTURE_WIDTH) || undefined}
          alt=""
          draggable={false}
        />
      ))}
      {pictures.length === 0 && <Workflow size={14} />}
    </span>
  );
}

/** The other accounts on this device to which the project can be moved. */
function MoveProjectMenu({ workflowId, onDone }: { workflowId: string; onDone(): void }) {
  // Undefined means that the accounts are still loading, while an empty list means that there are
  // none to offer. The menu shows a different text for each.
  const [accounts, setAccounts] = useState<readonly RememberedAccount[]>();
  const [trouble, setTrouble] = useState('');
  useEffect(() => {
    // A failure leaves the accounts undefined, so the loading text also depends on there being no
    // trouble. Otherwise both messages would show.
    callShell('workflow-accounts', { workflowId }).then(setAccounts, (error) => {
      console.error('Failed to load local accounts:', error);
      setTrouble('Accounts unavailable');
    });
  }, [workflowId]);
  // Clears the message of an earlier attempt first. Only a successful move calls onDone, which
  // closes the menu. After a failure the menu stays open with the accounts, so that another try is
  // possible.
  const move = (targetAccountId: string) => {
    setTrouble('');
    callShell('move-workflow', { workflowId, targetAccountId }).then(onDone, (error) => {
      console.error('Failed to move workflow:', error);
      setTrouble('Move failed');
    });
  };
  return (
    <div>
      <p className={styles.empty}>Move access to</p>
      {trouble && (
        <p role="alert" className={styles.trouble}>
          {trouble}
        </p>
      )}
      {!accounts && !trouble && <p className={styles.empty}>Loading accounts...</p>}
      {accounts?.length === 0 && <p className={styles.empty}>No accounts without access</p>}
      {accounts?.map(({ id, email, displayName }) => (
        <MenuItem
          key={id}
          testId="project-move-account"
          title={email || displayName || id}
          onClick={() => move(id)}
        >
          {email || displayName || 'Morlavex account'}
        </MenuItem>
      ))}
    </div>
  );
}
