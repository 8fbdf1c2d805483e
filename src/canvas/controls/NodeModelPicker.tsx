/*
 * Shows the current model on a button that opens a list: favourites first, then one submenu for
 * each provider. A model can stand in both places, so `rows` builds both kinds of list and a group
 * name keeps their element ids apart. The favourites shown are fixed when the list is mounted,
 * while the hearts follow each click. Choosing a row reports the model's id and closes the picker;
 * toggling a heart does neither.
 */
import { Check, ChevronRight, Heart } from 'lucide-react';
import { useState } from 'react';
import { MORLAVEX_PROVIDER_ID } from '../../../shared/morlavex-managed-models.ts';
import { useManagedModelsTrouble } from '../../models/available-models.ts';
import {
  groupModels,
  type MediaModel,
  readFavoriteModels,
  writeFavoriteModels,
} from '../../models/model-groups.ts';
import { describePayer } from '../../models/payers.ts';
import { labelOfProvider, uniqueModelName } from '../../models/provider-labels.ts';
import { MenuButton } from '../../ui/menu-button.tsx';
import { ModelName } from './ModelName.tsx';
import { ModelProviderIcon } from './ModelProviderIcon.tsx';
import styles from './node-model-picker.module.css';
import { focusOnMount } from './OptionMenu.tsx';

interface NodeModelPickerProps {
  models: readonly MediaModel[];
  /**
   * Has to be the very object from `models`: rows are compared by identity, so a copy with the
   * same id would get no check mark.
   */
  currentModel: MediaModel | undefined;
  mediaType: 'image' | 'video';
  /**
   * Adds a "REC" mark to these models. Their place in the list stays the same.
   */
  recommendedModelIds?: readonly string[];
  onSelect(modelId: string): void;
}

export function NodeModelPicker(props: NodeModelPickerProps) {
  const { models, currentModel, mediaType } = props;
  const label = mediaType === 'video' ? 'Video models' : 'Image models';
  const name = currentModel?.name ?? 'Choose a model';
  // The button's face has just the short name. This longer one goes into the spoken label, where
  // it tells models with equal names apart.
  const fullName = currentModel ? uniqueModelName(currentModel, models) : name;
  return (
    <MenuButton
      testId="node-model-picker"
      label={label}
      aria-label={`${label}: ${fullName}`}
      title={currentModel ? describePayer(currentModel) : label}
      // The title is read out after the name.
      aria-description={undefined}
      face={
        <span className={styles.face}>
          <ModelProviderIcon provider={currentModel?.provider} mediaType={mediaType} />
          {name}
        </span>
      }
      width={280}
      aria-haspopup="listbox"
      className={styles.button}
    >
      {(close) => <ModelList {...props} close={close} />}
    </MenuButton>
  );
}

