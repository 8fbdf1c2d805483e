/** The largest number of inputs of a node. Further connected nodes are ignored. */
export const MAX_CONNECTED_INPUTS = 8;

/** Common aspect ratios. Those that a model offers are in its entry. */
export const COMMON_ASPECT_RATIOS: readonly string[] = [
  '1:1',
  '16:9',
  '9:16',
  '4:3',
  '3:4',
  '3:2',
  '2:3',
  '5:4',
  '4:5',
  '21:9',
];
