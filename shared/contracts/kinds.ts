import { z } from 'zod';

export { z };

/** Any object, with all of its fields. */
export const anyObject: z.ZodType<Record<string, unknown>, object> = z.looseObject({});

/** An object of which only the listed fields reach the handler. */
export const fields = z.object;

export const text = z.string();
export const filledText = z.string().min(1);
export const textUpTo = (length: number) => z.string().max(length);
export const trimmedText = (least: number, most: number) => z.string().trim().min(least).max(most);

/**
 * Any absolute address. The validator's own types for addresses and UUIDs refuse some that are in use.
 */
export const webAddress = z.string().refine((value) => URL.canParse(value));
export const uuid = z.string().regex(/^[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}$/i);
