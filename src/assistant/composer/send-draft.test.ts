/*
 * Holds a send at the point where it waits for the conversation, opens another project, and then
 * lets it go on. The draft must stay unsent and unchanged.
 */
import { expect, test, vi } from 'vitest';
import { EMPTY_DOCUMENT } from '../../document/document.ts';
import { canvas } from '../../document/store.ts';
import { useDraft, writeDraft } from '../run/draft.ts';
import { sendDraft } from './send-draft.ts';

const opened = Promise.withResolvers<void>();
/**
 * Mock factories run before the module's own constants are set, so this one is hoisted. The
 * promise above is read only when untilOpened is called.
 */
const sendAgentMessage = vi.hoisted(() => vi.fn());
vi.mock('../assistant.ts', () => ({
  assistant: {
    store: { getState: () => ({ isRunning: false }) },
    untilOpened: () => opened.promise,
    sendAgentMessage,
  },
}));
vi.mock('./attach-files.ts', () => ({ useAttaching: { getState: () => ({}) } }));
vi.mock('../../ui/spoken-news.tsx', () => ({}));

test('a message that waits for its conversation is not sent in another project', async () => {
  writeDraft('Generate all of it', 0);
  const sent = sendDraft();
  // The order matters: sendDraft has already noted the count of openings, and the wait ends only
  // after the project has changed.
  canvas.open(EMPTY_DOCUMENT, { workflowId: 'another' });
  opened.resolve();
  await sent;
  expect(sendAgentMessage).not.toHaveBeenCalled();
  expect(useDraft.getState().text).toBe('Generate all of it');
});
