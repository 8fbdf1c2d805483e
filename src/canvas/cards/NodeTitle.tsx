import { useState } from 'react';
import { canvas, useNodeField } from '../store.ts';
import styles from './card.module.css';

/** The name above a card; a double click opens it for writing. */
export function NodeTitle({ id }: { id: string }) {
  const type = useNodeField(id, 'type') ?? '';
  const title = useNodeField(id, 'title') || type;
  const [typed, setTyped] = useState<string>();

  if (typed === undefined) {
    return (
      <button
        type="button"
        className={styles.title}
        title="Double-click to edit"
        data-testid="node-title"
        // One click selects the node; two, or Enter, open the field.
        onClick={(event) => event.detail !== 1 && setTyped(title)}
      >
        {title}
      </button>
    );
  }

  const commit = () => {
    const next = typed.trim();
    if (next && next !== type) canvas.edit({ kind: 'patch', id, patch: { title: next } });
    setTyped(undefined);
  };
  return (
    <input
      className={styles.titleInput}
      aria-label="Node title"
      data-testid="node-title-input"
      ref={selectOnce}
      value={typed}
      onChange={(event) => setTyped(event.target.value)}
      onPointerDown={(event) => event.stopPropagation()}
      onBlur={commit}
      onKeyDown={(event) => {
        if (event.key === 'Enter') commit();
        if (event.key === 'Escape') setTyped(undefined);
      }}
    />
  );
}

/** A function of its own: one made anew would select everything again at each key. */
const selectOnce = (input: HTMLInputElement | null) => input?.select();
