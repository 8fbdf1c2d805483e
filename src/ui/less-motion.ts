/** Whether the person has turned off animations in the system's settings. */
export const wantsLessMotion = () => matchMedia('(prefers-reduced-motion: reduce)').matches;
