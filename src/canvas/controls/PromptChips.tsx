/*
 * Lists what goes along with a node's prompt: connected texts, then connected references with a
 * lock, then the node's own `promptChips`, each with a remove button. The first two follow from
 * the node's connections, while the chips are stored on the node. When a connected reference has
 * the same id as a chip, an effect takes that chip off the node, so the reference isn't listed
 * twice.
 */
import { Lock, X } from 'lucide-react';
import { useEffect } from 'react';
import { textOf } from '../../../shared/fields.ts';
import { shownPicture } from '../../document/results/shown-picture.ts';
import { canvas, useNodeField } from '../../document/store.ts';
import { IconButton } from '../../ui/icon-button.tsx';
import { ignoreDoubleClick } from '../../ui/ignore-double-click.ts';
import { Thumbnail } from './AssetMentionMenu.tsx';
import { ConnectedText } from './ConnectedText.tsx';
import { useConnectedReferences, useConnectedTexts } from './connected-names.ts';
import styles from './prompt-editor.module.css';
import { SentWords } from './SentWords.tsx';

/** What is sent with the prompt: connected texts and references, and chips that can be removed. */
export function PromptChips({ id }: { id: string }) {
  const texts = useConnectedTexts(id);
  const references = useConnectedReferences(id);
  const chips = useNodeField(id, 'promptChips') ?? [];
  // Has one entry per reference in the same order, because the rows below read
  // `connectedIds[index]`.
  const connectedIds = references.map((node) => node.referenceId || node.styleId || '');
  // The two fallbacks differ, so a chip without an id doesn't count as the double of a node
  // without one.
  const doubled = chips.filter((chip) => connectedIds.includes(textOf(chip.referenceId) || '-'));

  // Without a dependency list this runs after each render. The early return ends the cycle: once
  // the doubled chips are gone, the next render finds none and writes nothing.
  useEffect(() => {
    if (doubled.length === 0) return;
    const promptChips = chips.filter((chip) => !doubled.includes(chip));
    canvas.changeWithoutUndo({ kind: 'patch', id, patch: { promptChips } });
  });

  if (texts.length + references.length + chips.length === 0) return null;
  return (
    <ul className={styles.chips} aria-label="Sent with the prompt">
      {texts.map((node) => (
        <ConnectedText key={node.id} node={node} />
      ))}
      {references.map((node, index) => (
        <SentWords key={node.id} words={node.prompt.trim()} className={styles.chip}>
          <Lock size={11} aria-label="Connected" />
          <Thumbnail url={shownPicture(node)?.url} />
          {node.title || node.type}
          <small>{connectedIds[index]}</small>
        </SentWords>
      ))}
      {chips.map((chip) => (
        <SentWords
          key={textOf(chip.id) || chip.prompt}
          words={chip.prompt.trim()}
          className={styles.chip}
        >
          <Thumbnail url={textOf(chip.thumbnailUrl)} />
          {textOf(chip.name)}
          <small>
            {textOf(chip.referenceId)}
            {chip.thumbnailUrl ? ' · words only' : ''}
          </small>
          <IconButton
            label={`Remove ${textOf(chip.name)}`}
            testId="prompt-chip-remove"
            onClick={ignoreDoubleClick(() => {
              // Compares the chip objects themselves, so of two chips with equal content only the
              // pressed one goes. Unlike the clean-up above, this is an ordinary edit.
              const promptChips = chips.filter((other) => other !== chip);
              canvas.edit({ kind: 'patch', id, patch: { promptChips } });
            })}
          >
            <X size={11} />
          </IconButton>
        </SentWords>
      ))}
    </ul>
  );
}
