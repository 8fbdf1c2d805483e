import type { MediaModel } from '../../models/model-groups.ts';
import { providerIfAmbiguous } from '../../models/provider-labels.ts';
import styles from './model-name.module.css';

/** The name of a model in a list, with its provider when another model there has the same name. */
export function ModelName({ model, among }: { model: MediaModel; among: readonly MediaModel[] }) {
  const provider = providerIfAmbiguous(model, among);
  return (
    <span className={styles.name}>
      {model.name}
      {provider && <small> {provider}</small>}
    </span>
  );
}
