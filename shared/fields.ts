export type Fields = Record<string, unknown>;

/** An object of a known shape whose values nobody has checked yet. A misspelt field doesn't compile. */
export type Unchecked<Shape> = { readonly [Field in keyof Shape]?: unknown };

/**
 * A value from outside as an object whose fields can be read. Anything but an object becomes an
 * empty one.
 */
export const fieldsOf = (value: unknown): Fields =>
  value && typeof value === 'object' ? (value as Fields) : {};

/** Whether the value is an object and not a list. */
export const isObject = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/** The value if it is an object and not a list, else undefined. */
export const asObject = (value: unknown) => (isObject(value) ? value : undefined);

export const listOf = <Entry>(value: unknown) => (Array.isArray(value) ? (value as Entry[]) : []);

/**
 * The entry of a table, or undefined. Unlike `table[name]` it never finds inherited names such as
 * "constructor".
 */
export const lookUp = <Entry>(table: Readonly<Record<string, Entry>>, name: unknown) =>
  typeof name === 'string' && Object.hasOwn(table, name) ? table[name] : undefined;

/** The text unchanged, or undefined for anything but a text. */
export const stringOf = (value: unknown) => (typeof value === 'string' ? value : undefined);

/** A text that names a valid time, unchanged; else undefined. */
export const timeTextOf = (value: unknown) =>
  Number.isNaN(Date.parse(textOf(value))) ? undefined : (value as string);

/** The trimmed text. Anything but a text becomes an empty one. */
export const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

/** A name in small letters, to find it however it is written. */
export const lowerCaseOf = (value: unknown) =>
  String(value ?? '')
    .trim()
    .toLowerCase();

/** The trimmed text, or undefined when nothing is left of it. */
export const filledTextOf = (value: unknown) => textOf(value) || undefined;

/** The value if it is a finite number, else undefined. Numbers written as text don't count. */
export const numberOf = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined;

export const withoutUndefined = <Given extends object>(fields: Given) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Given;

/** JSON with sorted keys, so that equal contents give equal texts. */
export const canonicalJson = (value: unknown) =>
  JSON.stringify(value, (_key, part) =>
    isObject(part)
      ? Object.fromEntries(Object.entries(part).sort(([a], [b]) => (a < b ? -1 : 1)))
      : part,
  );
