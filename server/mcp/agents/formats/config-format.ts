/**
 * Adds or removes one entry in the text of a configuration file and leaves everything else exactly
 * as it is.
 */
export interface ConfigFormat {
  /** Throws when the text can't be parsed. */
  parse(text: string): unknown;
  /** Adds an entry that doesn't exist yet, and the sections that lead to it. */
  add(text: string, path: readonly string[], entry: object): string;
  remove(text: string, path: readonly string[]): string;
}

export const startsWith = (names: readonly unknown[], start: readonly unknown[]) =>
  start.length <= names.length && start.every((name, index) => names[index] === name);

/** Wraps the entry in the sections that are still missing. */
export const wrapInSections = (names: readonly string[], entry: object): object =>
  names.reduceRight<object>((inner, name) => ({ [name]: inner }), entry);
