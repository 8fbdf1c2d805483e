// Created once, since that takes longer than formatting a time.
const clock = new Intl.DateTimeFormat([], { hour: '2-digit', minute: '2-digit' });

/** The time in the person's own format, such as "09:41". */
export const timeOfDay = (moment: string | number) => clock.format(new Date(moment));
