export async function copyPlainText(text: string) {
  try {
    return await navigator.clipboard.writeText(text);
  } catch {
    // Pages without HTTPS have no clipboard, and others can be denied access. The old way still works.
  }
  const field = document.createElement('textarea');
  field.value = text;
  field.readOnly = true;
  field.style.cssText = 'position: fixed; opacity: 0';
  document.body.append(field);
  field.select();
  const isCopied = document.execCommand('copy');
  field.remove();
  if (!isCopied) throw new Error('Clipboard copy was rejected');
}
