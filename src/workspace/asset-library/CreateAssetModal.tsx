import { Check, ChevronDown } from 'lucide-react';
import { useEffect, useId, useRef, useState } from 'react';
import { ASSET_CATEGORIES, normalizeAssetCategory } from '../../../shared/asset-categories.ts';
import { appendCanvasImagePreview } from '../../../shared/canvas-image-preview.ts';
import { messageOf } from '../../../shared/failure.ts';
import type { AssetCategory } from '../../../shared/library-documents.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import { shownPicture } from '../../document/results/shown-picture.ts';
import { canvas } from '../../document/store.ts';
import { openApiProviders } from '../../providers/open-api-providers.ts';
import { useProviderStatuses } from '../../providers/provider-status.ts';
import { showAlert, showNote } from '../../ui/alerts.tsx';
import { Button } from '../../ui/button.tsx';
import { MenuButton, MenuItem } from '../../ui/menu-button.tsx';
import { Notice } from '../../ui/notice.tsx';
import { closeCreateAsset, useOpenView } from '../../ui/open-view.ts';
import { TextField } from '../../ui/text-field.tsx';
import { Window, WindowHeader } from '../../ui/window.tsx';
import { loadReferenceAssets, useReferenceAssets } from '../../workflow/reference-assets.ts';
import styles from './create-asset.module.css';
import { type AssetForm, saveAsset } from './save-asset.ts';

const MOST_IMAGES = 4;
/** This form makes references from pictures, so it offers no category for sounds. */
const CATEGORIES = ASSET_CATEGORIES.filter((category) => category !== 'Sound');
const CLOSES_AFTER_MS = 700;
const FAILED_FOR_MS = 1800;
const PREVIEW_WIDTH = 512;

/** The form that saves a node's picture as a reference. */
export function CreateAssetModal() {
  const nodeId = useOpenView(({ assetNodeId }) => assetNodeId);
  const node = nodeId ? canvas.getNode(nodeId) : undefined;
  return (
    <Window
      isOpen={node !== undefined}
      className={styles.window}
      data-canvas-theme="dark"
      testId="create-asset"
      closedBy="closerequest"
      firstFocus="input"
      onClose={closeCreateAsset}
    >
      <WindowHeader title="Create Asset" closeLabel="Close" closeTestId="create-asset-close" />
      {node && <CreateAssetForm key={nodeId} node={node} />}
    </Window>
  );
}

type Status = 'idle' | 'saving' | 'success' | 'error';
const LABELS: Record<Exclude<Status, 'idle'>, string> = {
  saving: 'Saving...',
  success: 'Saved!',
  error: 'Failed',
};

