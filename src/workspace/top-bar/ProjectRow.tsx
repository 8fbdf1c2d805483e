import { ArrowRightLeft, Clock, Trash2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { RememberedAccount, WorkflowSummary } from '../../../shared/library-documents.ts';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import { callShell } from '../../backend/shell.ts';
import { Button } from '../../ui/button.tsx';
import { MenuButton, MenuItem } from '../../ui/menu-button.tsx';
import styles from './projects-menu.module.css';

const TITLE_LENGTH = 18;

interface ProjectRowProps {
  summary: WorkflowSummary;
  onOpen(): void;
  onDelete(): void;
}

export function ProjectRow({ summary, onOpen, onDelete }: ProjectRowProps) {
  const [isAsking, setAsking] = useState(false);
  const title = summary.title || 'Untitled';
  if (isAsking) {
    return (
      <fieldset className={styles.question} aria-label={`Delete ${title} for good?`} data-silent>
        <span>Delete for good?</span>
        <Button testId="project-delete-cancel" look="quiet" onClick={() => setAsking(false)}>
          Keep
        </Button>
        <Button testId="project-delete-confirm" autoFocus onClick={onDelete}>
          Delete
        </Button>
      </fieldset>
    );
  }
  return (
    <div className={styles.row} data-testid="project-row">
      <button
        type="button"
        className={styles.open}
        title={title}
        aria-label={title}
        onClick={onOpen}
      >
        <Thumbnail summary={summary} />
        <span className={styles.words}>
          {title.length > TITLE_LENGTH ? `${title.slice(0, TITLE_LENGTH)}...` : title}
          <small>
            {summary.nodeCount} nodes
            {summary.updatedAt && (
              <span className={styles.date}>
                {' · '}
                <Clock size={10} /> {new Date(summary.updatedAt).toLocaleDateString()}
              </span>
            )}
          </small>
        </span>
      </button>
      <span className={styles.actions} data-silent>
        <MenuButton
          testId="project-move"
          label={`Move ${title}`}
          title="Move project"
          face={<ArrowRightLeft size={13} />}
          align="beside"
          width={224}
        >
          {(close) => <AccountChoice workflowId={summary.id ?? ''} onDone={close} />}
        </MenuButton>
        <button
          type="button"
          className={styles.delete}
          title="Delete project"
          aria-label={`Delete ${title}`}
          data-testid="project-delete"
          onClick={() => setAsking(true)}
        >
          <Trash2 size={13} />
        </button>
      </span>
    </div>
  );
}

function Thumbnail({ summary: { imageUrls, coverUrl } }: { summary: WorkflowSummary }) {
  const pictures = imageUrls.length > 0 ? imageUrls.slice(0, 2) : [coverUrl].filter(Boolean);
  return (
    <span className={styles.thumbnail} data-pictures={pictures.length}>
      {pictures.map((url) => (
        <img key={url} src={resolveMediaUrl(url)} alt="" draggable={false} />
      ))}
    </span>
  );
}

/** The other accounts of this device that could have the project as well. */
function AccountChoice({ workflowId, onDone }: { workflowId: string; onDone(): void }) {
  const [accounts, setAccounts] = useState<readonly RememberedAccount[]>();
  const [trouble, setTrouble] = useState('');
  useEffect(() => {
    callShell('workflow-accounts', { workflowId }).then(setAccounts, (error) => {
      console.error('Failed to load local accounts:', error);
      setTrouble('Accounts unavailable');
    });
  }, [workflowId]);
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
      {trouble && <p className={styles.trouble}>{trouble}</p>}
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
