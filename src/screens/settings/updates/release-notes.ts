import RELEASE_NOTES_TEXT from './changelog.md?raw';

export interface ReleaseNotesGroup {
  /** Null for items before the first heading. */
  heading: string | null;
  items: string[];
}

export interface ReleaseNotesEntry {
  version: string;
  /** In the form YYYY-MM-DD. */
  date: string;
  groups: ReleaseNotesGroup[];
}

const VERSION = /^## \[(.+?)\] - (.*?)\r?$/gm;

/** Reads the released versions from the changelog, in its order, which is the newest first. */
export function parseReleaseNotes(text: string): ReleaseNotesEntry[] {
  const headers = [...text.matchAll(VERSION)];
  return headers.flatMap(({ 0: line, 1: version = '', 2: date = '', index }, i) => {
    if (version === 'Unreleased') return [];
    const body = text.slice(index + line.length, headers[i + 1]?.index);
    return { version, date, groups: readGroups(body) };
  });
}

function readGroups(body: string) {
  const groups: ReleaseNotesGroup[] = [];
  for (const line of body.split('\n').map((one) => one.trim())) {
    const items = groups.at(-1)?.items;
    if (line.startsWith('### ')) groups.push({ heading: line.slice(4), items: [] });
    else if (line.startsWith('- ')) {
      if (items) items.push(line.slice(2));
      else groups.push({ heading: null, items: [line.slice(2)] });
    } else if (line && items?.length) items.push(`${items.pop()} ${line}`);
  }
  return groups;
}

export const RELEASE_NOTES = parseReleaseNotes(RELEASE_NOTES_TEXT);

/** The date in the person's own format, without changing the day by a time zone. */
export function formatReleaseDate(date: string) {
  const day = new Date(`${date}T00:00:00`);
  if (Number.isNaN(day.getTime())) return date;
  return day.toLocaleDateString(undefined, { year: 'numeric', month: 'short', day: 'numeric' });
}
