/*
 * Orders a picture from an AI tool through payOnce and returns its data URL once it has proved
 * loadable. The order is identified by tool and wish; the ID token goes along but stays out of
 * `about`, so a renewed token alone does not make it another order. A picture that comes after the
 * time limit leaves only a message in the editor.
 */
import { showNote } from '../../ui/alerts.tsx';
import type { Editor } from '../editor-context.tsx';
import { loadEditImage } from '../model/edit-image.ts';
import type { AiToolId } from '../model/edit-session.ts';
import { callImageTool } from './image-tools.ts';
import { payOnce } from './pay-once.ts';

export const IMAGE_TOOL_TIMEOUT_MS = 120_000;
const NO_IMAGE = 'The image operation returned an invalid image.';
const CAME_LATE = 'The picture came after all. You find it in the history.';

export interface Wish {
  imageDataUrl: string;
  targetAspectRatio?: string;
  prompt?: string;
}

export const requestPicture = (editor: Editor, tool: AiToolId, wish: Wish, idToken: string) =>
  payOnce({
    about: [tool, wish],
    order: () => makePicture(tool, wish, idToken),
    patienceMs: IMAGE_TOOL_TIMEOUT_MS,
    tooLong: 'The image operation took too long. Try again in a moment.',
    onLate() {
      editor.session.store.setState({ error: CAME_LATE });
      showNote(CAME_LATE);
    },
    // Extending a picture invents its surroundings, so a new request may be meant to give another
    // result.
    isAlwaysSame: tool !== 'outpaint',
  });

async function makePicture(tool: AiToolId, wish: Wish, idToken: string) {
  const { imageDataUrl } = await callImageTool(tool, { ...wish, idToken });
  // A missing URL fails here too, because the optional chain then gives undefined.
  if (!imageDataUrl?.startsWith('data:image/')) throw new Error(NO_IMAGE);
  // The right prefix does not prove that the data can be decoded, so the picture is loaded once
  // before anyone builds on it.
  await loadEditImage(imageDataUrl).catch((cause) => {
    throw new Error(NO_IMAGE, { cause });
  });
  return imageDataUrl;
}
