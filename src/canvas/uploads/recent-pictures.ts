/** How many pictures stay in memory when their cards have left the view. */
const MOST = 200;

const recent = new Map<string, HTMLImageElement>();

/** Keeps a loaded picture in memory, so that a card which comes back into view shows it at once. */
export function keepPicture(url: string) {
  const image = recent.get(url) ?? new Image();
  if (!image.src) image.src = url;
  recent.delete(url);
  recent.set(url, image);
  const [oldest] = recent.keys();
  if (recent.size > MOST && oldest) recent.delete(oldest);
}

export const isKept = (url: string) => recent.has(url);
