/*
 * Turns the attachments into a flat list of text and file parts, in the order in which they were
 * attached. A picture is introduced in words and then follows as a file while there is room; other
 * attachments are described by the functions for attachment words. A picture that can't be used
 * becomes a sentence, so the model learns that something was attached.
 */
import type { AgentCanvasContext } from '../../../shared/agent/canvas-context.ts';
import type { AgentRunAttachment } from '../../../shared/agent/run.ts';
import { isValidImageDataUrl, resolveImageToBase64 } from '../../services/library/imageHelpers.ts';
import type { UserPart } from '../model-parts.ts';
import { word } from '../prompt/prompt-text.ts';
import { resizePictureForModel } from '../tools/picture-for-model.ts';
import {
  describeAttachment,
  introduce,
  mediumOf,
  pictureUrlsOf,
  tellHowToLook,
} from './attachment-words.ts';

const MAX_ATTACHMENT_IMAGE_PARTS = 6;

/**
 * Prepares the attachments for the model: the first pictures as images, everything else as text.
 */
export async function buildAttachmentModelParts(
  attachments: readonly AgentRunAttachment[],
  canvas: AgentCanvasContext,
): Promise<UserPart[]> {
  const parts: UserPart[] = [];
  const tell = (text: string) => parts.push({ type: 'text', text });
  let room = MAX_ATTACHMENT_IMAGE_PARTS;
  for (const attachment of attachments) {
    const urls = mediumOf(attachment) === 'image' ? pictureUrlsOf(attachment) : [];
    // This also catches pictures that come after the room is used up. They are described in words,
    // with a hint how to look at them.
    if (!room || !urls.length) {
      const words = describeAttachment(attachment, canvas);
      if (words) tell(words);
      continue;
    }
    tell(introduce('image', attachment, canvas));
    for (const [index, url] of urls.entries()) {
      // Room can run out within one attachment: with one place left and two addresses, the first
      // becomes a file and the second is named here.
      if (!room) {
        tell(`There are more pictures of it. ${tellHowToLook(attachment, urls.slice(index))}`);
        break;
      }
      // Counts from 1, when room is 6, to 6, when room is 1. A picture that failed leaves its
      // number to the next one.
      const number = MAX_ATTACHMENT_IMAGE_PARTS - room + 1;
      const part = await picturePart(url, attachment, number);
      // Text in place of a picture takes no room. The pictures are therefore prepared one after
      // the other, as each outcome decides whether the next still fits.
      if (part.type === 'file') room -= 1;
      parts.push(part);
    }
  }
  return parts;
}

async function picturePart(
  url: string,
  { id, nodeId, name }: AgentRunAttachment,
  number: number,
): Promise<UserPart> {
  const node = word(nodeId || name);
  const whole = await resolveImageToBase64(url);
  if (!whole) {
    return { type: 'text', text: `Could not load attached image URL for node ${node}.` };
  }
  if (!(await isValidImageDataUrl(whole))) {
    return {
      type: 'text',
      text: `Attached image data for node ${node} is invalid or corrupted, so the binary image was not sent to the model.`,
    };
  }
  const data = await resizePictureForModel(whole);
  // Read from the resized data, since resizing can change the format, for example from PNG to
  // JPEG.
  const mediaType = /^data:([^;,]+)/.exec(data)?.[1] ?? 'image/png';
  const filename = `${nodeId || id || 'canvas-image'}-${number}`;
  return { type: 'file', data, mediaType, filename };
}
