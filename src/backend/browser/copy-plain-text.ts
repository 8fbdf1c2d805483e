export async function copyPlainText(text: string) {
  try {
    return await navigator.clipboard.writeText(text);
  } catch {
    // A page that didn't come over a safe connection has no clipboard, and others may be refused it.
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
