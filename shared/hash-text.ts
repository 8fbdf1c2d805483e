/** 32-bit FNV-1a over the text's UTF-16 code units; `hash` is that of the text before it. */
export function fnv1a(text: string, hash = 2166136261) {
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 16777619);
  return hash >>> 0;
}

/** A number below 2 ** 32 for a text; texts that differ by one letter are far apart. */
export function hashText(text: string) {
  let hash = fnv1a(text);
  hash = Math.imul(hash ^ (hash >>> 16), 0x7feb352d);
  hash = Math.imul(hash ^ (hash >>> 15), 0x846ca68b);
  return (hash ^ (hash >>> 16)) >>> 0;
}
