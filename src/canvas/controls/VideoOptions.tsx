/*
 * Lays out the settings that a video model offers, from resolution to web search. What appears
 * follows from `choices`, and what is marked as chosen from `settings`. A choice is written
 * through `changeSettings`, except for fast mode, which exchanges the node's `videoModel`.
 */
import { Volume2, VolumeX, Zap } from 'lucide-react';
import type { ModelSettings } from '../../../shared/generation-settings.ts';
import type { VideoChoices } from '../../../shared/models/video-choices.ts';
import { canvas, useNodeField } from '../../document/store.ts';
import { changeSettings } from '../actions/change-settings.ts';
import { LockedValue } from './LockedValue.tsx';
import { OptionMenu } from './OptionMenu.tsx';
import { RatioMenu } from './RatioMenu.tsx';
import { Toggle } from './Toggle.tsx';
import { useVideoSetup } from './use-video-setup.ts';
import { WebSearchToggle } from './WebSearchToggle.tsx';

interface VideoOptionsProps {
  id: string;
  choices: VideoChoices;
  settings: ModelSettings;
}

export function VideoOptions({ id, choices, settings }: VideoOptionsProps) {
  const { resolutions, aspectRatios, durations } = choices;
  // A locked ratio or duration takes the place of its menu and shows the reason. Resolution has
  // two separate conditions, so its menu is left out only when `resolutions` is empty.
  const { lockedResolution, lockedRatio, lockedDuration } = choices;
  // An unset duration falls back to the first one offered, for display only: with durations 5 and
  // 10 the button reads "5s", but nothing is written to the node until a choice is made.
  const { resolution, aspectRatio, videoDuration = durations[0], generateAudio } = settings;
  // Changes only the tooltip of the duration menu. Otherwise the title is undefined and the menu
  // uses its heading.
  const isExtension = useVideoSetup(id).mode === 'extend';
  // Only an explicit false turns sound off, so a node that never had the setting shows it as on.
  const hasAudio = generateAudio !== false;
  const change = (patch: ModelSettings) => changeSettings(id, patch);
  return (
    <>
      {lockedResolution && <LockedValue testId="node-resolution" {...lockedResolution} />}
      {resolutions.length > 0 && (
        <OptionMenu
          testId="node-resolution"
          heading="Resolution"
          face={resolution || 'Auto'}
          options={resolutions}
          current={resolution}
          onChoose={(option) => change({ resolution: option })}
        />
      )}
      <FastToggle id={id} choices={choices} />
      {lockedRatio ? (
        <LockedValue testId="node-aspect-ratio" {...lockedRatio} />
      ) : (
        aspectRatios.length > 0 && (
          <RatioMenu
            heading="Size"
            options={aspectRatios}
            current={aspectRatio}
            onChoose={(option) => change({ aspectRatio: option })}
          />
        )
      )}
      {lockedDuration ? (
        <LockedValue
          testId="node-duration"
          value={`${lockedDuration.value}s`}
          reason={lockedDuration.reason}
        />
      ) : (
        durations.length > 0 && (
          <OptionMenu
            testId="node-duration"
            heading="Duration"
            title={isExtension ? 'Duration of the new part' : undefined}
            face={`${videoDuration}s`}
            options={durations}
            current={videoDuration}
            labelOf={(seconds) => `${seconds}s`}
            onChoose={(option) => change({ videoDuration: option })}
          />
        )
      )}
      {choices.hasAudio && (
        <Toggle
          testId="node-audio-toggle"
          label="Toggle audio generation"
          title={hasAudio ? 'Audio generation on' : 'Audio generation off'}
          isOn={hasAudio}
          onChange={(isOn) => change({ generateAudio: isOn })}
        >
          {hasAudio ? <Volume2 size={15} /> : <VolumeX size={15} />}
        </Toggle>
      )}
      {choices.hasWebSearch && (
        <WebSearchToggle
          isOn={Boolean(settings.webSearch)}
          onChange={(webSearch) => change({ webSearch })}
        />
      )}
    </>
  );
}

/**
 * Fast mode is a model id of its own rather than a setting. The toggle is on when the node's
 * stored model equals that alias.
 */
function FastToggle({
  id,
  choices: { model, fastMode },
}: Pick<VideoOptionsProps, 'id' | 'choices'>) {
  // Hooks must run in the same order on each render, so this comes before the early return and has
  // to allow for a missing `fastMode`.
  const isOn = useNodeField(id, 'videoModel') === fastMode?.alias;
  if (!model || !fastMode) return null;
  const { name, testId, alias } = fastMode;
  // Switching off writes the id of the model in `choices`, which brings back the standard mode.
  const choose = (isFast: boolean) =>
    canvas.edit({ kind: 'patch', id, patch: { videoModel: isFast ? alias : model.id } });
  return (
    <Toggle
      testId={testId}
      label={`Toggle ${name} Fast mode`}
      title={`${name} ${isOn ? 'Fast' : 'Standard'} mode`}
      isOn={isOn}
      onChange={choose}
    >
      <Zap size={14} />
      Fast
    </Toggle>
  );
}
