export type Fields = Record<string, unknown>;

/** What came from outside, to be read field by field; anything but an object has none. */
export const fieldsOf = (value: unknown): Fields =>
  value && typeof value === 'object' ? (value as Fields) : {};

/** Nothing for a list, and for what is no object at all. */
export const asObject = (value: unknown) =>
  typeof value === 'object' && value && !Array.isArray(value) ? (value as Fields) : undefined;

export const listOf = <Entry>(value: unknown) => (Array.isArray(value) ? (value as Entry[]) : []);

/** What a table says of a name that may come from anywhere, such as "constructor". */
export const lookUp = <Entry>(table: Readonly<Record<string, Entry>>, name: unknown) =>
  typeof name === 'string' && Object.hasOwn(table, name) ? table[name] : undefined;

/** As it is written; nothing for anything but a text. */
export const writtenTextOf = (value: unknown) => (typeof value === 'string' ? value : undefined);

/** A time as it is written; nothing for what names none. */
export const writtenTimeOf = (value: unknown) =>
  Number.isNaN(Date.parse(textOf(value))) ? undefined : (value as string);

/** Trimmed; anything but a text is an empty one. */
export const textOf = (value: unknown) => (typeof value === 'string' ? value.trim() : '');

/** The same where an empty text is as good as none. */
export const filledTextOf = (value: unknown) => textOf(value) || undefined;

/** Nothing for a number in a text, and for those that no JSON holds. */
export const numberOf = (value: unknown) =>
  typeof value === 'number' && Number.isFinite(value) ? value : undefined;

export const withoutAbsent = <Given extends object>(fields: Given) =>
  Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)) as Given;
