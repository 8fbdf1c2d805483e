import { isTextEntryTarget } from './key-target.ts';

/** Outside of text fields, Ctrl+A would mark all words of the interface, also before there is a canvas. */
export function keepWordsUnmarked() {
  const onKey = (event: KeyboardEvent) => {
    const { key, code, ctrlKey, metaKey, target } = event;
    // Keyboards of other alphabets have no such letter, so the physical key counts.
    const isLetter = key.toLowerCase() === 'a' || (key > '\x7f' && code === 'KeyA');
    if (isLetter && (ctrlKey || metaKey) && !isTextEntryTarget(target)) event.preventDefault();
  };
  window.addEventListener('keydown', onKey, { capture: true });
}
