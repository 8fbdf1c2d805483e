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
  /** Small previews of the looks for one picture, as far as they have been drawn. */
  previews: { imageUrl: string; urls: Partial<Record<ImageFilterId, string>> };
  /** Whether the person has used the compare button before, so that it needs no explanation. */
  hasCompared: boolean;
}

/** The effect that the slider changes: the selected adjustment, or the strength of the selected look. */
export interface CurrentEffect {
  label: string;
  min: number;
  max: number;
  defaultValue: number;
  value: number;
  /** Whether the effect changes the picture at its current value. */
  isSeen: boolean;
  /** What the picture is drawn without while the person compares. */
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

/** The state of the adjustment tool. It outlasts a change to another tool, until the editor closes. */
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

    /** Shows the picture without the current effect, until `endComparing` is called. */
    startComparing() {
      const { snapshot } = session.store.getState();
      view.setState({ shownEffects: currentEffect(getState(), snapshot.effects).omitted });
      localStorage.setItem(HAS_COMPARED, 'true');
      setState({ hasCompared: true });
    },
    endComparing: () => view.setState({ shownEffects: {} }),

    /**
     * Resets all effects in the adjustment mode, after a question, and only the look in the look mode.
     */
    trash() {
      if (getState().mode === 'adjust') return openConfirmation('reset-effects');
      selectFilter('original');
      setState({ mode: 'adjust' });
    },

    toggleMode: () => setState(({ mode }) => ({ mode: mode === 'adjust' ? 'filters' : 'adjust' })),
  });
});
