import { Lock, X } from 'lucide-react';
import { useEffect } from 'react';
import { getReferenceImageUrl } from '../model/node-media.ts';
import { canvas, useNodeField } from '../store.ts';
import { Thumbnail } from './AssetMentionMenu.tsx';
import { useConnectedReferences } from './connected-names.ts';
import styles from './prompt-editor.module.css';

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

/** What else goes into the prompt: connected references, and chips that can be taken out again. */
export function PromptChips({ id }: { id: string }) {
  const references = useConnectedReferences(id);
  const chips = useNodeField(id, 'promptChips') ?? [];
  const connectedIds = references.map((node) => node.referenceId || node.styleId || '');
  const doubled = chips.filter((chip) => connectedIds.includes(textOf(chip.referenceId) || '-'));

  useEffect(() => {
    if (doubled.length === 0) return;
    const promptChips = chips.filter((chip) => !doubled.includes(chip));
    canvas.amend({ kind: 'patch', id, patch: { promptChips } });
  });

  if (references.length + chips.length === 0) return null;
  return (
    <ul className={styles.chips} aria-label="References">
      {references.map((node, index) => (
        <li key={node.id} className={styles.chip}>
          <Lock size={11} aria-label="Connected" />
          <Thumbnail url={getReferenceImageUrl(node)} />
          {node.title || node.type}
          <small>{connectedIds[index]}</small>
        </li>
      ))}
      {chips.map((chip) => (
        <li key={textOf(chip.id) || chip.prompt} className={styles.chip}>
          <Thumbnail url={textOf(chip.thumbnailUrl)} />
          {textOf(chip.name)}
          <small>{textOf(chip.referenceId)}</small>
          <button
            type="button"
            aria-label={`Remove ${textOf(chip.name)}`}
            data-testid="prompt-chip-remove"
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => {
              const promptChips = chips.filter((other) => other !== chip);
              canvas.edit({ kind: 'patch', id, patch: { promptChips } });
            }}
          >
            <X size={11} />
          </button>
        </li>
      ))}
    </ul>
  );
}
