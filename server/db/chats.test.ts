/*
 * Tests the two repositories for conversations, messages with the new agent and chat threads by
 * project, on a real database that is created for each test. Real timers are restored after each
 * test, so that a failed test can't leave the clock frozen.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { createChatRepository } from './chats.ts';
import { type AppDatabase, openDatabase } from './database.ts';
import { createNewAgentChatRepository } from './new-agent-chat.ts';

let database: AppDatabase;

beforeEach(() => {
  database = openDatabase(temporaryFolder('chats'));
});
afterEach(() => {
  database.getDb().close();
  vi.useRealTimers();
});

test('messages keep their order in each conversation, whatever they hold', () => {
  const chat = createNewAgentChatRepository(database);
  const first = chat.appendNewAgentChatMessage({
    conversationId: ' boat ',
    runId: 'run',
    role: ' user ',
    content: 'Rain, please',
    attachments: [{ nodeId: 'n' }],
    metadata: { source: 'new-agent' },
  });
  expect(first).toMatchObject({ conversationId: 'boat', role: 'user', messageOrder: 0 });
  chat.appendNewAgentChatMessage({ conversationId: 'other', role: 'user', content: 'Snow' });
  const result = { ok: true };
  chat.appendNewAgentChatMessage({
    conversationId: 'boat',
    role: 'tool',
    content: result,
    attachments: {},
    metadata: 'x',
  });
  chat.appendNewAgentChatMessage({ conversationId: 'boat', role: 'assistant' });
  // Makes the stored attachments of the first message invalid JSON. Listing must still return the
  // message, with an empty list in their place.
  database
    .getDb()
    .exec("UPDATE new_agent_chat_messages SET attachments_json = '[' WHERE run_id = 'run'");
  // The second message shows how odd values are stored: an object as content becomes its JSON
  // text, and attachments that are no list or metadata that is no object become empty. Content
  // that is left out becomes `""`.
  expect(chat.listNewAgentChatMessages('boat ')).toEqual([
    { ...first, attachments: [] },
    expect.objectContaining({
      messageOrder: 1,
      content: '{"ok":true}',
      attachments: [],
      metadata: {},
    }),
    expect.objectContaining({ messageOrder: 2, content: '""' }),
  ]);

  expect(() => chat.appendNewAgentChatMessage({ conversationId: ' ', role: 'user' })).toThrow(
    'conversationId is required',
  );
  expect(() => chat.appendNewAgentChatMessage({ conversationId: 'boat', role: 'system' })).toThrow(
    'role must be user, assistant, or tool',
  );
  expect(chat.deleteNewAgentConversation(' ')).toEqual({ deleted: 0 });
  expect(chat.deleteNewAgentConversation('boat')).toEqual({ deleted: 3 });
  // The numbering starts again at 0 once the conversation is deleted.
  const again = chat.appendNewAgentChatMessage({ conversationId: 'boat', role: 'user' });
  expect(again.messageOrder).toBe(0);
  expect(chat.listNewAgentChatMessages('other')).toHaveLength(1);
});

test('chats are listed by project, the open one first and then the latest', () => {
  const chats = createChatRepository(database);
  // A day passes between the steps, so the order of the times is certain.
  vi.useFakeTimers({ now: new Date('2026-03-01') });
  const a = chats.createChat({ workflowId: 'a', workflowTitle: 'Old name' });
  vi.setSystemTime(new Date('2026-03-02'));
  const b = chats.createChat({ workflowId: 'b' });
  const summary = () =>
    chats
      .listChatGroups('c', 'Open')
      .map((group) => [group.workflowTitle, group.isCurrentWorkflow, group.chats.length]);
  // Project c has no chats but is listed, because it is open. Then b (2 March) comes before a (1
  // March).
  expect(summary()).toEqual([
    ['Open', true, 0],
    ['Untitled', false, 1],
    ['Old name', false, 1],
  ]);
  vi.setSystemTime(new Date('2026-03-03'));
  expect(chats.touchChat(a.id, 'New name')).toMatchObject({
    title: 'New Chat',
    threadId: a.threadId,
  });
  expect(chats.updateChatTitle(a.id, 'Rain')).toEqual(chats.getChat(a.id));
  // `touchChat` has moved a to 3 March, ahead of b, and replaced the project's title. The chat's
  // own title was not affected by it.
  expect(summary()[1]).toEqual(['New name', false, 1]);
  expect(chats.touchChat('unknown')).toBeUndefined();
  chats.deleteChat(a.id);
  chats.deleteChatsForWorkflow(b.workflowId);
  expect(summary()).toEqual([['Open', true, 0]]);
});
