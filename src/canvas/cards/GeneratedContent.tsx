import { Images, Pencil, Unplug, Upload } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { isUploadedMediaNode } from '../../../shared/workflow-node.ts';
import { indexNodes } from '../model/node-index.ts';
import { isNodeSelected, useNodeField, useScene } from '../store.ts';
import { CardBody } from './CardBody.tsx';
import { useCardChrome } from './card-chrome.ts';
import { GenerationFailure } from './GenerationFailure.tsx';
import styles from './image-content.module.css';

interface GeneratedContentProps {
  id: string;
  inputs: ReactNode;
  results: ReactNode;
}

/** What was made, or else what it will be made from. */
export function GeneratedContent({ id, inputs, results }: GeneratedContentProps) {
  const status = useNodeField(id, 'status');
  const hasVariations = Boolean(useNodeField(id, 'imageVariations')?.length);
  const hasResult = Boolean(useNodeField(id, 'resultUrl')) || (hasVariations && status !== 'error');
  const given = useGivenKind(id);

  const isActive = useCardChrome(id) === 'panel';
  const canShowInputs = isActive && status === 'success' && hasResult && !given;
  const [wantsInputs, setWantsInputs] = useState(false);
  if (wantsInputs && !canShowInputs) setWantsInputs(false);
  const showsInputs = !hasResult || (wantsInputs && canShowInputs);

  return (
    <CardBody id={id}>
      {showsInputs ? inputs : results}
      {status === 'error' && <GenerationFailure id={id} isOverPicture={hasResult} />}
      {given && <GivenBadge id={id} kind={given} />}
      {canShowInputs && (
        <InputsToggle isOn={showsInputs} onToggle={() => setWantsInputs(!wantsInputs)} />
      )}
    </CardBody>
  );
}

/** Media that nobody generated here. */
const useGivenKind = (id: string) =>
  useScene(({ nodes }) => {
    const node = indexNodes(nodes).get(id);
    if (!node?.resultUrl) return undefined;
    if (node.isEditedAsset) return 'Edited';
    return isUploadedMediaNode(node) ? 'Uploaded' : undefined;
  });

function GivenBadge({ id, kind }: { id: string; kind: 'Edited' | 'Uploaded' }) {
  const isSelected = useScene((state) => isNodeSelected(state, id));
  const Icon = kind === 'Edited' ? Pencil : Upload;
  if (!isSelected) return null;
  return (
    <span className={styles.badge} title={kind} data-testid="node-given-badge">
      <Icon size={13} aria-label={kind} />
    </span>
  );
}

function InputsToggle({ isOn, onToggle }: { isOn: boolean; onToggle(): void }) {
  const label = isOn ? 'Show generated media' : 'Show connected inputs';
  const Icon = isOn ? Images : Unplug;
  return (
    <button
      type="button"
      className={styles.toggle}
      aria-label={label}
      title={label}
      data-testid="node-input-preview-toggle"
      onPointerDown={(event) => event.stopPropagation()}
      onClick={onToggle}
    >
      <Icon size={14} />
    </button>
  );
}
