import { create } from 'zustand';
import type { AgentRunAttachment } from '../../../shared/agent/run.ts';

/** What the person is about to say. */
export interface ComposerDraft {
  text: string;
  cursorIndex: number;
  attachments: readonly AgentRunAttachment[];
}

export const EMPTY_DRAFT: ComposerDraft = { text: '', cursorIndex: 0, attachments: [] };

export const useDraft = create<ComposerDraft>(() => EMPTY_DRAFT);

/** Whether this is what stands in the composer, and no earlier or edited message. */
export function isDraft(turn?: Pick<ComposerDraft, 'text' | 'attachments'>) {
  const { text, attachments } = useDraft.getState();
  return turn?.text === text && turn.attachments === attachments;
}

export const clearDraft = () => useDraft.setState(EMPTY_DRAFT);

export const writeDraft = (text: string, cursorIndex: number) =>
  useDraft.setState({ text, cursorIndex });

/** Behind what the person has written, on a line of its own. */
export function appendToDraft(words: string) {
  const { text } = useDraft.getState();
  const added = words.trim();
  const whole = text ? `${text}\n${added}` : added;
  writeDraft(whole, whole.length);
}

/** What is there already is not added again. */
export const attach = (added: readonly AgentRunAttachment[]) =>
  useDraft.setState(({ attachments }) => {
    const known = new Set(attachments.map(({ id }) => id));
    return { attachments: [...attachments, ...added.filter(({ id }) => !known.has(id))] };
  });

export const detach = (id: string | undefined) =>
  useDraft.setState(({ attachments }) => ({
    attachments: attachments.filter((attachment) => attachment.id !== id),
  }));

/** An earlier message that is being said anew. It outlives the closed panel like the rest. */
export const useEdited = create<{ messageId?: string; text: string; cursorIndex: number }>(() => ({
  text: '',
  cursorIndex: 0,
}));

export const editMessage = ({ id, text }: { id: string; text: string }) =>
  useEdited.setState({ messageId: id, text, cursorIndex: text.length });
export const endEditing = () => useEdited.setState({ messageId: undefined });
