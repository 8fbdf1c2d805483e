import { lowerCaseOf as normalizeOptionValue } from './fields.ts';

export function findOptionIgnoringCase(value: unknown, options: readonly string[] | undefined) {
  const wanted = normalizeOptionValue(value);
  return wanted ? options?.find((option) => normalizeOptionValue(option) === wanted) : undefined;
}

/** The option nearest to the value; the earlier one when two are equally near. */
export function nearestNumber(value: number, options: readonly number[]) {
  const distance = (option: number) => Math.abs(option - value);
  return options.reduce<number | undefined>(
    (best, option) => (best === undefined || distance(option) < distance(best) ? option : best),
    undefined,
  );
}
