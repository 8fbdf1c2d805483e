/*
 * Lists models in groups, one for each provider, with a switch for every model. ManagedModels and
 * ProviderModels gather the models and the mark, and ModelGroup lays them out. The rows read and
 * change the shared set of enabled ids, so no group keeps a choice of its own.
 */
import { Clapperboard, Image } from 'lucide-react';
import type { ReactNode } from 'react';
import {
  isMorlavexManagedMediaModel,
  MORLAVEX_PROVIDER_ID,
} from '../../../shared/morlavex-managed-models.ts';
import { toggleModel, useEnabledModelIds } from '../../models/enabled-models.ts';
import { Mark } from '../../ui/mark.tsx';
import { ProviderMark } from '../../ui/provider-mark.tsx';
import switches from '../../ui/switch.module.css';
import styles from './api-providers.module.css';
import { useManagedState } from './managed-state.ts';
import { type ListedModel, modelsOf } from './provider-list.ts';

/**
 * Filtered once, when the module loads, as the offered models don't change while the app runs. A
 * model of this provider that fails the check gets no row.
 */
const MANAGED_MODELS = modelsOf(MORLAVEX_PROVIDER_ID).filter(({ id }) =>
  isMorlavexManagedMediaModel(id),
);

export const ManagedModels = () => (
  <ModelGroup
    id={MORLAVEX_PROVIDER_ID}
    name="Morlavex"
    mark={<Mark size={16} />}
    models={MANAGED_MODELS}
    isDisabled={useManagedState() !== 'ready'}
  />
);

/**
 * Needs no isDisabled, because the window renders it for connected providers only.
 */
export const ProviderModels = ({ id, name }: { id: string; name: string }) => (
  <ModelGroup
    id={id}
    name={name}
    mark={<ProviderMark provider={id} size={16} />}
    models={modelsOf(id)}
  />
);

interface ModelGroupProps {
  id: string;
  name: string;
  mark: ReactNode;
  models: readonly ListedModel[];
  /**
   * Goes to the fieldset, which disables all the switches inside it, so the rows need no flag.
   * Their checked state still shows.
   */
  isDisabled?: boolean;
}

function ModelGroup({ id, name, mark, models, isDisabled }: ModelGroupProps) {
  // Otherwise a provider without offered models would leave a frame with just a name.
  if (models.length === 0) return null;
  return (
    <fieldset
      className={styles.group}
      disabled={isDisabled}
      data-testid={`api-provider-models-${id}`}
    >
      <legend>
        {mark} {name}
      </legend>
      {models.map((model) => (
        <ModelRow key={model.id} model={model} />
      ))}
    </fieldset>
  );
}

function ModelRow({ model: { id, name, type } }: { model: ListedModel }) {
  const isEnabled = useEnabledModelIds((ids) => ids.has(id));
  const Icon = type === 'Video' ? Clapperboard : Image;
  return (
    <label className={styles.model}>
      <input
        type="checkbox"
        className={switches.switch}
        checked={isEnabled}
        data-testid={`api-provider-model-${id}`}
        onChange={() => toggleModel(id)}
      />
      <span title={name}>{name}</span>
      <small>
        <Icon size={11} aria-hidden /> {type}
      </small>
    </label>
  );
}