function CreateAssetForm({ node }: { node: WorkflowNode }) {
  const [mode, setMode] = useState<AssetForm['mode']>('create');
  const [category, setCategory] = useState<AssetCategory>(
    node.type === 'Style' ? 'Style' : 'Character',
  );
  const [name, setName] = useState(node.title || 'My Asset');
  const [specifics, setSpecifics] = useState('');
  const [chosenId, setChosenId] = useState<string>();
  const [status, setStatus] = useState<Status>('idle');
  const [trouble, setTrouble] = useState<string>();
  const ids = useId();
  const appendable = useAppendable(category);
  const assetId = appendable.find(({ id }) => id === chosenId)?.id;
  const hasKey = useProviderStatuses(({ google }) => google?.status === 'valid');
  const isFilled = mode === 'create' ? name.trim() !== '' : assetId !== undefined;

  const form = useRef<HTMLDivElement>(null);
  /** Another form may be open by now, even for the same node. */
  const isOpen = () => form.current !== null;
  const submit = async () => {
    setStatus('saving');
    setTrouble(undefined);
    const guidance = specifics.trim() || undefined;
    try {
      await saveAsset(node, {
        ...(mode === 'create' ? { mode, name: name.trim() } : { mode, assetId }),
        category,
        specifics: guidance,
      });
      setStatus('success');
      if (!isOpen()) return showNote(`“${name}” is among your assets now.`);
      setTimeout(() => isOpen() && closeCreateAsset(), CLOSES_AFTER_MS);
    } catch (error) {
      console.error('Create asset failed:', error);
      // If the form was closed meanwhile, the error is shown as an alert.
      if (!isOpen()) return showAlert(`“${name}” could not be made. ${messageOf(error)}`);
      setTrouble(messageOf(error));
      setStatus('error');
      setTimeout(() => setStatus('idle'), FAILED_FOR_MS);
    }
  };

  return (
    <>
      <div className={styles.modes} role="tablist" aria-label="What to do">
        {(['create', 'append'] as const).map((one) => (
          <button
            key={one}
            type="button"
            role="tab"
            aria-selected={mode === one}
            data-testid={`create-asset-mode-${one}`}
            onClick={() => setMode(one)}
          >
            {one === 'create' ? 'Create Asset' : 'Add to Existing'}
          </button>
        ))}
      </div>
      <div ref={form} className={styles.form}>
        <div className={styles.field}>
          Selected face image
          <img
            className={styles.preview}
            src={appendCanvasImagePreview(resolveMediaUrl(shownPicture(node)?.url), PREVIEW_WIDTH)}
            alt="Selected asset preview"
            data-testid="create-asset-preview-image"
          />
          <small>
            This asset will save the selected image only. You can append up to 4 isolated images
            into the same asset over time.
          </small>
        </div>
        <div className={styles.field}>
          <span>
            Category <b aria-hidden>*</b>
          </span>
          <MenuButton
            testId="create-asset-category-button"
            label={`Category: ${category}`}
            face={
              <span className={styles.chosen}>
                {category}
                <ChevronDown size={15} aria-hidden />
              </span>
            }
            className={styles.category}
            width={220}
            popup="listbox"
          >
            {(close) =>
              CATEGORIES.map((one) => (
                <MenuItem
                  key={one}
                  role="option"
                  aria-selected={one === category}
                  testId={`create-asset-category-${one.toLowerCase()}`}
                  note={one === category && <Check size={14} aria-hidden />}
                  onClick={() => {
                    setCategory(one);
                    close();
                  }}
                >
                  {one}
                </MenuItem>
              ))
            }
          </MenuButton>
          {mode === 'create' ? (
            <TextField
              id={`${ids}-name`}
              label={
                <span>
                  Name <b aria-hidden>*</b>
                </span>
              }
              testId="create-asset-name"
              placeholder="Asset Name"
              required
              form={`${ids}-form`}
              value={name}
              onFocus={({ target }) => target.select()}
              onChange={setName}
            />
          ) : (
            <Appendable
              category={category}
              assets={appendable}
              chosenId={assetId}
              onChoose={setChosenId}
            />
          )}
          <label className={styles.field} htmlFor={`${ids}-specifics`}>
            Specifics
            <textarea
              id={`${ids}-specifics`}
              value={specifics}
              data-testid="create-asset-specifics"
              placeholder={
                mode === 'create'
                  ? 'Optional guidance for the AI. Use this to hint what should be isolated or emphasized.'
                  : 'Optional guidance for the AI while isolating this append.'
              }
              onChange={({ target }) => setSpecifics(target.value)}
            />
          </label>
          <small>
            {mode === 'create'
              ? 'This guides the agent while distilling the asset. Your exact words do not need to appear in the final prompt.'
              : 'This helps the agent decide what to isolate or remove. It is guidance, not literal prompt text.'}
          </small>
          {trouble && <Notice testId="create-asset-trouble">{trouble}</Notice>}
          {!hasKey && (
            <Notice testId="create-asset-key">
              Google draws these pictures, with a key of your own.{' '}
              <button
                type="button"
                className={styles.link}
                data-testid="create-asset-add-key"
                onClick={openApiProviders}
              >
                Add a key
              </button>
            </Notice>
          )}
        </div>
      </div>
      <footer className={styles.ways}>
        <Button testId="create-asset-cancel" look="quiet" onClick={closeCreateAsset}>
          {status === 'saving' ? 'Go on working' : 'Cancel'}
        </Button>
        <form
          id={`${ids}-form`}
          onSubmit={(event) => {
            event.preventDefault();
            submit();
          }}
        >
          <Button
            testId="create-asset-submit"
            type="submit"
            className={styles.submit}
            data-status={status}
            disabled={!(isFilled && hasKey) || status !== 'idle'}
          >
            {status === 'idle' ? (mode === 'create' ? 'Create' : 'Append') : LABELS[status]}
          </Button>
        </form>
      </footer>
    </>
  );
}

const countImages = ({ imageUrls }: { imageUrls?: readonly string[] }) => imageUrls?.length || 1;

/** The references of a category that have room for another picture. */
function useAppendable(category: AssetCategory) {
  const assets = useReferenceAssets((library) => library.assets);
  useEffect(() => {
    loadReferenceAssets();
  }, []);
  return assets.filter(
    (asset) =>
      normalizeAssetCategory(asset.category) === category && countImages(asset) < MOST_IMAGES,
  );
}

interface AppendableProps {
  category: AssetCategory;
  assets: ReturnType<typeof useAppendable>;
  chosenId?: string;
  onChoose(id: string): void;
}

const Appendable = ({ category, assets, chosenId, onChoose }: AppendableProps) => (
  <>
    Append to existing asset
    {assets.length === 0 ? (
      <small>
        No {category.toLowerCase()} assets can accept more images. Create a new asset instead.
      </small>
    ) : (
      <ul className={styles.choices}>
        {assets.map((asset) => (
          <li key={asset.id}>
            <button
              type="button"
              aria-pressed={asset.id === chosenId}
              data-testid="create-asset-append-choice"
              onClick={() => onChoose(asset.id)}
            >
              <span>
                {asset.name}
                <small>
                  {countImages(asset)}/{MOST_IMAGES} images now, up to {countImages(asset) + 1}/
                  {MOST_IMAGES} after append
                </small>
              </span>
              {asset.id === chosenId && <Check size={15} aria-hidden />}
            </button>
          </li>
        ))}
      </ul>
    )}
    {chosenId && (
      <small>
        The current face image becomes the asset preview if it is appended successfully.
      </small>
    )}
  </>
);
