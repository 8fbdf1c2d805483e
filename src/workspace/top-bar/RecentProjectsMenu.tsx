import { Plus } from 'lucide-react';
import { type UIEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import { messageOf } from '../../../shared/failure.ts';
import type { WorkflowSummary } from '../../../shared/library-documents.ts';
import { callShell } from '../../backend/shell.ts';
import { useCanvas } from '../../document/store.ts';
import { showOutcome } from '../../ui/alerts.tsx';
import { MenuDivider, MenuItem } from '../../ui/menu-button.tsx';
import { project } from '../../workflow/index.ts';
import { ProjectRow } from './ProjectRow.tsx';
import styles from './projects-menu.module.css';

const PAGE = 6;
const MOST_AT_ONCE = 100;

interface ProjectsMenuProps {
  close(): void;
  onNew(): void;
}

/** The menu with the account's projects, the newest first. Scrolling loads more of them. */
export function RecentProjectsMenu({ close, onNew }: ProjectsMenuProps) {
  const [projects, setProjects] = useState<readonly WorkflowSummary[]>([]);
  const [isLoading, setLoading] = useState(true);
  const [hasLoadFailed, setUnread] = useState(false);
  const hasMore = useRef(true);
  const newProject = useRef<HTMLButtonElement>(null);
  const list = useRef<HTMLDivElement>(null);
  /** The place in the list that the arrow keys have reached before its projects were there. */
  const [awaited, setAwaited] = useState<number>();
  const [isAwaitedChosen, setAwaitedChosen] = useState(false);
  // The open project may have been renamed a moment ago, and not be saved yet.
  const openId = useCanvas(({ workflowId }) => workflowId);
  const openTitle = useCanvas(({ title }) => title);

  /** Loads the list from its start, since projects that were saved meanwhile have moved to the top. */
  const load = async (count: number) => {
    setLoading(true);
    try {
      const requests = Array.from({ length: Math.ceil(count / MOST_AT_ONCE) }, (_, index) => {
        const offset = index * MOST_AT_ONCE;
        const limit = Math.min(MOST_AT_ONCE, count - offset);
        return callShell('recent-workflows', { limit, offset });
      });
      const newest = (await Promise.all(requests)).flat();
      hasMore.current = newest.length === count;
      setProjects(newest);
      setUnread(false);
    } catch (error) {
      console.error('Failed to load recent workflows:', error);
      setUnread(true);
    } finally {
      setLoading(false);
    }
  };
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each opening of the menu
  useEffect(() => {
    load(PAGE);
  }, []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: once, when the projects have come
  useLayoutEffect(() => {
    if (isLoading || awaited === undefined) return;
    setAwaited(undefined);
    const rows = list.current!.children;
    const entry = rows[Math.min(awaited, rows.length - 1)]?.querySelector('button');
    (entry ?? newProject.current)?.focus();
    if (isAwaitedChosen) entry?.click();
  }, [isLoading]);

  const loadMore = ({ currentTarget }: UIEvent) => {
    const { scrollHeight, scrollTop, clientHeight } = currentTarget;
    const isAtEnd = scrollHeight - scrollTop - clientHeight <= 1;
    if (isAtEnd && hasMore.current && !isLoading) load(projects.length + PAGE);
  };
  const remove = async (id: string) => {
    try {
      await project.remove(id);
      setProjects((known) => known.filter((other) => other.id !== id));
      // Loads projects to fill the gap. If the list got too short to scroll, it would never load more.
      await load(projects.length);
    } catch (error) {
      console.error('Failed to delete workflow:', error);
      throw new Error(`The project could not be deleted. ${messageOf(error)}`);
    }
  };

  return (
    <>
      <MenuItem
        ref={newProject}
        testId="projects-new"
        icon={
          <span className={styles.plus}>
            <Plus size={16} />
          </span>
        }
        className={styles.new}
        scramble="fast"
        onClick={() => {
          close();
          onNew();
        }}
      >
        New Project
      </MenuItem>
      <MenuDivider />
      <h2 className={styles.heading}>Recent Projects</h2>
      <div ref={list} className={styles.list} onScroll={loadMore} data-testid="projects-list">
        {projects.length === 0 && isLoading && (
          <MenuItem
            testId="projects-loading"
            className={styles.loading}
            onFocus={() => setAwaited(0)}
            onBlur={() => setAwaited(undefined)}
            onKeyDown={(event) => {
              if (event.key !== 'ArrowDown') return;
              event.preventDefault();
              event.stopPropagation();
              setAwaited((place = 0) => place + 1);
            }}
            // Enter opens the project as soon as it is there.
            onClick={({ detail }) => setAwaitedChosen(detail === 0)}
          >
            Loading...
          </MenuItem>
        )}
        {projects.length === 0 && !isLoading && !hasLoadFailed && (
          <p className={styles.empty}>No recent projects</p>
        )}
        {hasLoadFailed && (
          <p className={styles.trouble} role="alert">
            Your projects could not be read.
          </p>
        )}
        {projects.map((summary) => (
          <ProjectRow
            key={summary.id}
            summary={summary.id === openId ? { ...summary, title: openTitle } : summary}
            onOpen={() => {
              close();
              if (summary.id) project.open(summary.id);
            }}
            onDelete={() => summary.id && showOutcome(remove(summary.id))}
          />
        ))}
      </div>
    </>
  );
}
