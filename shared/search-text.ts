/** A text as lower-case words of letters and digits, for comparing search input with names. */
export const normalizeSearchText = (text: string) =>
  text
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, ' ')
    .trim();

export const compactSearchText = (text: string) => text.toLowerCase().replace(/[^a-z0-9]/g, '');
