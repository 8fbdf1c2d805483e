/*
 * Draws two strips of choices for a picture: a dial for each adjustment and a small picture for
 * each filter. The selected adjustment and the drawn previews come from the editor's adjust store,
 * while the values and the active filter come from the snapshot of the edit. Choosing something
 * calls a method of the adjust store, and the strips redraw once the state they read has changed.
 */
import { useStore } from 'zustand';
import { IMAGE_ADJUSTMENTS, IMAGE_FILTERS } from '../../../shared/image-edit-effects.ts';
import { ChoiceStrip } from '../ChoiceStrip.tsx';
import { useEdit, useEditor } from '../editor-context.tsx';
import { normalizeEditImageUrl } from '../model/edit-image.ts';
import { AdjustmentDial } from './AdjustmentDial.tsx';
import { adjustStateOf } from './adjust-state.ts';
import { EffectChoice } from './EffectChoice.tsx';
import styles from './effect-choice.module.css';

export function Dials({ disabled }: { disabled: boolean }) {
  const adjust = adjustStateOf(useEditor());
  const selectedId = useStore(adjust, ({ selectedAdjustmentId }) => selectedAdjustmentId);
  const values = useEdit(({ snapshot }) => snapshot.effects.adjustments);
  return (
    <ChoiceStrip label="Adjustments">
      {IMAGE_ADJUSTMENTS.map((definition) => {
        const { id, label } = definition;
        const isSelected = id === selectedId;
        return (
          <EffectChoice
            key={id}
            testId={`image-edit-adjustment-${id}`}
            name={label}
            label={`${label}, ${values[id]}`}
            isSelected={isSelected}
            disabled={disabled}
            onSelect={() => adjust.selectAdjustment(id)}
          >
            <AdjustmentDial definition={definition} value={values[id]} selected={isSelected} />
          </EffectChoice>
        );
      })}
    </ChoiceStrip>
  );
}

export function Looks({ disabled }: { disabled: boolean }) {
  const adjust = adjustStateOf(useEditor());
  const imageUrl = useEdit((edit) => edit.imageUrl);
  const previews = useStore(adjust, (state) => state.previews);
  const { activeFilter, filterIntensities } = useEdit(({ snapshot }) => snapshot.effects);
  // The previews carry the address of the picture they were drawn from. Right after the picture
  // changes they still belong to the old one, so they are ignored and each look shows the picture
  // itself. While previews of the current picture are still arriving, a look without its own takes
  // the one stored under `original`, if that is there.
  const urls = previews.imageUrl === imageUrl ? previews.urls : {};
  return (
    <ChoiceStrip label="Filters">
      {IMAGE_FILTERS.map(({ id, label }) => (
        <EffectChoice
          key={id}
          testId={`image-edit-filter-${id}`}
          name={label}
          label={`${label} filter, ${filterIntensities[id]}%`}
          isSelected={id === activeFilter}
          disabled={disabled}
          onSelect={() => adjust.selectFilter(id)}
        >
          <img
            className={styles.look}
            src={urls[id] ?? urls.original ?? normalizeEditImageUrl(imageUrl)}
            alt=""
            draggable={false}
          />
        </EffectChoice>
      ))}
    </ChoiceStrip>
  );
}
