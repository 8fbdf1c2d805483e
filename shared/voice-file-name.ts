/**
 * The file name for a voice recording. The account service recognises the format by the extension.
 */
export function voiceFileName({ type }: Blob) {
  if (type.includes('ogg')) return 'voice.ogg';
  return type.includes('mp4') ? 'voice.m4a' : 'voice.webm';
}
