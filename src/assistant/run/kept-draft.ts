import { readStored } from '../../backend/read-stored.ts';
import { detachFromProject, EMPTY_DRAFT, useDraft } from './draft.ts';

const KEY = 'morlavex.assistant.draft.v1';
/** The browser's storage holds five million characters in total, and orders need room there, too. */
const LONGEST = 1_000_000;

/**
 * Keeps the unsent message for the next start, and brings back that of the last one. Must be called when the
 * account is known. Returns the function that ends it.
 */
export function keepDraft() {
  const { text, attachments } = useDraft.getState();
  if (!text && attachments.length === 0) restore();
  return useDraft.subscribe((draft, before) => {
    if (draft.text !== before.text || draft.attachments !== before.attachments) store(draft);
  });
}

function restore() {
  const { text, attachments } = readStored<typeof EMPTY_DRAFT>(KEY) ?? EMPTY_DRAFT;
  useDraft.setState({ text, cursorIndex: text.length, attachments });
  // Another project may be open now.
  detachFromProject();
}

function store({ text, attachments }: typeof EMPTY_DRAFT) {
  try {
    // Without room for the new message, an old one must not come back in its place.
    localStorage.removeItem(KEY);
    const draft = JSON.stringify({ text, attachments });
    if (draft.length <= LONGEST) localStorage.setItem(KEY, draft);
  } catch {
    // Without storage, the message ends with the window.
  }
}
