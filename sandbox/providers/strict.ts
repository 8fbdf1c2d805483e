import { type Fields, Refusal } from '../http/call.ts';

/** The accepted values of a field: a list, or a function that checks the value. */
type Rule = readonly unknown[] | ((value: unknown) => boolean);

export const isText = (value: unknown) => typeof value === 'string';
export const isFilled = (value: unknown) => typeof value === 'string' && value.trim() !== '';
export const isFlag = (value: unknown) => typeof value === 'boolean';
export const isObject = (value: unknown) => typeof value === 'object' && value !== null;
export const isAddress = (value: unknown) => /^https?:\/\//.test(`${value}`);
export const isWholeBetween = (least: number, most: number) => (value: unknown) =>
  Number.isInteger(value) && Number(value) >= least && Number(value) <= most;

/** The bytes of a picture that is sent as a data URL; undefined for anything else. */
export function pictureIn(value: unknown) {
  const [, data] = /^data:image\/[^,]+;base64,(.+)$/s.exec(String(value)) ?? [];
  return data ? Buffer.from(data, 'base64') : undefined;
}

/** Refuses unknown fields and values that the real service refuses. */
export function refuseUnknownFields(
  fields: Fields,
  rules: Record<string, Rule>,
  word: (field: string, isKnown: boolean) => string,
  status = 400,
) {
  for (const [field, value] of Object.entries(fields)) {
    const rule = Object.hasOwn(rules, field) ? rules[field] : undefined;
    const fits = typeof rule === 'function' ? rule(value) : rule?.includes(value);
    if (!fits) throw new Refusal(status, word(field, rule !== undefined), { param: field });
  }
}
