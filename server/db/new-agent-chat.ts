/*
 * Stores the messages of conversations with the assistant in SQLite, and reads and deletes them by
 * conversation or by run. Appending checks the conversation and role first, then writes the
 * message and returns it as stored. Its position is worked out by the insert statement itself, so
 * callers never pass one. Both appending and listing turn rows into messages through readMessage.
 */
import { randomUUID } from 'node:crypto';
import type { DatabaseSync, SQLOutputValue } from 'node:sqlite';
import { Failure } from '../../shared/failure.ts';
import { asObject, listOf, textOf } from '../../shared/fields.ts';
import { parseJson } from '../../shared/parse-json.ts';
import type { AppDatabase } from './database.ts';

/**
 * Serves as both the type of a stored role and the list that a given role is checked against.
 */
const ROLES = ['user', 'assistant', 'tool'] as const;

/** One message of a conversation with the assistant. */
export interface AgentChatMessage {
  id: string;
  conversationId: string;
  workflowId?: string;
  runId?: string;
  role: (typeof ROLES)[number];
  content: string;
  attachments: unknown[];
  metadata: Record<string, unknown>;
  /** The position in the conversation, starting at 0. */
  messageOrder: number;
  generationId?: string;
  createdAt: string;
}

export interface NewAgentChatMessage {
  conversationId: string;
  workflowId?: string;
  runId?: string;
  role: string;
  /** Anything but text is stored as JSON. */
  content?: unknown;
  attachments?: unknown;
  metadata?: unknown;
  generationId?: string;
}

export type NewAgentChatRepository = ReturnType<typeof createNewAgentChatRepository>;

export function createNewAgentChatRepository(database: AppDatabase) {
  const run = database.forRepository('new-agent-chat-', prepareStatements);

  return {
    appendNewAgentChatMessage(given: NewAgentChatMessage): AgentChatMessage {
      const conversationId = textOf(given.conversationId);
      if (!conversationId) throw new Failure('conversationId is required');
      const role = ROLES.find((known) => known === textOf(given.role));
      if (!role) throw new Failure('role must be user, assistant, or tool');
      const { content } = given;
      return run('append', ({ insert }) =>
        readMessage(
          insert.get({
            id: randomUUID(),
            conversationId,
            workflowId: given.workflowId || null,
            runId: given.runId || null,
            role,
            content: typeof content === 'string' ? content : JSON.stringify(content ?? ''),
            attachments: JSON.stringify(listOf(given.attachments)),
            metadata: JSON.stringify(asObject(given.metadata) ?? {}),
            generationId: given.generationId || null,
            createdAt: new Date().toISOString(),
          })!,
        ),
      );
    },

    // An empty id gives an empty list without asking the database.
    listNewAgentChatMessages(conversationId: string): AgentChatMessage[] {
      const id = textOf(conversationId);
      return id ? run('list', ({ list }) => list.all(id).map(readMessage)) : [];
    },

    // The other messages keep their positions, so gaps can appear. If 1 is deleted from 0, 1 and
    // 2, the next message still gets 3; if 2 is deleted, it gets 2 again.
    deleteMessagesOfRun: (runId: string) =>
      run('delete-run', ({ removeRun }) => void removeRun.run(runId)),

    deleteNewAgentConversation(conversationId: string) {
      const id = textOf(conversationId);
      // The driver types the number of changes as number or bigint, hence the conversion below.
      const deleted = id ? run('delete-conversation', ({ remove }) => remove.run(id).changes) : 0;
      return { deleted: Number(deleted) };
    },
  };
}

/**
 * The aliases must match the fields of AgentChatMessage, since readMessage copies them by name. It
 * is shared by the list and by the insert's RETURNING, so that both give the same shape.
 */
const SELECTED = `id, conversation_id AS conversationId, workflow_id AS workflowId, run_id AS runId,
  role, content, attachments_json AS attachments, metadata_json AS metadata,
  message_order AS messageOrder, generation_id AS generationId, created_at AS createdAt`;

function readMessage(row: Record<string, SQLOutputValue>): AgentChatMessage {
  // Only null is dropped, which leaves optional fields absent. An empty text stays, because
  // `content` must always be there.
  const known = Object.entries(row).filter(([, value]) => value !== null);
  // Attachments and metadata are still JSON text in the spread, so their parsed values have to
  // come after it.
  return {
    ...(Object.fromEntries(known) as unknown as AgentChatMessage),
    attachments: listOf(parseJson(row.attachments)),
    metadata: asObject(parseJson(row.metadata)) ?? {},
  };
}

/**
 * The insert selects from the table it writes to, to number the message. MAX without GROUP BY
 * returns one row even when the conversation has no messages, and COALESCE then makes the position
 * 0; after positions 0 to 4 it is 5. Adding a GROUP BY would make the first insert of a
 * conversation write nothing.
 */
const prepareStatements = (db: DatabaseSync) => ({
  insert: db.prepare(
    `INSERT INTO new_agent_chat_messages (id, conversation_id, workflow_id, run_id, role, content,
       attachments_json, metadata_json, message_order, generation_id, created_at)
     SELECT :id, :conversationId, :workflowId, :runId, :role, :content, :attachments, :metadata,
       COALESCE(MAX(message_order) + 1, 0), :generationId, :createdAt
     FROM new_agent_chat_messages WHERE conversation_id = :conversationId
     RETURNING ${SELECTED}`,
  ),
  list: db.prepare(
    `SELECT ${SELECTED} FROM new_agent_chat_messages
     WHERE conversation_id = ? ORDER BY message_order`,
  ),
  remove: db.prepare('DELETE FROM new_agent_chat_messages WHERE conversation_id = ?'),
  removeRun: db.prepare('DELETE FROM new_agent_chat_messages WHERE run_id = ?'),
});
