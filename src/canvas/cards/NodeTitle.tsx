/*
 * Shows a card's name for editing, with the node type standing in for an empty title.
 */
import { canvas, useNodeField } from '../../document/store.ts';
import { EditableName } from '../view/EditableName.tsx';
import styles from './card.module.css';

/** The name above a card. */
export function NodeTitle({ id }: { id: string }) {
  const type = useNodeField(id, 'type') ?? '';
  const title = useNodeField(id, 'title') || type;
  return (
    <EditableName
      name={title}
      label="Node title"
      testId="node-title"
      className={styles.title}
      inputClassName={styles.titleInput}
      onRename={(next) => {
        if (next !== type) canvas.edit({ kind: 'patch', id, patch: { title: next } });
      }}
    />
  );
}
