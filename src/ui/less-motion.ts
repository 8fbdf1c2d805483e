/** Whether the person has asked their system for still pictures. */
export const wantsLessMotion = () => matchMedia('(prefers-reduced-motion: reduce)').matches;
