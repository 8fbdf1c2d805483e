import type { AgentRunAttachment } from '../../../shared/agent/run.ts';
import { messageOf } from '../../../shared/failure.ts';
import { callShell } from '../../backend/shell.ts';
import { ensureWorkflowSaved } from '../../workflow/index.ts';
import { assistant } from '../assistant.ts';
import { attach } from './draft.ts';

interface StoredFile {
  name: string;
  mediaType: string;
  url: string;
}

/** Lets the person choose files, which go to the project or the library, and into the next message. */
export async function attachFilesToComposer() {
  assistant.store.setState({ error: undefined });
  const { conversationId } = assistant.store.getState();
  try {
    const workflowId = await ensureWorkflowSaved();
    if (!workflowId) return;
    const { documents = [], media = [] } = await callShell('upload-documents', { workflowId });
    // They belong to the project that was open, and to what was being said about it.
    if (conversationId !== assistant.store.getState().conversationId) return;
    attach([...documents.map(toDocumentAttachment), ...media.map(buildUploadedFileAttachment)]);
  } catch (failure) {
    const error = messageOf(failure) || 'Could not attach the files';
    assistant.store.setState({ error });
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
