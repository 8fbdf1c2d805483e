/*
 * Shows the model that the selected nodes share, or "Mixed", on a button that opens a searchable
 * menu. The scene is boiled down to a small summary, which decides whether the button appears,
 * what it says and whether it can be pressed. The menu takes its list of models when it opens,
 * filters it by the typed text and reports the chosen row. The picker then applies the choice to
 * the nodes, replaces the note about the previous choice and closes the menu, which gives the
 * focus back to the button.
 */
import { Boxes, Check, ChevronDown } from 'lucide-react';
import { type KeyboardEvent, useEffect, useId, useLayoutEffect, useRef, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { keepLast } from '../../document/keep-last.ts';
import { indexNodes } from '../../document/node-index.ts';
import { type Scene, useScene } from '../../document/store.ts';
import { getActiveModelIds } from '../../models/active-models.ts';
import { useActiveModelIds } from '../../models/available-models.ts';
import { uniqueModelName } from '../../models/provider-labels.ts';
import {
  getCommonSelectionModel,
  getNodeModelEntry,
  listSelectionModels,
  offeredKinds,
  type SelectionModel,
} from '../../models/selection-models.ts';
import { useProviderStatuses } from '../../providers/provider-status.ts';
import { showNote } from '../../ui/alerts.tsx';
import { IconButton } from '../../ui/icon-button.tsx';
import popupStyles from '../../ui/popup.module.css';
import { chooseSelectionModel, offerSelectionModels } from '../actions/choose-selection-model.ts';
import { clearSelection } from '../actions/selection.ts';
import { ModelName } from '../controls/ModelName.tsx';
import { ModelProviderIcon } from '../controls/ModelProviderIcon.tsx';
import { listModels } from './picker-list.ts';
import styles from './selection.module.css';

/** Chooses one model for all selected images, or for all selected videos. */
export function SelectionModelPicker({ nodeIds }: { nodeIds: readonly string[] }) {
  const enabledModels = useActiveModelIds();
  // The nodes themselves would change with every step of a drag, so only a summary is read.
  const { hasModels, commonKind, commonModel, ...offers } = useScene(
    useShallow(({ nodes }) => summarize(nodes, nodeIds)),
  );
  const button = useRef<HTMLButtonElement>(null);
  // Holds the function that removes the last note. It starts as one that does nothing, so the
  // first choice can call it too.
  const takeNoteBack = useRef(() => {});
  const [isOpen, setOpen] = useState(false);
  // This has to stay below the hooks: React needs the same hooks in the same order on each render.
  if (!hasModels) return null;

  // Kind and model travel through the summary as separate fields, since a pair made anew each time
  // would fail the shallow comparison. Here they are put together again.
  const common = commonModel && ({ kind: commonKind, model: commonModel } as SelectionModel);
  const name = common?.model.name ?? 'Mixed';
  const hasChoice = listSelectionModels(offers, enabledModels).length > 0;
  // With neither kind on offer, the title says that the nodes must finish first, not that a model
  // is switched off.
  const areAllAtWork = !offers.image && !offers.video;
  const close = () => {
    setOpen(false);
    button.current?.focus({ preventScroll: true });
  };
  return (
    <>
      <IconButton
        ref={button}
        testId="selection-model-picker"
        label={`Selected nodes model: ${name}`}
        className={styles.modelButton}
        title={
          hasChoice
            ? 'Change the model of selected image or video nodes'
            : areAllAtWork
              ? 'Their model can be changed once they are generated'
              : 'No model for them is switched on'
        }
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        data-owns-keys
        disabled={!hasChoice}
        onClick={() => setOpen(!isOpen)}
        onKeyDown={(event) => {
          // This hears keys while the button has the focus. In the open menu Escape closes the
          // menu instead and leaves the selection alone.
          if (event.key === 'Escape') clearSelection.run({ nodeIds });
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
      </IconButton>
      {isOpen && (
        <ModelMenu
          nodeIds={nodeIds}
          common={common}
          button={button.current as HTMLElement}
          onClose={close}
          onDismiss={() => setOpen(false)}
          onChoose={(choice) => {
            const changes = chooseSelectionModel(nodeIds, choice, enabledModels);
            // What was said of the model before is no longer true.
            takeNoteBack.current();
            // The new note's remover is kept for the next choice. A choice without changes to
            // report shows no note.
            if (changes) takeNoteBack.current = showNote(changes);
            close();
          }}
        />
      )}
    </>
  );
}

/**
 * Returns a flat object, so that useShallow can compare it field by field.
 */
const summarize = keepLast((nodes: Scene['nodes'], nodeIds: readonly string[]) => {
  const index = indexNodes(nodes);
  // An id without a node adds nothing, so a selection that still names a removed node does no harm
  // here.
  const selected = nodeIds.flatMap((id) => index.get(id) ?? []);
  const common = getCommonSelectionModel(selected);
  return {
    hasModels: selected.some(getNodeModelEntry),
    commonKind: common?.kind,
    commonModel: common?.model,
    ...offeredKinds(selected),
  };
});

interface ModelMenuProps {
  nodeIds: readonly string[];
  /**
   * The row whose model is this very object gets the check mark. It is undefined for a mixed
   * selection, and then no row has one.
   */
  common: SelectionModel | undefined;
  /**
   * The popover is anchored to it, and a press on it doesn't count as a press elsewhere.
   */
  button: HTMLElement;
  /** Closes the menu and focuses its button. */
  onClose(): void;
  /** Closes the menu after a press elsewhere, which takes the focus itself. */
  onDismiss(): void;
  onChoose(choice: SelectionModel): void;
}

function ModelMenu({ nodeIds, common, button, onClose, onDismiss, onChoose }: ModelMenuProps) {
  const id = useId();
  const menu = useRef<HTMLDivElement>(null);
  const [query, setQuery] = useState('');
  // An index into the filtered options, not into the whole list, so it must be reset whenever the
  // query changes.
  const [active, setActive] = useState(0);
  // True after the pointer has made a row active. The list then doesn't scroll, which would pull
  // the row away from under the pointer.
  const isPointing = useRef(false);
  // The list is read once, so that no row moves away from under the pointer.
  const [models] = useState(() => offerSelectionModels(nodeIds, getActiveModelIds()));
  // Also read once: a provider whose status changes while the menu is open doesn't reorder the
  // rows.
  const [providers] = useState(useProviderStatuses.getState);
  const options = listModels(models, query, providers);
  const entries = options.map(({ model }) => model);

  // A popover stays hidden until showPopover is called. Doing so in a layout effect opens it
  // before the browser paints.
  useLayoutEffect(() => {
    // The button becomes its anchor.
    menu.current?.showPopover({ source: button });
    // The field can take the focus only now that the popover is shown.
    menu.current?.querySelector('input')?.focus({ preventScroll: true });
  }, [button]);
  // A manual popover doesn't close by itself on a press outside, so this listens on the window. It
  // does so in the capture phase, because a handler further down may stop the event from bubbling.
  useEffect(() => {
    const onPress = ({ target }: PointerEvent) => {
      // The button is left out because its own click toggles the menu: closed by the press, the
      // menu would be opened again by the click that follows.
      if (!menu.current?.contains(target as Node) && !button.contains(target as Node)) onDismiss();
    };
    window.addEventListener('pointerdown', onPress, { capture: true });
    return () => window.removeEventListener('pointerdown', onPress, { capture: true });
  }, [button, onDismiss]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another query shows another list.
  useEffect(() => {
    const option = menu.current?.querySelector('[data-active]');
    if (!isPointing.current) option?.scrollIntoView({ block: 'nearest' });
  }, [active, query]);

  // The focus stays in the search field, so the keys for the list arrive here. Keys that aren't
  // handled return early and keep their default, which is how typing still works.
  const onKey = (event: KeyboardEvent) => {
    event.stopPropagation();
    isPointing.current = false;
    // With three rows, down from the last gives (2 + 1) % 3 = 0 and up from the first gives (0 - 1
    // + 3) % 3 = 2. With no rows `count &&` yields 0, where a remainder by zero would be NaN.
    const count = options.length;
    const option = options[active];
    // Tab closes the menu like Escape, and since its default is prevented below, the focus stays
    // on the button.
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
      className={`${popupStyles.popup} ${styles.modelMenu}`}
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
          // The best match is the first row, so after typing Enter takes that one.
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
            title={`Apply ${uniqueModelName(choice.model, entries)} to selected ${choice.kind} nodes`}
            data-active={index === active || undefined}
            data-testid={`selection-model-option-${choice.model.id}`}
            onMouseMove={({ movementX, movementY }) => {
              // Scrolling moves rows under a resting pointer; that is no pointing.
              if (!movementX && !movementY) return;
              isPointing.current = true;
              setActive(index);
            }}
            onClick={() => onChoose(choice)}
          >
            <ModelProviderIcon provider={choice.model.provider} mediaType={choice.kind} />
            <ModelName model={choice.model} among={entries} />
            {choice.model === common?.model && <Check size={14} aria-hidden />}
          </div>
        ))}
        {options.length === 0 && (
          <p className={styles.noModels}>
            {models.length > 0
              ? 'No models found'
              : 'No model takes what is connected to all of them.'}
          </p>
        )}
      </div>
    </div>
  );
}
