/*
 * Compares two states of a node and puts the differences in its model and settings into one line,
 * with the model first. Without a difference to show, the result is an empty string.
 */
import {
  changedSettings,
  pickModelSettings,
  type SettingOf,
} from '../../../shared/generation-settings.ts';
import { findCatalogModel, getNodeModelId } from '../../../shared/models/model-settings.ts';
import { formatValue } from '../../../shared/models/orders.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { uniqueModelName } from '../../models/provider-labels.ts';

/**
 * The callers allow for a missing model, so a node without a catalogue entry can still have its
 * settings compared.
 */
const modelOf = (node: WorkflowNode) => findCatalogModel(getNodeModelId(node));

/** What a node is generated with now, and was not before, such as "9:16 instead of 16:9". */
export function describeChanges(before: WorkflowNode, now: WorkflowNode) {
  // Old and new stay paired throughout: each value is formatted with the model of its own state.
  // An aspect ratio that goes from 16:9 to 1:1 reads "1:1 instead of 16:9".
  const [earlier, model] = [modelOf(before), modelOf(now)];
  const settings = pickModelSettings(before);
  const changed = Object.entries(changedSettings(settings, pickModelSettings(now)) ?? {});
  return [
    ...(model && earlier && model !== earlier
      ? [`${uniqueModelName(model, [earlier])} instead of ${uniqueModelName(earlier, [model])}`]
      : []),
    ...changed
      .map(([name, value]) => [name as SettingOf, value, settings[name as SettingOf]] as const)
      .filter(([, value, then]) => isShown(value) && isShown(then))
      .map(
        ([name, value, then]) =>
          `${formatValue(name, value, model?.id)} instead of ${formatValue(name, then, earlier?.id)}`,
      ),
  ].join(', ');
}

/** Yes and no would say nothing without the name of their setting. */
const isShown = (value: unknown) => typeof value === 'string' || typeof value === 'number';
