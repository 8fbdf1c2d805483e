import type { AgentRunAttachment } from '../../../shared/agent/run.ts';
import { messageOf } from '../../../shared/failure.ts';
import { createAccountStore, watchAccount } from '../../backend/kept-for-account.ts';
import { fetchLocalBackend } from '../../backend/local-backend.ts';
import { callShell } from '../../backend/shell.ts';
import { createNodeId } from '../../document/node-id.ts';
import { canvas } from '../../document/store.ts';
import { getCurrentSignInUser } from '../../session/index.ts';
import { ensureWorkflowSaved } from '../../workflow/index.ts';
import { assistant } from '../assistant.ts';
import { attach } from '../run/draft.ts';
import { sendFiles } from './send-files.ts';

interface StoredFile {
  name: string;
  mediaType: string;
  url: string;
}

/** Whether files are on their way to the next message, and whether it is sent as soon as they are there. */
export const useAttaching = createAccountStore(() => ({ isAttaching: false, isAwaited: false }));

/** The person writes on, or has pressed the button again. */
export const keepDraftBack = () => useAttaching.setState({ isAwaited: false });

let attaching = Promise.resolve(false);

/** Waits for the files that are on their way. Answers whether they were attached. */
export const whenAttached = () => attaching;

/**
 * Uploads files and attaches them to the next message. Without files, the shell of the desktop
 * application asks for them.
 */
export function attachFilesToComposer(files?: readonly File[]) {
  if (!useAttaching.getState().isAttaching) attaching = uploadAndAttach(files);
}

async function uploadAndAttach(files?: readonly File[]) {
  useAttaching.setState({ isAttaching: true });
  assistant.store.setState({ error: undefined });
  const { conversationId, messages } = assistant.store.getState();
  const isSameAccount = watchAccount();
  try {
    const workflowId = await ensureWorkflowSaved();
    if (!workflowId) return false;
    const { documents = [], media = [] } = files
      ? await sendFiles(files, {
          fetchBackend: fetchLocalBackend,
          workflowId,
          account: getCurrentSignInUser(),
        })
      : await callShell('upload-documents', { workflowId });
    if (workflowId !== canvas.getState().workflowId) return false;
    // If the person has gone to another conversation, the files are not attached to it. An empty one gives
    // way by itself to the project's newest, which opens with the panel.
    const isSame = conversationId === assistant.store.getState().conversationId;
    if (!isSame && messages.length > 0) return false;
    attach([...documents.map(toDocumentAttachment), ...media.map(buildUploadedFileAttachment)]);
    return true;
  } catch (failure) {
    const error = messageOf(failure) || 'Could not attach the files';
    if (isSameAccount()) assistant.store.setState({ error });
    return false;
  } finally {
    useAttaching.setState({ isAttaching: false });
  }
}

const toDocumentAttachment = ({
  name,
  relativePath,
}: {
  name: string;
  relativePath: string;
}): AgentRunAttachment => ({
  id: crypto.randomUUID(),
  name,
  kind: 'project-document',
  mediaType: 'text/markdown',
  description: `Stored in this project's ${relativePath}`,
});

function buildUploadedFileAttachment({ name, mediaType, url }: StoredFile): AgentRunAttachment {
  const previewKind = mediaType.split('/', 1)[0] as 'image' | 'video' | 'audio';
  return {
    // The file becomes a node of this id when the assistant uses it.
    id: createNodeId(),
    name,
    kind: 'uploaded-file',
    mediaType,
    previewUrl: url,
    previewUrls: [url],
    previewKind,
    ...(previewKind === 'image' && { imageUrls: [url] }),
    ...(previewKind === 'video' && { videoUrl: url }),
    ...(previewKind === 'audio' && { audioUrl: url }),
  };
}
