import { Check, ChevronRight, Heart } from 'lucide-react';
import { useState } from 'react';
import { MORLAVEX_PROVIDER_ID } from '../../../shared/morlavex-managed-models.ts';
import { useManagedModelsTrouble } from '../../generation/available-models.ts';
import { labelOfProvider } from '../../generation/provider-labels.ts';
import { MenuButton } from '../../ui/menu-button.tsx';
import { ModelProviderIcon } from './ModelProviderIcon.tsx';
import {
  groupModels,
  type MediaModel,
  readFavoriteModels,
  writeFavoriteModels,
} from './model-groups.ts';
import styles from './node-model-picker.module.css';
import { focusAtOnce } from './OptionMenu.tsx';

interface NodeModelPickerProps {
  models: readonly MediaModel[];
  currentModel: MediaModel | undefined;
  mediaType: 'image' | 'video';
  recommendedModelIds?: readonly string[];
  onSelect(modelId: string): void;
}

export function NodeModelPicker(props: NodeModelPickerProps) {
  const { currentModel, mediaType } = props;
  const label = mediaType === 'video' ? 'Video models' : 'Image models';
  const name = currentModel?.name ?? 'Choose a model';
  return (
    <MenuButton
      testId="node-model-picker"
      label={label}
      aria-label={`${label}: ${name}`}
      face={
        <span className={styles.face}>
          <ModelProviderIcon provider={currentModel?.provider} mediaType={mediaType} />
          {name}
        </span>
      }
      width={280}
      popup="listbox"
      className={styles.button}
    >
      {(close) => <ModelList {...props} close={close} />}
    </MenuButton>
  );
}

function ModelList({
  models,
  currentModel,
  mediaType,
  recommendedModelIds = [],
  onSelect,
  close,
}: NodeModelPickerProps & { close(): void }) {
  const [favorites, setFavorites] = useState(readFavoriteModels);
  const [openProvider, setOpenProvider] = useState<string>();
  const trouble = useManagedModelsTrouble();

  const toggleFavorite = (id: string) => {
    const next = new Set(favorites);
    if (!next.delete(id)) next.add(id);
    setFavorites(next);
    writeFavoriteModels(next);
  };
  const row = (model: MediaModel, group: string) => (
    <ModelRow
      key={model.id}
      model={model}
      group={group}
      mediaType={mediaType}
      isCurrent={model === currentModel}
      isFavorite={favorites.has(model.id)}
      isRecommended={recommendedModelIds.includes(model.id)}
      onToggleFavorite={() => toggleFavorite(model.id)}
      onSelect={() => {
        onSelect(model.id);
        close();
      }}
    />
  );
  const shownFavorites = models.filter(({ id }) => favorites.has(id));

  return (
    <div className={styles.list}>
      {shownFavorites.map((model) => row(model, 'favorite'))}
      {shownFavorites.length > 0 && <hr className={styles.divider} />}
      {groupModels(models).map(([provider, members], index) => {
        const isOpen = provider === openProvider;
        return (
          <div key={provider} role="presentation">
            <button
              type="button"
              className={styles.provider}
              aria-expanded={isOpen}
              data-testid={`model-picker-provider-${provider}`}
              ref={index === 0 ? focusAtOnce : undefined}
              onClick={() => setOpenProvider(isOpen ? undefined : provider)}
            >
              <ModelProviderIcon provider={provider} mediaType={mediaType} />
              <span>{labelOfProvider(provider)}</span>
              <small>{members.length}</small>
              <ChevronRight size={14} />
            </button>
            {provider === MORLAVEX_PROVIDER_ID && trouble && (
              <p className={styles.trouble}>{trouble}</p>
            )}
            {isOpen && members.map((model) => row(model, provider))}
          </div>
        );
      })}
      {models.length === 0 && (
        <p className={styles.trouble}>No model that is switched on takes these inputs.</p>
      )}
    </div>
  );
}

interface ModelRowProps {
  model: MediaModel;
  group: string;
  mediaType: 'image' | 'video';
  isCurrent: boolean;
  isFavorite: boolean;
  isRecommended: boolean;
  onToggleFavorite(): void;
  onSelect(): void;
}

function ModelRow({ model, group, mediaType, isCurrent, ...rest }: ModelRowProps) {
  const { isFavorite, isRecommended, onToggleFavorite, onSelect } = rest;
  return (
    <div className={styles.row} role="presentation">
      <button
        type="button"
        role="option"
        aria-selected={isCurrent}
        className={styles.model}
        data-testid={`model-picker-option-${group}-${model.id}`}
        onClick={onSelect}
      >
        <ModelProviderIcon provider={model.provider} mediaType={mediaType} />
        <span>{model.name}</span>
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
