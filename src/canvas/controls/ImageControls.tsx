import { Brain, Globe, Grid2x2, Play } from 'lucide-react';
import { type ReactNode, useLayoutEffect, useState } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { MORLAVEX_PROVIDER_ID } from '../../../shared/morlavex-managed-models.ts';
import { findImageModel } from '../../../shared/providers.ts';
import {
  explainInactiveModel,
  useActiveModelIds,
  useManagedModelsTrouble,
} from '../../generation/available-models.ts';
import { generateNode } from '../../generation/generate-node.ts';
import {
  getNodeModelId,
  type ModelSettings,
  pickModelSettings,
} from '../../generation/model-settings.ts';
import { Button } from '../../ui/button.tsx';
import { Tooltip } from '../../ui/tooltip/Tooltip.tsx';
import { TooltipGroup } from '../../ui/tooltip/TooltipGroup.tsx';
import { changeSettings } from '../actions/change-settings.ts';
import { chooseImageModel } from '../actions/choose-image-model.ts';
import { parseAspectRatio } from '../model/aspect-ratio.ts';
import { getConnectedInputs } from '../model/connected-inputs.ts';
import { indexNodes } from '../model/node-index.ts';
import { canvas, useCanvas, useNodeField } from '../store.ts';
import styles from './controls.module.css';
import { ErrorReport } from './ErrorReport.tsx';
import {
  getImageChoices,
  type ImageChoices,
  repairImageSettings,
  replaceImageModel,
  takesInputs,
  VARIATION_OPTIONS,
} from './image-choices.ts';
import { NodeModelPicker } from './NodeModelPicker.tsx';
import { NodePromptEditor } from './NodePromptEditor.tsx';
import { OptionMenu } from './OptionMenu.tsx';

/** How a picture is made: its prompt, its model and what that model lets one choose. */
export function ImageControls({ id }: { id: string }) {
  const { choices, settings, notice } = useImageSettings(id);
  const isLoading = useNodeField(id, 'status') === 'loading';
  return (
    <>
      <ErrorReport id={id} />
      <NodePromptEditor id={id} />
      {notice && (
        <p className={styles.notice} role="status" data-testid="node-model-notice">
          {notice}
        </p>
      )}
      <TooltipGroup className={styles.row}>
        <NodeModelPicker
          models={choices.models}
          currentModel={choices.model}
          mediaType="image"
          recommendedModelIds={useNodeField(id, 'recommendedModelIds')}
          onSelect={(modelId) => chooseImageModel(id, modelId)}
        />
        <ImageOptions id={id} choices={choices} settings={settings} />
        <span className={styles.space} />
        {!isLoading && (
          <Button
            testId="node-generate-button"
            look="primary"
            title="Generate"
            icon={<Play size={13} fill="currentColor" />}
            onClick={() => generateNode(id)}
          >
            Generate
          </Button>
        )}
      </TooltipGroup>
    </>
  );
}

interface ImageOptionsProps {
  id: string;
  choices: ImageChoices;
  settings: ModelSettings;
}

