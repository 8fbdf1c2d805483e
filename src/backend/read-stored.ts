/** What the page has stored as JSON; undefined without it, or if the browser stores nothing. */
export function readStored<Stored = unknown>(key: string): Stored | undefined {
  try {
    return JSON.parse(localStorage.getItem(key) ?? 'null') ?? undefined;
  } catch {
    return undefined;
  }
}
