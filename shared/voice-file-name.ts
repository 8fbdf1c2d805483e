/** The name under which the account service takes a recording: it goes by the ending. */
export function voiceFileName({ type }: Blob) {
  if (type.includes('ogg')) return 'voice.ogg';
  return type.includes('mp4') ? 'voice.m4a' : 'voice.webm';
}
