/*
 * Reads and writes the clipboard of a page in a browser, as text, HTML and a picture. Reading
 * fills whatever is absent with empty strings; writing turns any picture into a PNG and shares
 * that one promise between the image entry and the HTML. Browsers with a smaller clipboard API
 * fall back to plain text.
 */
import { withPicture } from '../../../shared/clipboard-html.ts';
import type { Answer, Payload } from '../../../shared/ipc-contracts.ts';
import { blobToDataUrl } from '../data-url.ts';
import { copyPlainText } from './copy-plain-text.ts';

type Content = Partial<Answer<'read-clipboard'>>;

export async function readPageClipboard(): Promise<Answer<'read-clipboard'>> {
  return { text: '', html: '', imageDataUrl: '', ...(await readContent()) };
}

async function readContent(): Promise<Content> {
  const { clipboard } = navigator;
  // Without read, at most the text is available, and without readText it is empty.
  if (!clipboard?.read) return { text: (await clipboard?.readText?.()) ?? '' };
  const [item] = await clipboard.read();
  if (!item) return {};
  // getType rejects for a type that the item lacks, so the types are checked first.
  const textOf = async (type: string) =>
    item.types.includes(type) ? (await item.getType(type)).text() : '';
  const picture = item.types.find((type) => type.startsWith('image/'));
  return {
    text: await textOf('text/plain'),
    html: await textOf('text/html'),
    imageDataUrl: picture ? await blobToDataUrl(await item.getType(picture)) : '',
  };
}

export async function writePageClipboard({
  text,
  html,
  imageDataUrl,
  imageSourceUrl,
}: Payload<'write-clipboard'>) {
  // On this path HTML and picture are dropped, and missing text is copied as an empty string.
  if (!navigator.clipboard?.write || !globalThis.ClipboardItem) {
    await copyPlainText(text ?? '');
    return { success: true } as const;
  }
  const source = imageDataUrl || imageSourceUrl;
  // The clipboard takes promises: after an await, the browser no longer counts this as a click.
  const picture = source ? readAsPng(source) : undefined;
  // Empty text is still written, only undefined leaves it out. Empty HTML is left out too.
  const content: Record<string, Blob | Promise<Blob>> = {
    ...(text !== undefined && { 'text/plain': new Blob([text], { type: 'text/plain' }) }),
    ...(html && { 'text/html': htmlWith(html, picture) }),
    ...(picture && { 'image/png': picture }),
  };
  await navigator.clipboard.write([new ClipboardItem(content)]);
  return { success: true } as const;
}

async function htmlWith(html: string, picture: Promise<Blob> | undefined) {
  // Waits for the PNG, so a picture that fails to load fails the HTML as well.
  const dataUrl = picture && (await blobToDataUrl(await picture));
  return new Blob([withPicture(html, dataUrl)], { type: 'text/html' });
}

/** Loads a picture as a PNG, the only picture type that browsers copy. */
async function readAsPng(url: string) {
  const answer = await fetch(url);
  if (!answer.ok) throw new Error(`Image request failed with ${answer.status}`);
  const picture = await answer.blob();
  if (picture.type === 'image/png') return picture;
  const bitmap = await createImageBitmap(picture);
  const surface = new OffscreenCanvas(bitmap.width, bitmap.height);
  surface.getContext('2d')?.drawImage(bitmap, 0, 0);
  bitmap.close();
  return surface.convertToBlob({ type: 'image/png' });
}
