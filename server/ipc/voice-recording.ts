import { Failure } from '../../shared/failure.ts';

const RECORDING = /^data:(audio\/[a-z\d.+-]+(?:;[a-z\d.+-]+=[a-z\d.+-]+)*);base64$/i;
const NOT_BASE64 = /[^a-z\d+/=]/i;

/** Converts a recording from a data URL. Its media type keeps the codec parameters. */
export function audioDataUrlToBlob(dataUrl: string) {
  const comma = dataUrl.indexOf(',');
  const [, type] = RECORDING.exec(dataUrl.slice(0, comma)) ?? [];
  const base64 = dataUrl.slice(comma + 1);
  if (!type || !base64 || NOT_BASE64.test(base64)) {
    throw new Failure('Valid base64 audioDataUrl is required');
  }
  return new Blob([Buffer.from(base64, 'base64')], { type });
}
