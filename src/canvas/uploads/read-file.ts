import { Failure } from '../../../shared/failure.ts';

/** A file that somebody chose, as the data URL that the library takes. */
export const readAsDataUrl = (file: File) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader();
    const fail = () => reject(new Failure(`Could not read ${file.name}.`));
    reader.onload = () => (typeof reader.result === 'string' ? resolve(reader.result) : fail());
    reader.onerror = fail;
    reader.readAsDataURL(file);
  });
