/*
 * Lists the models that the menu state offers and hands the pressed one to its pick function. The
 * state also brings the chosen index and the place on the screen, so this component keeps nothing
 * but a reference to the list, which it uses to scroll the chosen option into view.
 */
import { useEffect, useRef } from 'react';
import { ModelProviderIcon } from '../../canvas/controls/ModelProviderIcon.tsx';
import styles from './slash-model-menu.module.css';
import type { SlashMenu } from './use-slash-menu.ts';

export function SlashModelMenu({ menu }: { menu: SlashMenu }) {
  const { isOpen, models, index, place, width, pick } = menu;
  const list = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another list begins at its end again.
  useEffect(() => {
    const option = list.current?.children[index];
    // The last option scrolls to the full height, so that any space below it shows too; the others
    // move the list only as far as needed.
    if (index === models.length - 1) list.current?.scrollTo({ top: list.current.scrollHeight });
    else option?.scrollIntoView({ block: 'nearest' });
  }, [index, models.length, place]);
  // The hooks stand above this return because React needs them in every render. While nothing is
  // drawn, the reference is null and the effect does nothing.
  if (!isOpen || !place) return null;
  return (
    <div
      ref={list}
      className={styles.menu}
      style={{ left: place.left, bottom: place.bottom, width, maxHeight: place.maxHeight }}
      role="listbox"
      aria-label="Model search"
      data-placement={place.openLeft ? 'left' : 'right'}
      data-testid="agent-model-tag-menu"
    >
      {models.map((model, position) => (
        <button
          key={`${model.kind}:${model.id}`}
          type="button"
          className={styles.option}
          role="option"
          tabIndex={-1}
          aria-selected={position === index}
          data-testid="agent-model-tag-option"
          onPointerDown={(event) => {
            // The cursor stays in the text field.
            event.preventDefault();
            pick(model);
          }}
        >
          <ModelProviderIcon provider={model.provider} mediaType={model.kind} />
          <span>{model.name}</span>
        </button>
      ))}
    </div>
  );
}
