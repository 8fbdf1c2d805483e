/*
 * Turns a node's picture into a new reference or adds it to an existing one. The view state names
 * the node, the window keeps the form mounted while it closes, and the form gathers mode,
 * category, name and guidance until they are submitted. Saving, its status and its trouble come
 * from `useSaveAsset`. The references that can be added to come from `useAppendable`, and the
 * button also needs a valid Google key.
 */
import { Check, ChevronDown, X } from 'lucide-react';
import { useId, useState } from 'react';
import { ASSET_CATEGORIES } from '../../../shared/asset-categories.ts';
import { appendCanvasImagePreview } from '../../../shared/canvas-image-preview.ts';
import type { AssetCategory } from '../../../shared/library-documents.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import { shownPicture } from '../../document/results/shown-picture.ts';
import { canvas } from '../../document/store.ts';
import { openApiProviders } from '../../providers/open-api-providers.ts';
import { useProviderStatuses } from '../../providers/provider-status.ts';
import { Button } from '../../ui/button.tsx';
import { IconButton } from '../../ui/icon-button.tsx';
import { MenuButton, MenuItem } from '../../ui/menu-button.tsx';
import { Notice } from '../../ui/notice.tsx';
import { closeCreateAsset, useOpenView } from '../../ui/open-view.ts';
import { useSpokenNews } from '../../ui/spoken-news.tsx';
import { TextField } from '../../ui/text-field.tsx';
import { useLingering } from '../../ui/use-lingering.ts';
import { Window } from '../../ui/window.tsx';
import { Appendable, useAppendable } from './AppendableAssets.tsx';
import styles from './create-asset.module.css';
import type { AssetForm } from './save-asset.ts';
import { type SavingStatus, useSaveAsset } from './use-save-asset.ts';

/** This form makes references from pictures, so it offers no category for sounds. */
const CATEGORIES = ASSET_CATEGORIES.filter((category) => category !== 'Sound');
/**
 * The picture is shown larger here than in the grid, so it asks for a wider preview.
 */
const PREVIEW_WIDTH = 512;

/** The form that saves a node's picture as a reference. */
export function CreateAssetModal() {
  // The id is cleared when the form is closed, but `shown` still holds it while the window leaves.
  // Without that, the content would vanish before the window does.
  const openFor = useOpenView(({ assetNodeId }) => assetNodeId);
  const { shown: nodeId, isLeaving } = useLingering(openFor);
  // Read from the canvas at render, without a subscription. If the node has been deleted by the
  // next render, there is no node, so the window closes and the form goes.
  const node = nodeId ? canvas.getNode(nodeId) : undefined;
  // The key gives each node a form of its own. Without it, the name and category typed for one
  // picture would stay when another is opened.
  return (
    <Window
      isOpen={node !== undefined && !isLeaving}
      className={styles.window}
      data-canvas-theme="dark"
      testId="create-asset"
      closedBy="closerequest"
      firstFocus="input"
      aria-label="Create Asset"
      onClose={closeCreateAsset}
    >
      {node && <CreateAssetForm key={nodeId} node={node} />}
    </Window>
  );
}

/**
 * 'idle' is left out because the button then names the action, which depends on the mode.
 */
const LABELS: Record<Exclude<SavingStatus, 'idle'>, string> = {
  saving: 'Saving...',
  success: 'Saved!',
  error: 'Failed',
};

/**
 * The node supplies the first values of the fields. They aren't updated if its title or type
 * changes while the form is open.
 */
