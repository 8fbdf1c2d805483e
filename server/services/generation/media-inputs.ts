import type { MediaKind } from '../../../shared/media-types.ts';
import { resolveImageToBase64, resolveMediaToBase64 } from '../library/imageHelpers.ts';
import { resolveLibraryFilePath } from '../library/library-paths.ts';
import { unreadableInput } from '../library/media-for-services.ts';

/** An input as services take it. */
export async function readInput(value: string, kind: MediaKind, name: string) {
  const media = await (kind === 'image'
    ? resolveImageToBase64(value)
    : resolveMediaToBase64(value, kind));
  if (media?.startsWith(`data:${kind}/`)) return media;
  throw unreadableInput(name);
}

/** The same for one that services may fetch from the web themselves. */
export async function readInputOrAddress(value: string, kind: MediaKind, name: string) {
  const text = value.trim();
  const isPublic = /^https?:\/\//i.test(text) && !resolveLibraryFilePath(text);
  return isPublic ? text : readInput(value, kind, name);
}

/** Reads each of a list, whose numbers the prompt may name. */
export const readEach = (
  values: readonly string[] = [],
  kind: MediaKind,
  name: string,
  read = readInput,
) =>
  Promise.all(
    values.map((value, index) =>
      read(value, kind, values.length > 1 ? `${name} ${index + 1}` : `The ${name.toLowerCase()}`),
    ),
  );
