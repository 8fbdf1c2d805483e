import type { AgentRunAttachment } from '../../../shared/agent/run.ts';
import { createAccountStore } from '../../backend/kept-for-account.ts';
import { createNodeId } from '../../document/node-id.ts';
import { speak } from '../../ui/spoken-news.tsx';

/** The message that the person is writing. */
interface ComposerDraft {
  text: string;
  cursorIndex: number;
  attachments: readonly AgentRunAttachment[];
}

export const EMPTY_DRAFT: ComposerDraft = { text: '', cursorIndex: 0, attachments: [] };

export const useDraft = createAccountStore<ComposerDraft>(() => EMPTY_DRAFT);

/** Whether this is the message in the composer, and not an earlier or an edited one. */
export function isDraft(turn?: Pick<ComposerDraft, 'text' | 'attachments'>) {
  const { text, attachments } = useDraft.getState();
  return turn?.text === text && turn.attachments === attachments;
}

export const clearDraft = () => useDraft.setState(EMPTY_DRAFT);

export const writeDraft = (text: string, cursorIndex: number) =>
  useDraft.setState({ text, cursorIndex });

/** Adds a line to the end of the message. */
export function appendToDraft(words: string) {
  const { text } = useDraft.getState();
  const added = words.trim();
  const whole = text ? `${text}\n${added}` : added;
  writeDraft(whole, whole.length);
}

/** Attaches files and cards that are not attached yet. */
export function attach(wanted: readonly AgentRunAttachment[]) {
  const { attachments } = useDraft.getState();
  const known = new Set(attachments.map(({ id }) => id));
  const added = wanted.filter(({ id }) => !known.has(id));
  useDraft.setState({ attachments: [...attachments, ...added] });
  const [first, ...others] = added;
  if (!first) return;
  speak(others.length > 0 ? `${added.length} attachments are added` : `${first.name} is attached`);
}

export const detach = (id: string | undefined) =>
  useDraft.setState(({ attachments }) => ({
    attachments: attachments.filter((attachment) => attachment.id !== id),
  }));

/**
 * Removes what the next project doesn't have: documents and cards. Their pictures, clips and sounds stay,
 * since they are in the library.
 */
export const detachFromProject = () =>
  useDraft.setState(({ attachments }) => ({
    attachments: attachments
      .filter(({ previewUrl, videoUrl, audioUrl }) => previewUrl || videoUrl || audioUrl)
      .map(({ nodeId, ...medium }) => (nodeId ? { ...medium, id: createNodeId() } : medium)),
  }));

/** The earlier message that is being edited. It is kept while the panel is closed. */
export const useEditedMessage = createAccountStore<{
  messageId?: string;
  text: string;
  cursorIndex: number;
}>(() => ({
  text: '',
  cursorIndex: 0,
}));

export const editMessage = ({ id, text }: { id: string; text: string }) =>
  useEditedMessage.setState({ messageId: id, text, cursorIndex: text.length });
export const endEditing = () => useEditedMessage.setState({ messageId: undefined });
