/*
 * Draws the card of a sound from fields of its node, and switches between two shapes by whether
 * `resultUrl` is set. Without it the card offers a file chooser; with it come the player and a
 * toggle for the transcript. The toggle keeps no state here: it patches `audioViewMode` on the
 * node, and the changed field comes back through `useNodeField`.
 */
import { AudioLines, Type } from 'lucide-react';
import { canvas, useNodeField } from '../../document/store.ts';
import { IconButton } from '../../ui/icon-button.tsx';
import styles from './audio-content.module.css';
import { CardBody } from './CardBody.tsx';
import { ChooseFile } from './ChooseFile.tsx';
import { NodeSound } from './NodeSound.tsx';

/** A sound's waveform and player, or the button to choose a file. */
export function AudioContent({ id }: { id: string }) {
  const url = useNodeField(id, 'resultUrl');
  const prompt = useNodeField(id, 'prompt');
  // An empty title falls through to the prompt as well, not just a missing one.
  const title = useNodeField(id, 'title') || prompt || 'Audio';
  const isTranscript = useNodeField(id, 'audioViewMode') === 'transcription';
  // The mode that the next press sets, not the current one. An unset mode counts as the waveform,
  // so the first press writes 'transcription'.
  const audioViewMode = isTranscript ? 'waveform' : 'transcription';
  return (
    <CardBody id={id}>
      <div className={styles.audio}>
        <div className={styles.header}>
          <span>{title}</span>
          {url && (
            <IconButton
              className={styles.toggle}
              label="Toggle transcription mode"
              title="Transcription"
              aria-pressed={isTranscript}
              testId="audio-transcription-toggle"
              onClick={() => canvas.edit({ kind: 'patch', id, patch: { audioViewMode } })}
            >
              <Type size={13} />
            </IconButton>
          )}
        </div>
        {!url && (
          <div className={styles.empty}>
            <AudioLines size={40} strokeWidth={1} />
            <ChooseFile id={id} kind="audio">
              Audio
            </ChooseFile>
          </div>
        )}
        {url && <NodeSound id={id} url={url} title={title} isTranscript={isTranscript} />}
      </div>
    </CardBody>
  );
}
