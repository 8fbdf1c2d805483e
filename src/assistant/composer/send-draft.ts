import { canvas } from '../../document/store.ts';
import { speak } from '../../ui/spoken-news.tsx';
import { assistant } from '../assistant.ts';
import { clearDraft, EMPTY_DRAFT, isDraft, useDraft } from '../run/draft.ts';
import { useAttaching, whenAttached } from './attach-files.ts';

/** Sends the message in the composer, together with the files that are still being attached. */
export async function sendDraft() {
  const { openings } = canvas.getState();
  if (!(await areFilesThere())) return;
  await assistant.untilOpened();
  // The message was meant for the project that was open.
  if (openings !== canvas.getState().openings) return;
  // A message can't be sent while the assistant is working.
  if (assistant.store.getState().isRunning) return;
  const draft = useDraft.getState();
  const sending = assistant.sendAgentMessage(draft);
  // The field is emptied at once, so that the person can write the next message.
  if (assistant.store.getState().isRunning) clearDraft();
  await sending;
  // Without the person's agreement the message was not sent, so it returns to the field.
  const isKeptBack = assistant.store.getState().unsentTurn === draft;
  if (isKeptBack && isDraft(EMPTY_DRAFT)) useDraft.setState(draft);
}

/** False when the person has changed their mind meanwhile, or a file could not be attached. */
async function areFilesThere() {
  const { isAttaching, isAwaited } = useAttaching.getState();
  if (!isAttaching) return true;
  if (isAwaited) return false;
  useAttaching.setState({ isAwaited: true });
  speak('Waiting for file');
  const areThere = await whenAttached();
  const isStillMeant = useAttaching.getState().isAwaited;
  useAttaching.setState({ isAwaited: false });
  return areThere && isStillMeant;
}
