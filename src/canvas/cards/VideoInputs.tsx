/*
 * Shows what a video node will be made from, before it has a result. The setup hook supplies the
 * mode and the inputs, from which come the mark, the line of text and the buttons for other uses
 * of the same inputs. A card with neither clip nor inputs wraps the text in a file chooser
 * instead. Each switch button applies a ready-made patch to the node.
 */
import { Columns2, Images, Video } from 'lucide-react';
import { countWithNoun } from '../../../shared/count.ts';
import { classifyInputNodes, type ResolvedVideoMode } from '../../../shared/models/video-mode.ts';
import { getShownInputs, getVideoSwitches } from '../../document/inputs/video-setup.ts';
import { canvas, useNodeField } from '../../document/store.ts';
import { useShownPicture } from '../../document/use-shown-picture.ts';
import { Button } from '../../ui/button.tsx';
import { useVideoSetup } from '../controls/use-video-setup.ts';
import { ChooseFile } from './ChooseFile.tsx';
import { InputBody } from './InputBody.tsx';
import inputStyles from './image-inputs.module.css';
import { useReadinessText } from './readiness.ts';
import styles from './video-content.module.css';

/**
 * Modes without an entry, such as "frame-to-frame", get no line of text.
 */
const READY: Partial<Record<ResolvedVideoMode, string>> = {
  'image-to-video': 'Ready to animate',
  'video-edit': 'Ready to edit',
  extend: 'Ready to extend',
  'draft-enhance': 'Ready to enhance',
};

/** A video node without a result: its inputs, with the other ways in which they can be used. */
export function VideoInputs({ id }: { id: string }) {
  const setup = useVideoSetup(id);
  const readiness = useReadinessText(id);
  const isQueued = useNodeField(id, 'status') === 'queued';
  // Gathers just the fields that the input and switch helpers take, so the component follows these
  // fields and not the whole node.
  const node = {
    type: 'Video' as const,
    parentIds: useNodeField(id, 'parentIds') ?? [],
    frameInputs: useNodeField(id, 'frameInputs'),
  };
  // Awaited inputs are left out of the shown ones, but they still count in `hasInputs`, so a card
  // that only waits for its inputs doesn't offer to choose a file.
  const awaited = setup.inputs.filter(({ isAwaited }) => isAwaited).map((input) => input.id);
  const inputs = getShownInputs(node, setup).filter((one) => !awaited.includes(one.id));
  const sounds = classifyInputNodes(setup.inputs).audioInputCount;
  const hasInputs = setup.inputs.length > 0;
  // Only a card without a clip takes a file, since the file would replace the result.
  const isEmpty = useShownPicture(id) === undefined && !hasInputs;
  // References are counted, a video from text alone tells its readiness, and the other modes look
  // up their "Ready" line, which is withheld while the node is queued.
  const told =
    setup.mode === 'reference'
      ? countReferences(inputs.length, sounds)
      : setup.mode === 'text-to-video'
        ? readiness
        : !isQueued && READY[setup.mode];
  return (
    <InputBody
      id={id}
      inputs={inputs}
      hasInputs={hasInputs}
      mark={<ModeMark mode={setup.mode} count={inputs.length || sounds} />}
    >
      {isEmpty ? (
        <ChooseFile id={id} kind="video" className={inputStyles.chooser}>
          {told}
        </ChooseFile>
      ) : (
        told && <span>{told}</span>
      )}
      <span className={styles.switches}>
        {getVideoSwitches(node, setup).map(({ id: name, label, patch }) => (
          <Button
            key={name}
            testId={`video-switch-${name}`}
            onClick={() => canvas.edit({ kind: 'patch', id, patch })}
          >
            {label}
          </Button>
        ))}
      </span>
    </InputBody>
  );
}

/**
 * With 3 references and 0 sounds only the first part remains, without a dot; with both, " · "
 * joins them. With neither, the result is an empty string, which the caller treats as nothing to
 * tell.
 */
const countReferences = (seen: number, sounds: number) =>
  [seen > 0 && countWithNoun(seen, 'reference'), sounds > 0 && countWithNoun(sounds, 'sound')]
    .filter(Boolean)
    .join(' · ');

function ModeMark({ mode, count }: { mode: ResolvedVideoMode; count: number }) {
  // The count below appears for references only. It is the number of shown inputs or, if that is
  // 0, of sounds: 0 inputs and 2 sounds show 2.
  const Icon = mode === 'reference' ? Images : mode === 'frame-to-frame' ? Columns2 : Video;
  return (
    <span className={styles.mark}>
      <Icon size={40} strokeWidth={1} />
      {mode === 'reference' && <small>{count}</small>}
    </span>
  );
}
