/*
 * Keeps the chat threads in the `chats` table and groups them by project for display. Each method
 * passes one operation to `run`, which supplies the prepared statements and repeats the operation
 * once after a disk error. Each operation is a single statement, so a repetition never finds a
 * half-finished change. Rows leave through `readChat`, which also passes on that none was found.
 */
import { randomUUID } from 'node:crypto';
import type { DatabaseSync } from 'node:sqlite';
import type { AppDatabase } from './database.ts';

interface ChatRecord {
  id: string;
  workflowId: string;
  /** The project's title when the chat was last opened. */
  workflowTitle: string;
  threadId: string;
  title: string;
  createdAt: string;
  updatedAt: string;
  lastOpenedAt: string;
}

interface ChatGroup {
  workflowId: string;
  workflowTitle: string;
  isCurrentWorkflow: boolean;
  isExpandedByDefault: boolean;
  chats: ChatRecord[];
}

const UNTITLED = 'Untitled';
/**
 * These texts have a fixed width and are in UTC, so sorting them as text sorts them by time.
 */
const nowIso = () => new Date().toISOString();

/** Stores the chat threads of all projects. */
export function createChatRepository(database: AppDatabase) {
  // The prefix and the operation's name appear in the log and in the name of the backup after a
  // disk error, for example `app-runtime-touch-chat-…`.
  const run = database.forRepository('runtime-', prepareStatements);

  return {
    // The chat's title isn't inserted and comes from the table. The result is never undefined,
    // because an insert either returns its row or throws.
    createChat: ({ workflowId, workflowTitle }: { workflowId: string; workflowTitle?: string }) =>
      run('create-chat', ({ insert }) =>
        readChat(
          insert.get({
            id: randomUUID(),
            workflowId,
            threadId: randomUUID(),
            now: nowIso(),
            workflowTitle: workflowTitle || UNTITLED,
          }),
        ),
      )!,

    getChat: (id: string) => run('get-chat', ({ find }) => readChat(find.get(id))),

    // Marks the chat as opened now and stores the project's current title with it. Returns
    // undefined for an unknown id.
    touchChat: (id: string, workflowTitle?: string) =>
      run('touch-chat', ({ touch }) =>
        readChat(touch.get({ id, workflowTitle: workflowTitle || UNTITLED, now: nowIso() })),
      ),

    // Counts as activity but not as opening: `updatedAt` changes, `lastOpenedAt` stays.
    updateChatTitle: (id: string, title: string) =>
      run('update-chat-title', ({ rename }) => readChat(rename.get({ id, title, now: nowIso() }))),

    deleteChat: (id: string) => run('delete-chat', ({ remove }) => void remove.run(id)),

    deleteChatsForWorkflow: (workflowId: string) =>
      run('delete-workflow-chats', ({ removeOfWorkflow }) => void removeOfWorkflow.run(workflowId)),

    /**
     * Lists the chats grouped by project: the open project first, then those with the latest
     * activity.
     */
    listChatGroups: (currentId?: string, currentTitle?: string): ChatGroup[] =>
      run('list-chat-groups', ({ list }) => {
        // Grouping keeps the order of the query, so the first chat of each group is the one opened
        // last. Its stored title becomes the group's title.
        const chatsOf = Map.groupBy(
          list.all().map((row) => readChat(row)!),
          ({ workflowId }) => workflowId,
        );
        // The open project is listed even without chats. Only then is `currentTitle` used.
        if (currentId && !chatsOf.has(currentId)) chatsOf.set(currentId, []);
        const rankOf = ({ workflowId, chats }: ChatGroup) =>
          // "~" sorts after every date.
          workflowId === currentId ? '~' : newest(chats.map(({ updatedAt }) => updatedAt));
        return Array.from(chatsOf, ([workflowId, chats]) => ({
          workflowId,
          workflowTitle: (chats[0]?.workflowTitle ?? currentTitle) || UNTITLED,
          isCurrentWorkflow: workflowId === currentId,
          isExpandedByDefault: workflowId === currentId,
          chats,
        })).sort((a, b) => (rankOf(a) < rankOf(b) ? 1 : -1));
      }),
  };
}

/**
 * Sorts in place, so it must be given an array of its own, as `map` creates.
 */
const newest = (times: string[]) => times.sort().at(-1) ?? '';

/**
 * The copy is a plain object, whatever prototype the driver gives its rows.
 */
const readChat = (row: object | undefined) => row && ({ ...row } as ChatRecord);

const SELECTED = `id, workflow_id AS workflowId, workflow_title_snapshot AS workflowTitle,
  thread_id AS threadId, title, created_at AS createdAt, updated_at AS updatedAt,
  last_opened_at AS lastOpenedAt`;

const prepareStatements = (db: DatabaseSync) => ({
  insert: db.prepare(
    `INSERT INTO chats (id, workflow_id, workflow_title_snapshot, thread_id, created_at, updated_at,
       last_opened_at)
     VALUES (:id, :workflowId, :workflowTitle, :threadId, :now, :now, :now)
     RETURNING ${SELECTED}`,
  ),
  find: db.prepare(`SELECT ${SELECTED} FROM chats WHERE id = ?`),
  touch: db.prepare(
    `UPDATE chats SET workflow_title_snapshot = :workflowTitle, updated_at = :now,
       last_opened_at = :now
     WHERE id = :id RETURNING ${SELECTED}`,
  ),
  rename: db.prepare(
    `UPDATE chats SET title = :title, updated_at = :now WHERE id = :id RETURNING ${SELECTED}`,
  ),
  remove: db.prepare('DELETE FROM chats WHERE id = ?'),
  removeOfWorkflow: db.prepare('DELETE FROM chats WHERE workflow_id = ?'),
  list: db.prepare(`SELECT ${SELECTED} FROM chats ORDER BY last_opened_at DESC, rowid DESC`),
});
