import type { Element, ElementContent, Root } from 'hast';

const NOT_CUT = new Set(['pre', 'code', 'math', 'svg']);

/** Wraps each word in an element of its own, so that the words can appear one after the other. */
export const wordByWord = () => (tree: Root) => {
  tree.children = tree.children.map((child) => (child.type === 'element' ? cut(child) : child));
};

function cut(element: Element): Element {
  if (NOT_CUT.has(element.tagName)) return element;
  return { ...element, children: element.children.flatMap(cutChild) };
}

function cutChild(child: ElementContent): ElementContent[] {
  if (child.type === 'element') return [cut(child)];
  if (child.type !== 'text') return [child];
  return (child.value.match(/\s+|\S+/g) ?? []).map((part) =>
    part.trim()
      ? {
          type: 'element',
          tagName: 'span',
          properties: { dataWord: '' },
          children: [{ type: 'text', value: part }],
        }
      : { type: 'text', value: part },
  );
}
