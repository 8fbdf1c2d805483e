/*
 * Draws the option buttons of an image node, each only when the model's choices leave something to
 * pick. The current values come in through `settings` and aren't kept here. A pick becomes a small
 * patch that `changeSettings` receives with the node's id, and a button shows the new value once
 * the settings are passed in again.
 */
import { Grid2x2 } from 'lucide-react';
import { labelOfResolution } from '../../../shared/catalog/resolution-labels.ts';
import type { ImageQuality } from '../../../shared/catalog/types.ts';
import type { ModelSettings } from '../../../shared/generation-settings.ts';
import { type ImageChoices, VARIATION_OPTIONS } from '../../../shared/models/image-choices.ts';
import { changeSettings } from '../actions/change-settings.ts';
import { LockedValue } from './LockedValue.tsx';
import { OptionMenu } from './OptionMenu.tsx';
import { RatioMenu } from './RatioMenu.tsx';
import { ThinkingToggle } from './ThinkingToggle.tsx';
import { Toggle } from './Toggle.tsx';
import { WebSearchToggle } from './WebSearchToggle.tsx';

interface ImageOptionsProps {
  id: string;
  choices: ImageChoices;
  settings: ModelSettings;
}

/**
 * Anything but 'medium', an unset quality included, takes the 'Low' text and leaves the toggle
 * off.
 */
const QUALITY_LABELS: Record<ImageQuality, string> = { low: 'Low', medium: 'Med' };

export function ImageOptions({ id, choices, settings }: ImageOptionsProps) {
  // An empty list hides its button. Resolutions need more than that, since 'Auto' alone is no
  // choice: ['Auto'] shows no menu, while ['Auto', '2K'] does.
  const { aspectRatios, resolutions, lockedResolution, qualities, extra } = choices;
  // A node without a stored count shows "x1", and the menu gets 1 as its current option.
  const { aspectRatio, resolution, imageQuality, variationCount = 1 } = settings;
  // The label depends on the model as well as on the option. The button's face and the menu rows
  // share this function, so both name a resolution alike.
  const labelOf = (option: string) => labelOfResolution(choices.model?.id, option);
  // Each caller passes just the setting that was changed, so the patch doesn't carry old values of
  // the others along.
  const change = (patch: ModelSettings) => changeSettings(id, patch);
  return (
    <>
      {aspectRatios.length > 0 && (
        <RatioMenu
          heading="Aspect Ratio"
          options={aspectRatios}
          current={aspectRatio}
          onChoose={(option) => change({ aspectRatio: option })}
        />
      )}
      {lockedResolution && <LockedValue testId="node-resolution" {...lockedResolution} />}
      {resolutions.some((option) => option !== 'Auto') && (
        <OptionMenu
          testId="node-resolution"
          heading="Quality"
          face={labelOf(resolution || 'Auto')}
          options={resolutions}
          current={resolution}
          labelOf={labelOf}
          onChoose={(option) => change({ resolution: option })}
        />
      )}
      {qualities.length > 0 && (
        <Toggle
          testId="node-image-quality-toggle"
          label={`Image quality: ${imageQuality}`}
          isOn={imageQuality === 'medium'}
          onChange={(isMedium) => change({ imageQuality: isMedium ? 'medium' : 'low' })}
        >
          {QUALITY_LABELS[imageQuality === 'medium' ? 'medium' : 'low']}
        </Toggle>
      )}
      {choices.hasVariations && (
        <OptionMenu
          testId="node-variations"
          heading="Variations"
          title="Number of variations to generate"
          face={`x${variationCount}`}
          options={VARIATION_OPTIONS}
          current={variationCount}
          labelOf={(count) => `x${count}`}
          onChoose={(option) => change({ variationCount: option })}
        />
      )}
      {extra.webSearch && (
        <WebSearchToggle
          isOn={Boolean(settings.webSearch)}
          onChange={(webSearch) => change({ webSearch })}
        />
      )}
      {extra.thinkingLevels && (
        <ThinkingToggle
          level={settings.thinkingLevel}
          onChange={(thinkingLevel) => change({ thinkingLevel })}
        />
      )}
      {choices.hasTransparency && (
        <Toggle
          testId="node-transparent-background-toggle"
          label="Transparent background"
          isOn={Boolean(settings.transparentBackground)}
          onChange={(transparentBackground) => change({ transparentBackground })}
        >
          <Grid2x2 size={15} />
        </Toggle>
      )}
    </>
  );
}
