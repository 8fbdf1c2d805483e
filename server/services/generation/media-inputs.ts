import type { MediaKind } from '../../../shared/media-types.ts';
import { resolveImageToBase64, resolveMediaToBase64 } from '../library/imageHelpers.ts';
import { resolveLibraryFilePath } from '../library/library-paths.ts';
import { unreadableInput } from '../library/media-for-services.ts';

/** An input file as a data URL. Throws when it can't be read. */
export async function readInput(value: string, kind: MediaKind, name: string) {
  const media = await (kind === 'image'
    ? resolveImageToBase64(value)
    : resolveMediaToBase64(value, kind));
  if (media?.startsWith(`data:${kind}/`)) return media;
  throw unreadableInput(name);
}

/**
 * The same, but a public web address is returned unchanged, for providers that download inputs
 * themselves.
 */
export async function readInputOrAddress(value: string, kind: MediaKind, name: string) {
  const text = value.trim();
  const isPublic = /^https?:\/\//i.test(text) && !resolveLibraryFilePath(text);
  return isPublic ? text : readInput(value, kind, name);
}

/** Reads a list of inputs. In error messages they are numbered, as in the prompt. */
export const readInputs = (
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
