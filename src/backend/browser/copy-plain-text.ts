export async function copyPlainText(text: string) {
  if (navigator.clipboard) return navigator.clipboard.writeText(text);
  // Pages that didn't come over a safe connection have no clipboard of their own.
  const field = document.createElement('textarea');
  field.value = text;
  field.readOnly = true;
  field.style.cssText = 'position: fixed; opacity: 0';
  document.body.append(field);
  field.select();
  const isCopied = document.execCommand('copy');
  field.remove();
  if (!isCopied) throw new Error('The page may not use the clipboard.');
}
