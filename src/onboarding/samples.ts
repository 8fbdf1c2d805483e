import { Failure } from '../../shared/failure.ts';
import { dataUrlOf } from '../backend/data-url.ts';
import { saveMedia } from '../backend/media.ts';
import { ownMediaUrl } from '../backend/media-url.ts';

/**
 * Puts a sample of the page into the library, from where it can be shown, generated from and exported
 * like anything that was made here. Answers with its address there.
 */
export async function keepSample(path: string, type: 'images' | 'videos', prompt: string) {
  const sample = await fetch(ownMediaUrl(`.${path}`));
  if (!sample.ok) throw new Failure(`The sample ${path} is missing`);
  const data = await dataUrlOf(await sample.blob());
  const { url } = await saveMedia({ type, data, prompt, isListed: false });
  return url;
}
