import { z } from 'zod';

/** Any object reaches the handler whole. */
export const anyObject = z.looseObject({});

/** Only the listed fields reach the handler. */
export const fields = z.object;

export const text = z.string();
export const filledText = z.string().min(1);
