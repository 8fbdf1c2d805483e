import { Boxes, Check, ChevronDown } from 'lucide-react';
import { type KeyboardEvent, useEffect, useId, useLayoutEffect, useRef, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { useActiveModelIds } from '../../generation/available-models.ts';
import { useProviderStatuses } from '../../generation/provider-status.ts';
import { chooseSelectionModel } from '../actions/choose-selection-model.ts';
import { ModelProviderIcon } from '../controls/ModelProviderIcon.tsx';
import { indexNodes } from '../model/node-index.ts';
import { canvas, type Scene, useScene } from '../store.ts';
import { listModels, placePicker } from './picker-list.ts';
import styles from './selection.module.css';
import {
  getCommonSelectionModel,
  listSelectionModels,
  offeredKinds,
  type SelectionModel,
} from './selection-models.ts';

/** One model for every selected picture, or for every selected clip. */
export function SelectionModelPicker({ nodeIds }: { nodeIds: readonly string[] }) {
  const enabledModels = useActiveModelIds();
  // Not the nodes themselves: they change with every step of a drag.
  const { hasMedia, commonKind, commonModel, ...offers } = useScene(
    useShallow((state) => summarize(state, nodeIds)),
  );
  const button = useRef<HTMLButtonElement>(null);
  const [isOpen, setOpen] = useState(false);
  if (!hasMedia) return null;

  const common = commonModel && ({ kind: commonKind, model: commonModel } as SelectionModel);
  const models = listSelectionModels(offers, enabledModels);
  const name = common?.model.name ?? 'Mixed';
  const close = () => {
    setOpen(false);
    button.current?.focus({ preventScroll: true });
  };
  return (
    <>
      <button
        ref={button}
        type="button"
        className={`${styles.tool} ${styles.modelButton}`}
        title="Change the model of selected image or video nodes"
        aria-label={`Selected nodes model: ${name}`}
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        data-testid="selection-model-picker"
        data-owns-keys
        disabled={models.length === 0}
        onClick={() => setOpen(!isOpen)}
        onKeyDown={(event) => {
          if (event.key !== 'ArrowDown' && event.key !== 'ArrowUp') return;
          event.preventDefault();
          setOpen(true);
        }}
      >
        {common ? (
          <ModelProviderIcon provider={common.model.provider} mediaType={common.kind} />
        ) : (
          <Boxes size={14} aria-hidden />
        )}
        <span>{name}</span>
        <ChevronDown size={14} aria-hidden />
      </button>
      {isOpen && (
        <ModelMenu
          models={models}
          common={common}
          button={button.current as HTMLElement}
          onClose={close}
          onDismiss={() => setOpen(false)}
          onChoose={(choice) => {
            chooseSelectionModel(nodeIds, choice, enabledModels);
            close();
          }}
        />
      )}
    </>
  );
}

function summarize({ nodes }: Scene, nodeIds: readonly string[]) {
  const index = indexNodes(nodes);
  const selected = nodeIds.flatMap((id) => index.get(id) ?? []);
  const common = getCommonSelectionModel(selected);
  return {
    hasMedia: selected.some(({ type }) => type === 'Image' || type === 'Video'),
    commonKind: common?.kind,
    commonModel: common?.model,
    ...offeredKinds(selected),
  };
}

interface ModelMenuProps {
  models: readonly SelectionModel[];
  common: SelectionModel | undefined;
  button: HTMLElement;
  /** Back to the button. */
  onClose(): void;
  /** Something else was pressed, which takes the focus. */
  onDismiss(): void;
  onChoose(choice: SelectionModel): void;
}

function ModelMenu({ models, common, button, onClose, onDismiss, onChoose }: ModelMenuProps) {
  const id = useId();
  const menu = useRef<HTMLDivElement>(null);
  const [query, setQuery] = useState('');
  const [active, setActive] = useState(0);
  const providers = useProviderStatuses();
  const options = listModels(models, query, providers);
  const place = usePlace(button);

  useLayoutEffect(() => {
    menu.current?.showPopover();
    menu.current?.querySelector('input')?.focus({ preventScroll: true });
  }, []);
  useEffect(() => {
    const onPress = ({ target }: PointerEvent) => {
      if (!menu.current?.contains(target as Node) && !button.contains(target as Node)) onDismiss();
    };
    window.addEventListener('pointerdown', onPress, { capture: true });
    return () => window.removeEventListener('pointerdown', onPress, { capture: true });
  }, [button, onDismiss]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another query shows another list.
  useEffect(() => {
    const option = menu.current?.querySelector('[data-active]');
    option?.scrollIntoView({ block: 'nearest' });
  }, [active, query]);

  const onKey = (event: KeyboardEvent) => {
    event.stopPropagation();
    const count = options.length;
    const option = options[active];
    if (event.key === 'Escape' || event.key === 'Tab') onClose();
    else if (event.key === 'ArrowDown') setActive(count && (active + 1) % count);
    else if (event.key === 'ArrowUp') setActive(count && (active - 1 + count) % count);
    else if (event.key === 'Enter' && option) onChoose(option);
    else return;
    event.preventDefault();
  };
  return (
    <div
      ref={menu}
      popover="manual"
      role="dialog"
      aria-label="Choose selection model"
      className={styles.modelMenu}
      style={place}
      data-testid="selection-model-menu"
      onPointerDown={(event) => event.stopPropagation()}
      onContextMenu={(event) => event.stopPropagation()}
      onKeyDown={onKey}
    >
      <input
        className={styles.search}
        role="combobox"
        aria-label="Search models"
        aria-expanded
        aria-controls={`${id}-list`}
        aria-activedescendant={options[active] && `${id}-${active}`}
        placeholder="Search models…"
        data-testid="selection-model-search"
        value={query}
        onChange={(event) => {
          setQuery(event.target.value);
          setActive(0);
        }}
      />
      <div id={`${id}-list`} role="listbox" aria-label="Models" className={styles.options}>
        {options.map((choice, index) => (
          // biome-ignore lint/a11y: the field above keeps the focus and takes the keys.
          <div
            key={`${choice.kind} ${choice.model.id}`}
            id={`${id}-${index}`}
            role="option"
            aria-selected={index === active}
            className={styles.option}
            title={`Apply ${choice.model.name} to selected ${choice.kind} nodes`}
            data-active={index === active || undefined}
            data-testid={`selection-model-option-${choice.model.id}`}
            onMouseMove={() => setActive(index)}
            onClick={() => onChoose(choice)}
          >
            <ModelProviderIcon provider={choice.model.provider} mediaType={choice.kind} />
            <span>{choice.model.name}</span>
            {choice.model === common?.model && <Check size={14} aria-hidden />}
          </div>
        ))}
        {options.length === 0 && <p className={styles.noModels}>No models found</p>}
      </div>
    </div>
  );
}

/** Beside its button, wherever that moves. */
function usePlace(button: HTMLElement) {
  const placeNow = () =>
    placePicker(button.getBoundingClientRect(), {
      width: window.innerWidth,
      height: window.innerHeight,
    });
  const [place, setPlace] = useState(placeNow);
  // biome-ignore lint/correctness/useExhaustiveDependencies: it only reads where the button is.
  useEffect(() => {
    const update = () => setPlace(placeNow());
    window.addEventListener('resize', update);
    const unsubscribe = canvas.subscribe(({ viewport }, before) => {
      if (viewport !== before.viewport) update();
    });
    return () => {
      window.removeEventListener('resize', update);
      unsubscribe();
    };
  }, [button]);
  return place;
}
