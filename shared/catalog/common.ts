/** However many nodes feed another, only the first ones count as its inputs. */
export const MAX_CONNECTED_INPUTS = 8;

/** The shapes that people know by name; those of each model stand in its entry. */
export const COMMON_ASPECT_RATIOS: readonly string[] = [
  ...(['1:1', '16:9', '9:16', '4:3', '3:4', '3:2', '2:3', '5:4', '4:5', '21:9'] as const),
];
