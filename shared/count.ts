/** A number with its noun: "1 node", "2 nodes". */
export const countWithNoun = (number: number, one: string, many = `${one}s`) =>
  `${number} ${number === 1 ? one : many}`;