function CreateAssetForm({ node }: { node: WorkflowNode }) {
  const [mode, setMode] = useState<AssetForm['mode']>('create');
  // A picture from a Style node starts in that category, and one from another node starts as a
  // Character. The person can change either.
  const [category, setCategory] = useState<AssetCategory>(
    node.type === 'Style' ? 'Style' : 'Character',
  );
  // `||` also replaces an empty title, so the form doesn't start with a blank name that would
  // disable the button.
  const [name, setName] = useState(node.title || 'My Asset');
  const [specifics, setSpecifics] = useState('');
  // Remembers the click, which may no longer fit the list. Use `assetId` below for what can really
  // be appended to.
  const [chosenId, setChosenId] = useState<string>();
  const { form, status, trouble, save } = useSaveAsset(node);
  const ids = useId();
  const appendable = useAppendable(category);
  // The choice is looked up in the present list on each render. After a change of category, or
  // once the asset is full, it isn't found and the button is disabled. Going back to the earlier
  // category finds it again.
  const chosen = appendable.find(({ id }) => id === chosenId);
  const assetId = chosen?.id;
  // A key that is missing, or has another status than 'valid', disables the button and shows the
  // notice with the way to add one.
  const hasKey = useProviderStatuses(({ google }) => google?.status === 'valid');
  // A name of spaces doesn't count, as it is trimmed before saving. In append mode the name is
  // ignored and a choice is required.
  const isFilled = mode === 'create' ? name.trim() !== '' : assetId !== undefined;

  // The reason of a failure is an alert.
  useSpokenNews(status === 'saving' || status === 'success' ? LABELS[status] : undefined);

  // The first argument is a name for the asset, that of the chosen one when appending. The second
  // holds the fields of the mode in use, so a name typed before switching to append isn't sent.
  // Guidance of nothing but spaces becomes undefined.
  const submit = () =>
    save((mode === 'create' ? name : chosen?.name) || 'The asset', {
      ...(mode === 'create' ? { mode, name: name.trim() } : { mode, assetId }),
      category,
      specifics: specifics.trim() || undefined,
    });

  // The form element stands in the footer, around the submit button alone. The name field joins it
  // through its `form` attribute, so Enter in that field submits and `required` is checked. Both
  // ids must stay the same. The guidance is read from state and needs no such link.
  return (
    <>
      <header className={styles.header}>
        <ModeTabs mode={mode} onChoose={setMode} />
        <IconButton label="Close" testId="create-asset-close" onClick={closeCreateAsset}>
          <X size={18} aria-hidden />
        </IconButton>
      </header>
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
            From this image and its prompt, Google makes a new image that shows only the asset. It
            is charged to your own Google key. You can append up to 4 isolated images into the same
            asset over time.
          </small>
        </div>
        <div className={styles.field}>
          <span>
            Category <b aria-hidden>*</b>
          </span>
          <CategoryButton category={category} onChoose={setCategory} />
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
          {trouble && (
            <div role="alert">
              <Notice testId="create-asset-trouble">{trouble}</Notice>
            </div>
          )}
          {!hasKey && (
            <Notice testId="create-asset-key">
              Google draws assets, and needs your own API key for it.{' '}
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
            // Without this the browser would send the form itself and load the page anew.
            event.preventDefault();
            // While a save runs or its result is shown, the button is marked with `aria-disabled`,
            // which keeps it focusable but doesn't stop a click or Enter. This check does, so a
            // second press doesn't save twice.
            if (status === 'idle') submit();
          }}
        >
          <Button
            testId="create-asset-submit"
            type="submit"
            className={styles.submit}
            data-status={status}
            disabled={!(isFilled && hasKey)}
            aria-disabled={status !== 'idle'}
          >
            {status === 'idle' ? (mode === 'create' ? 'Create' : 'Append') : LABELS[status]}
          </Button>
        </form>
      </footer>
    </>
  );
}

/**
 * The mode is held by the form. Switching it swaps the fields but keeps the name, the choice and
 * the guidance, so going back loses nothing.
 */
interface ModeTabsProps {
  mode: AssetForm['mode'];
  onChoose(mode: AssetForm['mode']): void;
}

/**
 * The order of this list is the order of the tabs, and its values are the modes themselves, so a
 * click passes on what the form stores.
 */
const ModeTabs = ({ mode, onChoose }: ModeTabsProps) => (
  <div className={styles.modes} role="tablist" aria-label="What to do">
    {(['create', 'append'] as const).map((one) => (
      <button
        key={one}
        type="button"
        role="tab"
        aria-selected={mode === one}
        data-testid={`create-asset-mode-${one}`}
        onClick={() => onChoose(one)}
      >
        {one === 'create' ? 'Create Asset' : 'Add to Existing'}
      </button>
    ))}
  </div>
);

/**
 * The category serves both modes: in append mode, a change also changes which references are
 * listed.
 */
interface CategoryButtonProps {
  category: AssetCategory;
  onChoose(category: AssetCategory): void;
}

/**
 * Built as a listbox in a menu, so the options carry `aria-selected` and a check mark for the
 * present category. It offers CATEGORIES, the list without sounds.
 */
const CategoryButton = ({ category, onChoose }: CategoryButtonProps) => (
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
            // The choice is handed over first, and then the menu is closed with the function that
            // `MenuButton` gives to its content. Choosing the present category again changes
            // nothing but still closes the menu.
            onChoose(one);
            close();
          }}
        >
          {one}
        </MenuItem>
      ))
    }
  </MenuButton>
);
