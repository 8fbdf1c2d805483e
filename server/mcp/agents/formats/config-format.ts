/** Changes one entry of a configuration that belongs to somebody else, and no other letter of it. */
export interface ConfigFormat {
  /** Throws when the text can't be understood. */
  parse(text: string): unknown;
  /** Adds a mapping where there is none yet, with the sections on the way to it. */
  add(text: string, path: readonly string[], entry: object): string;
  remove(text: string, path: readonly string[]): string;
}

export const startsWith = (names: readonly unknown[], start: readonly unknown[]) =>
  start.length <= names.length && start.every((name, index) => names[index] === name);

/** The entry within the sections that are still to be made. */
export const nest = (names: readonly string[], entry: object): object =>
  names.reduceRight<object>((inner, name) => ({ [name]: inner }), entry);
