import { Failure } from '../../shared/failure.ts';
import { blobToDataUrl } from '../backend/data-url.ts';
import { saveMedia } from '../backend/media.ts';
import { bundledMediaUrl } from '../backend/media-url.ts';

/**
 * Copies a sample into the library, where it can be used like any generated file. Answers with its new
 * address.
 */
export async function copySampleToLibrary(path: string, type: 'images' | 'videos', prompt: string) {
  const sample = await fetch(bundledMediaUrl(`.${path}`));
  if (!sample.ok) throw new Failure(`The sample ${path} is missing`);
  const data = await blobToDataUrl(await sample.blob());
  const { url } = await saveMedia({ type, data, prompt, isListed: false });
  return url;
}
