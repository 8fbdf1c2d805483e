/** A number from the URL's query; 0 when it is missing or not a number. */
export const wholeNumber = (value: unknown) => Number.parseInt(String(value), 10) || 0;
