/** A number of the query; 0 when it is missing or none. */
export const wholeNumber = (value: unknown) => Number.parseInt(String(value), 10) || 0;
