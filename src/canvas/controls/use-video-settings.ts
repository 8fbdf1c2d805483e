import { getVideoChoices } from '../../../shared/models/video-choices.ts';
import { useActiveModelIds } from '../../models/available-models.ts';
import { useNodeFeed, useNodeSettings } from './use-node-settings.ts';

/** The settings of a clip, and the choices that its model offers. */
export function useVideoSettings(id: string) {
  const settings = useNodeSettings(id);
  const choices = getVideoChoices(settings, useNodeFeed(id), useActiveModelIds());
  return { settings, choices };
}
