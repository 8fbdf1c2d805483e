/*
 * Reads the image choices and settings of one node together, and hands both to the option buttons
 * nested inside the shared generation controls.
 */
import { GenerationControls } from './GenerationControls.tsx';
import { ImageOptions } from './ImageOptions.tsx';
import { useImageSettings } from './use-image-settings.ts';

export function ImageControls({ id }: { id: string }) {
  const { choices, settings } = useImageSettings(id);
  return (
    <GenerationControls id={id} mediaType="image" choices={choices}>
      <ImageOptions id={id} choices={choices} settings={settings} />
    </GenerationControls>
  );
}
