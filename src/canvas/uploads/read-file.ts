import { Failure } from '../../../shared/failure.ts';
import { ASSET_TOO_LARGE, MAX_ASSET_UPLOAD_BYTES } from '../../../shared/media-types.ts';

/** A file that somebody chose, as the data URL that the library takes. */
export const readAsDataUrl = (file: File) =>
  new Promise<string>((resolve, reject) => {
    // A larger one would fill the page's memory before the library refuses it.
    if (file.size > MAX_ASSET_UPLOAD_BYTES) throw new Failure(ASSET_TOO_LARGE);
    const reader = new FileReader();
    const fail = () => reject(new Failure(`Could not read ${file.name}.`));
    reader.onload = () => (typeof reader.result === 'string' ? resolve(reader.result) : fail());
    reader.onerror = fail;
    reader.readAsDataURL(file);
  });