function ImageOptions({ id, choices, settings }: ImageOptionsProps) {
  const { aspectRatios, resolutions, qualities, extra } = choices;
  const { aspectRatio, resolution, imageQuality, variationCount = 1 } = settings;
  const change = (patch: ModelSettings) => changeSettings(id, patch);
  return (
    <>
      <OptionMenu
        testId="node-aspect-ratio"
        heading="Aspect Ratio"
        face={aspectRatio || 'Auto'}
        options={aspectRatios}
        current={aspectRatio}
        iconOf={(option) => <RatioShape ratio={parseAspectRatio(option)} />}
        onChoose={(option) => change({ aspectRatio: option })}
      />
      {resolutions.some((option) => option !== 'Auto') && (
        <OptionMenu
          testId="node-resolution"
          heading="Quality"
          face={resolution || 'Auto'}
          options={resolutions}
          current={resolution}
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
          {imageQuality === 'medium' ? 'Med' : 'Low'}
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
        <Toggle
          testId="node-web-search-toggle"
          label="Toggle web search"
          title={settings.webSearch ? 'Web search on' : 'Web search off'}
          isOn={Boolean(settings.webSearch)}
          onChange={(webSearch) => change({ webSearch })}
        >
          <Globe size={15} />
        </Toggle>
      )}
      {extra.thinkingLevels && (
        <Toggle
          testId="node-thinking-toggle"
          label="Toggle high thinking level"
          title={settings.thinkingLevel === 'high' ? 'High thinking level' : 'Low thinking level'}
          isOn={settings.thinkingLevel === 'high'}
          onChange={(isHigh) => change({ thinkingLevel: isHigh ? 'high' : 'low' })}
        >
          <Brain size={15} />
        </Toggle>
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

/** How wide and high a picture will be, drawn small; "Auto" is open. */
const RatioShape = ({ ratio }: { ratio: number | undefined }) => (
  <span className={styles.ratio}>
    <span
      data-open={ratio === undefined || undefined}
      style={{ aspectRatio: ratio ?? 1, [(ratio ?? 1) >= 1 ? 'width' : 'height']: '100%' }}
    />
  </span>
);

interface ToggleProps {
  testId: string;
  label: string;
  title?: string;
  isOn: boolean;
  onChange(isOn: boolean): void;
  children: ReactNode;
}

const Toggle = ({ testId, label, title = label, isOn, onChange, children }: ToggleProps) => (
  <Tooltip label={title}>
    <button
      type="button"
      className={styles.toggle}
      aria-label={label}
      aria-pressed={isOn}
      data-testid={testId}
      onClick={() => onChange(!isOn)}
    >
      {children}
    </button>
  </Tooltip>
);

/** The node's settings and what can be chosen instead; whatever its model can't take is mended. */
function useImageSettings(id: string) {
  const activeModelIds = useActiveModelIds();
  const modelId = useCanvas(({ nodes }) => {
    const node = indexNodes(nodes).get(id);
    return node && getNodeModelId(node);
  });
  const settings = useCanvas(
    useShallow(({ nodes }) => pickModelSettings(indexNodes(nodes).get(id) ?? {})),
  );
  const inputRatios = useCanvas(useShallow(({ nodes }) => ratiosOfInputs(id, nodes)));
  const choices = getImageChoices(modelId, inputRatios.length, activeModelIds);
  const replacement = replaceImageModel(choices);
  const trouble = useManagedModelsTrouble();
  const [replaced, setReplaced] = useState<string>();

  useLayoutEffect(() => {
    if (replacement) {
      setReplaced(modelId);
      chooseImageModel(id, replacement.id, { isRepair: true });
      return;
    }
    const patch =
      choices.model && repairImageSettings(settings, choices, inputRatios.find(Boolean));
    if (patch) canvas.mend({ kind: 'patch', id, patch });
  });

  const isWaiting = choices.model?.provider === MORLAVEX_PROVIDER_ID && trouble;
  const notice = replaced ? explainReplacement(replaced, choices, inputRatios.length) : isWaiting;
  return { choices, settings, notice };
}

const ratiosOfInputs = (id: string, nodes: Parameters<typeof indexNodes>[0]) => {
  const index = indexNodes(nodes);
  const node = index.get(id);
  const inputs = node ? getConnectedInputs(node, index) : [];
  return inputs.map(
    (input) => parseAspectRatio(input.resultAspectRatio) ?? parseAspectRatio(input.aspectRatio),
  );
};

function explainReplacement(modelId: string, { model }: ImageChoices, inputCount: number) {
  const before = findImageModel(modelId);
  if (!before || !model || before === model) return undefined;
  const reason = takesInputs(before, inputCount)
    ? explainInactiveModel(before)
    : `doesn’t take ${inputCount === 1 ? 'an input picture' : 'several input pictures'}`;
  return `${before.name} ${reason}. ${model.name} takes its place.`;
}
