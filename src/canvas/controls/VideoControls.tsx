/*
 * Puts together the controls of a video node. `useVideoSettings` supplies the choices and the
 * settings; `GenerationControls` forms the frame and `VideoOptions` fills it. A hint about a
 * missing character image and the Enhance button are added only where they apply.
 */
import { Sparkles } from 'lucide-react';
import { canvas, useScene } from '../../document/store.ts';
import { Button } from '../../ui/button.tsx';
import { enhanceDraft, finalModelOf } from '../actions/enhance-draft.ts';
import { GenerationControls } from './GenerationControls.tsx';
import { useVideoSettings } from './use-video-settings.ts';
import { VideoOptions } from './VideoOptions.tsx';

export function VideoControls({ id }: { id: string }) {
  const { choices, settings } = useVideoSettings(id);
  // Gives a boolean, so the component needn't follow every change of the node, only whether a
  // final model exists for it.
  const canEnhance = useScene(() => finalModelOf(canvas.getNode(id)) !== undefined);
  return (
    <GenerationControls
      id={id}
      mediaType="video"
      choices={choices}
      need={choices.needsCharacter && <CharacterNeeded />}
      action={canEnhance && <EnhanceButton id={id} />}
    >
      <VideoOptions id={id} choices={choices} settings={settings} />
    </GenerationControls>
  );
}

const EnhanceButton = ({ id }: { id: string }) => (
  <Button
    testId="node-enhance-button"
    title="Enhance FLUX 3 Draft"
    icon={<Sparkles size={13} />}
    onClick={() => enhanceDraft.run({ nodeIds: [id] })}
  >
    Enhance
  </Button>
);

const CharacterNeeded = () => (
  <>
    <strong>Motion Control</strong> requires a character image. Please connect an Image node to
    define the character appearance.
  </>
);