/** The open list of models. It doesn't change while it is open: a click would hit another row. */
function ModelList({
  models,
  currentModel,
  mediaType,
  recommendedModelIds = [],
  onSelect,
  close,
}: NodeModelPickerProps & { close(): void }) {
  // Passed as a function, so the stored favourites are read at mount and not on every render.
  const [favorites, setFavorites] = useState(readFavoriteModels);
  // Keeps the rows in place while hearts are clicked. A favourite that is removed stays here with
  // an empty heart, and a model that is added joins the next time the list is mounted.
  const [first] = useState(() => models.filter(({ id }) => favorites.has(id)));
  const trouble = useManagedModelsTrouble();
  // Decides at mount whether the message gets a line, so one that turns up later doesn't shift the
  // layout. The text in that line still follows `trouble`.
  const [hasTrouble] = useState(trouble !== undefined);

  const toggleFavorite = (id: string) => {
    // A copy is needed, since React skips the update when it gets the same Set again.
    const next = new Set(favorites);
    // `delete` answers false when the id wasn't in the set, and then it is added. One call thus
    // covers both directions.
    if (!next.delete(id)) next.add(id);
    setFavorites(next);
    writeFavoriteModels(next);
  };
  // `group` is 'favorite' or a provider. Favourites can mix providers, so their rows get the list
  // to compare names with. Within one provider's list the provider would tell nothing, so `among`
  // is empty there.
  const rows = (label: string, group: string, members: readonly MediaModel[]) => (
    <>
      {/* A listbox may contain only options. The rows also hold favourite buttons, so the listbox refers
         to its options by `aria-owns`. */}
      <div
        role="listbox"
        aria-label={label}
        aria-owns={members.map((model) => optionId(group, model)).join(' ')}
      />
      {members.map((model) => (
        <ModelRow
          key={model.id}
          model={model}
          among={group === 'favorite' ? first : []}
          group={group}
          mediaType={mediaType}
          isCurrent={model === currentModel}
          isFavorite={favorites.has(model.id)}
          isRecommended={recommendedModelIds.includes(model.id)}
          onToggleFavorite={() => toggleFavorite(model.id)}
          onSelect={() => {
            // This `close` belongs to the outer menu, even for a row in a provider's submenu, so a
            // choice there closes the picker and not just the submenu.
            onSelect(model.id);
            close();
          }}
        />
      ))}
    </>
  );

  // The ref for the first focus goes to the first provider's button, even when favourites stand
  // above it.
  return (
    <div className={styles.list}>
      {first.length > 0 && (
        <>
          {rows('Favorites', 'favorite', first)}
          <hr className={styles.divider} />
        </>
      )}
      {groupModels(models).map(([provider, members], index) => (
        <MenuButton
          key={provider}
          testId={`model-picker-provider-${provider}`}
          label={`${labelOfProvider(provider)} models`}
          // The button's own text is its name.
          aria-label={undefined}
          face={
            <>
              <ModelProviderIcon provider={provider} mediaType={mediaType} />
              <span>{labelOfProvider(provider)}</span>
              <small>{members.length}</small>
              <ChevronRight size={14} />
            </>
          }
          align="beside"
          width={260}
          aria-haspopup="listbox"
          className={styles.provider}
          ref={index === 0 ? focusOnMount : undefined}
        >
          {() => (
            <div className={styles.list} ref={focusCurrentModel}>
              {rows(`${labelOfProvider(provider)} models`, provider, members)}
            </div>
          )}
        </MenuButton>
      ))}
      {hasTrouble && models.some(({ provider }) => provider === MORLAVEX_PROVIDER_ID) && (
        <p className={styles.trouble}>{trouble}</p>
      )}
      {models.length === 0 && (
        <p className={styles.trouble}>No model that is switched on takes these inputs.</p>
      )}
    </div>
  );
}

/**
 * Kept outside the component so that the ref stays the same function. React would call a new one
 * after every render, and a click on a heart would throw the focus back to the current model.
 */
const focusCurrentModel = (list: HTMLElement | null) => {
  // React also calls this with null when the list is removed. The empty array then leaves nothing
  // to focus.
  const [first, ...rest] = list?.querySelectorAll<HTMLElement>('[role="option"]') ?? [];
  // If the second of three rows is selected, it gets the focus. If the first is selected, or none,
  // the first gets it.
  (rest.find(({ ariaSelected }) => ariaSelected === 'true') ?? first)?.focus();
};

/**
 * A favourite with the id "a" becomes "model-picker-option-favorite-a", and its other row has the
 * provider in that place. `aria-owns` separates ids by spaces, so neither part may contain one.
 */
const optionId = (group: string, { id }: MediaModel) => `model-picker-option-${group}-${id}`;

interface ModelRowProps {
  model: MediaModel;
  /** The models in the same list. */
  among: readonly MediaModel[];
  group: string;
  mediaType: 'image' | 'video';
  isCurrent: boolean;
  isFavorite: boolean;
  isRecommended: boolean;
  onToggleFavorite(): void;
  onSelect(): void;
}

/**
 * The heart is a sibling of the option and not inside it, so clicking it can't select the model as
 * well.
 */
function ModelRow({ model, among, group, mediaType, isCurrent, ...rest }: ModelRowProps) {
  const { isFavorite, isRecommended, onToggleFavorite, onSelect } = rest;
  return (
    <div className={styles.row}>
      <button
        type="button"
        id={optionId(group, model)}
        role="option"
        aria-selected={isCurrent}
        className={styles.model}
        data-testid={optionId(group, model)}
        onClick={onSelect}
      >
        <ModelProviderIcon provider={model.provider} mediaType={mediaType} />
        <ModelName model={model} among={among} />
        {isRecommended && <small>REC</small>}
        {isCurrent && <Check size={14} />}
      </button>
      <button
        type="button"
        className={styles.favorite}
        aria-label={`${isFavorite ? 'Remove' : 'Add'} ${model.name} ${isFavorite ? 'from' : 'to'} favorites`}
        aria-pressed={isFavorite}
        data-testid={`model-picker-favorite-${group}-${model.id}`}
        onClick={onToggleFavorite}
      >
        <Heart size={14} fill={isFavorite ? 'currentColor' : 'none'} />
      </button>
    </div>
  );
}
