const isText = (node: Node | null): node is Text => node?.nodeType === Node.TEXT_NODE;
const isFont = (node: Node | null): node is Element => node?.nodeName === 'FONT';

/** React's texts that a browser has replaced while it translated the page, with the element in their place. */
const translations = new WeakMap<Node, Element>();

function putBack(text: Node) {
  const translation = translations.get(text);
  translations.delete(text);
  if (translation?.isConnected && !text.parentNode) translation.replaceWith(text);
}

/**
 * Browsers translate a page by putting `<font>` elements in place of its texts. React still holds the texts:
 * it would crash when it removes one, and nobody would see what it writes into one. Before either, the text
 * returns to its place, where the browser translates it again.
 */
export function bearTranslation() {
  const written = new MutationObserver((changes) => {
    for (const { target } of changes) putBack(target);
  });
  const replaced = new MutationObserver((changes) => {
    for (const { removedNodes, addedNodes, previousSibling, nextSibling } of changes) {
      const [text] = removedNodes;
      if (!text || !isText(text) || text.parentNode) continue;
      const translation = [...addedNodes, previousSibling, nextSibling].find(isFont);
      if (!translation) continue;
      protectRemovals();
      translations.set(text, translation);
      written.observe(text, { characterData: true });
    }
  });
  replaced.observe(document, { childList: true, subtree: true });
}

let isProtected = false;

/** Changes the page's own methods only once a browser has begun to translate. */
function protectRemovals() {
  if (isProtected) return;
  isProtected = true;
  const { removeChild, insertBefore } = Node.prototype;
  Node.prototype.removeChild = function <Child extends Node>(this: Node, child: Child) {
    if (child.parentNode !== this) putBack(child);
    return removeChild.call(this, child) as Child;
  };
  Node.prototype.insertBefore = function <Child extends Node>(
    this: Node,
    child: Child,
    next: Node | null,
  ) {
    if (next && next.parentNode !== this) putBack(next);
    return insertBefore.call(this, child, next) as Child;
  };
}
