const FORMATS = 'strong, em, del, code, a, h1, h2, h3, h4, h5, h6, ul, ol, table, thead, tbody, tr';

/**
 * The text of a range as HTML, for letters and documents. The browser's own copy would bring the window's light letters
 * and dark ground. Undefined without formats, where the plain text says it all, line breaks included.
 */
export function formattedTextOf(range: Range) {
  const copy = document.createElement('div');
  copy.append(formattedCopyOf(range));
  // Icons, buttons, fields with what is typed in them, such as a key behind dots, and the drawn form of formulas,
  // which stand there a second time for screen readers.
  const unread = 'button, input[value], [aria-hidden="true"], annotation';
  for (const element of copy.querySelectorAll(unread)) element.remove();
  for (const element of copy.querySelectorAll('*')) {
    element.removeAttribute('class');
    element.removeAttribute('style');
  }
  return copy.querySelector(FORMATS) ? copy.innerHTML : undefined;
}

/** The marked nodes, in the list, the table or the bold words of which they are a part. */
function formattedCopyOf(range: Range) {
  let copy: Node = range.cloneContents();
  const { commonAncestorContainer: common } = range;
  let around = common instanceof Element ? common : common.parentElement;
  while (around?.matches(FORMATS)) {
    const outer = around.cloneNode();
    outer.appendChild(copy);
    copy = outer;
    around = around.parentElement;
  }
  return copy;
}
