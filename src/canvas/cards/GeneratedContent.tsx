/*
 * Decides which of two given contents a card shows, its inputs or its results, and lays the signs
 * of its state over them. Without a result the inputs are shown. With one, a toggle can bring the
 * inputs back while the panel is open, unless the node is loading or its media were uploaded or
 * edited. The wish to see the inputs is local state and is dropped as soon as the toggle is no
 * longer allowed.
 */
import { Images, Pencil, Unplug, Upload } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { isUploadedMediaNode } from '../../../shared/workflow-node.ts';
import { indexNodes } from '../../document/node-index.ts';
import { getNodeDisplayUrl } from '../../document/results/shown-picture.ts';
import { useNodeField, useNodes } from '../../document/store.ts';
import { IconButton } from '../../ui/icon-button.tsx';
import { ArrivingResult } from './ArrivingResult.tsx';
import { CardBody } from './CardBody.tsx';
import { useCardChrome } from './card-chrome.ts';
import { GenerationFailure } from './GenerationFailure.tsx';
import styles from './image-content.module.css';
import { useIsSelected } from './selected-cards.ts';

interface GeneratedContentProps {
  id: string;
  inputs: ReactNode;
  results: ReactNode;
}

/** A node's results, or else the inputs that it will be made from. */
export function GeneratedContent({ id, inputs, results }: GeneratedContentProps) {
  const status = useNodeField(id, 'status');
  const hasVariations = Boolean(useNodeField(id, 'imageVariations')?.length);
  const hasMedia = useNodes((nodes) => {
    const node = indexNodes(nodes).get(id);
    return node !== undefined && getNodeDisplayUrl(node) !== undefined;
  });
  // After an error, variations alone don't count as a result, so the card falls back to its
  // inputs. A picture that can still be displayed does count.
  const hasResult = hasMedia || (hasVariations && status !== 'error');
  const given = useGivenKind(id);
  const [hasWorked, setHasWorked] = useState(false);
  // Once set, it stays set, so `ArrivingResult` is still mounted when the work ends. A card that
  // hasn't worked since it was mounted does without it. The check keeps this update during
  // rendering from repeating.
  if (!hasWorked && (status === 'loading' || status === 'queued')) setHasWorked(true);

  const isActive = useCardChrome(id) === 'panel';
  // After a failure and in the queue, too: the next press of "Generate" uses them.
  const canShowInputs = isActive && status !== 'loading' && hasResult && !given;
  const [wantsInputs, setWantsInputs] = useState(false);
  // Forgotten, not just hidden: after the next generation the card shows the results, even if the
  // inputs were open before it.
  if (wantsInputs && !canShowInputs) setWantsInputs(false);
  const showsInputs = !hasResult || (wantsInputs && canShowInputs);

  return (
    <CardBody id={id}>
      {showsInputs ? inputs : results}
      {hasWorked && <ArrivingResult id={id} />}
      {status === 'error' && !showsInputs && <GenerationFailure id={id} isOverPicture />}
      {given && <GivenBadge id={id} kind={given} />}
      {canShowInputs && (
        <InputsToggle isOn={showsInputs} onToggle={() => setWantsInputs(!wantsInputs)} />
      )}
    </CardBody>
  );
}

/** Whether the node's media were uploaded or edited; undefined for generated ones. */
const useGivenKind = (id: string) =>
  useNodes((nodes) => {
    // Being edited is checked first, so an uploaded picture that was then edited counts as
    // 'Edited'. Without a `resultUrl` there is no kind at all.
    const node = indexNodes(nodes).get(id);
    if (!node?.resultUrl) return undefined;
    if (node.isEditedAsset) return 'Edited';
    return isUploadedMediaNode(node) ? 'Uploaded' : undefined;
  });

/** It says so in words: a pencil or an arrow alone looks like a button. */
function GivenBadge({ id, kind }: { id: string; kind: 'Edited' | 'Uploaded' }) {
  const isSelected = useIsSelected(id);
  const Icon = kind === 'Edited' ? Pencil : Upload;
  if (!isSelected) return null;
  return (
    <span className={styles.badge} title={kind} data-testid="node-given-badge">
      <Icon size={12} aria-hidden />
      {kind}
    </span>
  );
}

function InputsToggle({ isOn, onToggle }: { isOn: boolean; onToggle(): void }) {
  // Says what a press will do, not what is shown now; the icon follows the same rule.
  const label = isOn ? 'Show generated media' : 'Show connected inputs';
  const Icon = isOn ? Images : Unplug;
  return (
    <IconButton
      className={styles.toggle}
      isOverPicture
      label={label}
      title={label}
      testId="node-input-preview-toggle"
      onClick={onToggle}
    >
      <Icon size={14} />
    </IconButton>
  );
}
