import type { AgentRunAttachment } from '../../../shared/agent/run.ts';
import { messageOf } from '../../../shared/failure.ts';
import { createAccountStore, watchAccount } from '../../backend/kept-for-account.ts';
import { fetchLocalBackend } from '../../backend/local-backend.ts';
import { callShell } from '../../backend/shell.ts';
import { canvas } from '../../document/store.ts';
import { getCurrentSignInUser } from '../../session/index.ts';
import { ensureWorkflowSaved } from '../../workflow/index.ts';
import { assistant } from '../assistant.ts';
import { attach } from './draft.ts';
import { sendFiles } from './send-files.ts';

interface StoredFile {
  name: string;
  mediaType: string;
  url: string;
}

/** Whether files are on their way to the next message. */
export const useAttaching = createAccountStore(() => ({ isAttaching: false }));

/**
 * Uploads files and attaches them to the next message. Without files, the shell of the desktop
 * application asks for them.
 */
export async function attachFilesToComposer(files?: readonly File[]) {
  if (useAttaching.getState().isAttaching) return;
  useAttaching.setState({ isAttaching: true });
  assistant.store.setState({ error: undefined });
  const { conversationId, messages } = assistant.store.getState();
  const isSameAccount = watchAccount();
  try {
    const workflowId = await ensureWorkflowSaved();
    if (!workflowId) return;
    const { documents = [], media = [] } = files
      ? await sendFiles(files, {
          fetchBackend: fetchLocalBackend,
          workflowId,
          account: getCurrentSignInUser(),
        })
      : await callShell('upload-documents', { workflowId });
    if (workflowId !== canvas.getState().workflowId) return;
    // If the person has gone to another conversation, the files are not attached to it. An empty one gives
    // way by itself to the project's newest, which opens with the panel.
    const isSame = conversationId === assistant.store.getState().conversationId;
    if (!isSame && messages.length > 0) return;
    attach([...documents.map(toDocumentAttachment), ...media.map(buildUploadedFileAttachment)]);
  } catch (failure) {
    if (!isSameAccount()) return;
    const error = messageOf(failure) || 'Could not attach the files';
    assistant.store.setState({ error });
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
    id: crypto.randomUUID(),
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
