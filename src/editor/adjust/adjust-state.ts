import { createStore } from 'zustand/vanilla';
import {
  IMAGE_ADJUSTMENTS,
  IMAGE_FILTERS,
  type ImageAdjustmentId,
  type ImageEffectsState,
  type ImageFilterId,
  type ShownEffects,
} from '../../../shared/image-edit-effects.ts';
import { type Editor, perEditor } from '../editor-context.tsx';

const HAS_COMPARED = 'morlavex.editor.hasCompared.v1';

interface AdjustState {
  mode: 'adjust' | 'filters';
  selectedAdjustmentId: ImageAdjustmentId;
  /** What each look makes of the picture, as far as that has been drawn. */
  previews: { imageUrl: string; urls: Partial<Record<ImageFilterId, string>> };
  /** Whoever has done it once needs no words for it. */
  hasCompared: boolean;
}

/** What the slider sets: the selected adjustment, or how strong the look is. */
export interface CurrentEffect {
  label: string;
  min: number;
  max: number;
  defaultValue: number;
  value: number;
  /** Whether there is anything to see of it. */
  isSeen: boolean;
  /** To compare with. */
  omitted: ShownEffects;
  setTo(value: number): ImageEffectsState;
}

export function currentEffect(
  { mode, selectedAdjustmentId }: Pick<AdjustState, 'mode' | 'selectedAdjustmentId'>,
  effects: ImageEffectsState,
): CurrentEffect {
  if (mode === 'adjust') {
    const id = selectedAdjustmentId;
    const { adjustments } = effects;
    const value = adjustments[id];
    return {
      ...(IMAGE_ADJUSTMENTS.find((one) => one.id === id) ?? IMAGE_ADJUSTMENTS[0]),
      value,
      isSeen: value !== 0,
      omitted: { omitAdjustment: id },
      setTo: (next) => ({ ...effects, adjustments: { ...adjustments, [id]: next } }),
    };
  }
  const { activeFilter, filterIntensities } = effects;
  const { id, label } = IMAGE_FILTERS.find((one) => one.id === activeFilter) ?? IMAGE_FILTERS[0];
  const value = filterIntensities[id];
  return {
    label,
    min: 0,
    max: 100,
    defaultValue: 100,
    value,
    isSeen: id !== 'original' && value !== 0,
    omitted: { omitFilter: true },
    setTo: (next) => ({ ...effects, filterIntensities: { ...filterIntensities, [id]: next } }),
  };
}

/** The adjustments of one open editor, whichever tool is chosen meanwhile. */
export const adjustStateOf = perEditor(({ session, view, openConfirmation }: Editor) => {
  const store = createStore<AdjustState>(() => ({
    mode: 'adjust',
    selectedAdjustmentId: 'exposure',
    previews: { imageUrl: '', urls: {} },
    hasCompared: localStorage.getItem(HAS_COMPARED) === 'true',
  }));
  const { getState, setState } = store;

  function commit(next: (effects: ImageEffectsState) => ImageEffectsState) {
    const { snapshot } = session.store.getState();
    session.commitSnapshot({ ...snapshot, effects: next(snapshot.effects) });
  }
  const selectFilter = (activeFilter: ImageFilterId) =>
    commit((effects) => ({ ...effects, activeFilter }));

  return Object.assign(store, {
    selectAdjustment: (selectedAdjustmentId: ImageAdjustmentId) =>
      setState({ selectedAdjustmentId }),
    selectFilter,

    resetCurrent: () =>
      commit((effects) => {
        const { defaultValue, setTo } = currentEffect(getState(), effects);
        return setTo(defaultValue);
      }),

    /** The picture is seen without the current effect, until that is over. */
    startComparing() {
      const { snapshot } = session.store.getState();
      view.setState({ shownEffects: currentEffect(getState(), snapshot.effects).omitted });
      localStorage.setItem(HAS_COMPARED, 'true');
      setState({ hasCompared: true });
    },
    endComparing: () => view.setState({ shownEffects: {} }),

    /** Everything with the adjustments, only the look with the looks. */
    trash() {
      if (getState().mode === 'adjust') return openConfirmation('reset-effects');
      selectFilter('original');
      setState({ mode: 'adjust' });
    },

    toggleMode: () => setState(({ mode }) => ({ mode: mode === 'adjust' ? 'filters' : 'adjust' })),
  });
});
