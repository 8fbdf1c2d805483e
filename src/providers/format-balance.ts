/** Some count in credits of their own. */
export const isMoney = (currency: string) => /^[A-Z]{3}$/.test(currency);

export const formatBalance = (amount: number, currency: string) =>
  isMoney(currency)
    ? amount.toLocaleString(undefined, { style: 'currency', currency })
    : amount.toLocaleString();
