/** Writes a time in seconds as minutes and seconds, such as "1:05". */
export function clockText(seconds: number) {
  if (!Number.isFinite(seconds) || seconds <= 0) return '0:00';
  const rest = Math.floor(seconds % 60);
  return `${Math.floor(seconds / 60)}:${String(rest).padStart(2, '0')}`;
}
