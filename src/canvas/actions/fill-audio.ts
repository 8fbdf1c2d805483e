/*
 * Saves a sound file as media, then patches the node with its address, name and type. Errors along
 * the way don't reject the promise but come back as a message, and undefined means success.
 */
import { messageOf } from '../../../shared/failure.ts';
import type { NodePatch } from '../../../shared/workflow-node.ts';
import { saveMedia } from '../../backend/media.ts';
import { canvas } from '../store.ts';
import { readAsDataUrl } from '../uploads/read-file.ts';

const EXTENSION = /\.(?:mp3|m4a|wav|aac|flac|ogg|opus|webm)$/i;

/** Puts a sound of this computer into an empty audio node; answers with what went wrong. */
export async function fillAudio(id: string, file: File): Promise<string | undefined> {
  // “Rain.MP3” becomes “Rain”, and a name that is nothing but an extension becomes “Audio”.
  const name = file.name.replace(EXTENSION, '').trim() || 'Audio';
  try {
    const { url } = await saveMedia({
      type: 'audios',
      data: await readAsDataUrl(file),
      prompt: name,
    });
    // Built only after saving has succeeded, so a failed upload leaves the node as it was.
    const patch: NodePatch = {
      ...{ title: name, prompt: name, status: 'success', resultUrl: url, model: 'Upload' },
      ...{ isUploadedAsset: true, uploadedAssetMimeType: file.type, audioViewMode: 'waveform' },
    };
    canvas.edit({ kind: 'patch', id, patch });
    return undefined;
  } catch (error) {
    return messageOf(error);
  }
}
