import { type Fields, Refusal } from '../http/loopback-server.ts';

/** A value that a field takes: one of a list, or whatever the test says yes to. */
type Rule = readonly unknown[] | ((value: unknown) => boolean);

export const isText = (value: unknown) => typeof value === 'string';
export const isFilled = (value: unknown) => typeof value === 'string' && value.trim() !== '';
export const isFlag = (value: unknown) => typeof value === 'boolean';
export const isObject = (value: unknown) => typeof value === 'object' && value !== null;
export const isWhole = (least: number, most: number) => (value: unknown) =>
  Number.isInteger(value) && Number(value) >= least && Number(value) <= most;

/** Refuses what the service would: fields that it doesn't know, and values that it doesn't take. */
export function refuseUnknown(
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
