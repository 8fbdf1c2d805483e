import type { Root } from 'hast';

/** Lets each paragraph run in the direction of its own script, such as Arabic from right to left. */
export const ownDirection = () => (tree: Root) => {
  for (const child of tree.children) {
    if (child.type === 'element' && child.tagName !== 'pre') child.properties.dir = 'auto';
  }
};
