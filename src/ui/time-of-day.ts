// Made once: each takes longer than what it writes.
const clock = new Intl.DateTimeFormat([], { hour: '2-digit', minute: '2-digit' });

/** "09:41", in the person's own way of writing it. */
export const timeOfDay = (moment: string | number) => clock.format(new Date(moment));
