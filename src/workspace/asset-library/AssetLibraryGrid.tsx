/*
 * Shows the library's references as tiles, filtered by tab, to be placed on the canvas or deleted.
 * The assets come from a shared store that is loaded on mount, while the tab belongs to the
 * component around the grid. The grid remembers which tile is asking about deletion, and each card
 * reports its wishes upwards. Using a tile first calls the owner's `onUse` and then places the
 * reference.
 */
import { Image, Trash2 } from 'lucide-react';
import { useEffect, useId, useMemo, useState } from 'react';
import { ASSET_CATEGORIES, normalizeAssetCategory } from '../../../shared/asset-categories.ts';
import { appendCanvasImagePreview } from '../../../shared/canvas-image-preview.ts';
import type { LibraryAsset } from '../../../shared/library-documents.ts';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import { placeReference, REFERENCE_TYPE } from '../../canvas/uploads/reference-node.ts';
import {
  describeReference,
  referenceKindForCategory,
} from '../../document/files/reference-node.ts';
import { showOutcome } from '../../ui/alerts.tsx';
import { Button } from '../../ui/button.tsx';
import { IconButton } from '../../ui/icon-button.tsx';
import { ignoreDoubleClick } from '../../ui/ignore-double-click.ts';
import {
  deleteReferenceAsset,
  loadReferenceAssets,
  useReferenceAssets,
} from '../../workflow/reference-assets.ts';
import { ListLoadError } from '../side-panels/ListLoadError.tsx';
import { arrowsAmongTiles, PanelTabButton } from '../side-panels/SidePanel.tsx';
import tiles from '../side-panels/tiles.module.css';
import { useBeginningFirst } from '../side-panels/use-beginning-first.ts';
import styles from './asset-library.module.css';

/**
 * Not a category of its own: it stands for no filter.
 */
const ALL = 'All';
export type AssetTab = typeof ALL | (typeof ASSET_CATEGORIES)[number];

/**
 * Returns the bare buttons without an element around them, so the place that shows them has to
 * provide the tab list.
 */
export const AssetTabs = ({ tab, onChoose }: { tab: AssetTab; onChoose(tab: AssetTab): void }) =>
  ([ALL, ...ASSET_CATEGORIES] as const).map((name) => (
    <PanelTabButton
      key={name}
      label={name}
      active={tab === name}
      testId={`asset-tab-${name.toLowerCase()}`}
      onClick={() => onChoose(name)}
    />
  ));

/** The references of the library. A click adds one to the canvas, and so does dragging it there. */
export function AssetLibraryGrid({ tab, onUse }: { tab: AssetTab; onUse(): void }) {
  const { assets, isLoading, hasLoadFailed } = useReferenceAssets();
  // One id for the whole grid, so asking about a second asset closes the question on the first.
  const [idToDelete, setIdToDelete] = useState<string>();
  useEffect(() => {
    loadReferenceAssets();
  }, []);
  // Keeps the same array until the assets or the tab change, so a render caused by a delete
  // question doesn't hand a new list to the hook below.
  const inTab = useMemo(
    () => assets.filter(({ category }) => tab === ALL || normalizeAssetCategory(category) === tab),
    [assets, tab],
  );
  const shown = useBeginningFirst(inTab);
  // The error takes the whole place when there is nothing else to show. If a later load fails, the
  // assets that are already there stay visible, and during a retry the loading text below is
  // shown.
  if (assets.length === 0 && hasLoadFailed && !isLoading) {
    return <ListLoadError what="assets" onRetry={loadReferenceAssets} />;
  }
  // Covers an empty library as well as a tab without a match. Pictures can't become sounds, so the
  // hint on creating an asset is left out in that tab.
  if (shown.length === 0) {
    return (
      <div className={tiles.empty}>
        {!isLoading && (
          <span className={tiles.sign}>
            <Image size={22} aria-hidden />
          </span>
        )}
        <p>{isLoading ? 'Loading...' : 'No assets found in this category.'}</p>
        {!isLoading && tab !== 'Sound' && (
          <small>Right-click a picture and choose “Create Asset” to make one.</small>
        )}
      </div>
    );
  }
  return (
    <ul className={styles.grid} onKeyDown={arrowsAmongTiles}>
      {shown.map((asset) => (
        <AssetCard
          key={asset.id}
          asset={asset}
          isDoomed={idToDelete === asset.id}
          onAskToDelete={(isDoomed) => setIdToDelete(isDoomed ? asset.id : undefined)}
          onUse={() => {
            // The panel or window is told to close first, and the reference is placed after that.
            onUse();
            placeReference(asset);
          }}
        />
      ))}
    </ul>
  );
}

/**
 * The card doesn't own the question: `onAskToDelete` is called with true to open it and with false
 * to close it, and the answer comes back as `isDoomed`.
 */
interface AssetCardProps {
  asset: LibraryAsset;
  isDoomed: boolean;
  onAskToDelete(isDoomed: boolean): void;
  onUse(): void;
}

/**
 * The width asked for in the preview's address, so that a small tile needn't load the full
 * picture.
 */
const TILE_WIDTH = 256;

function AssetCard({ asset, isDoomed, onAskToDelete, onUse }: AssetCardProps) {
  const { id, name, url } = asset;
  // Set when the picture can't be loaded. The card then shows an icon for as long as it is
  // mounted, but its name, use and deletion still work.
  const [isLost, setLost] = useState(false);
  const warningId = useId();
  /** After an answer, the focus returns to the delete button. */
  const [wasAnswered, setAnswered] = useState(false);
  // The delete button isn't there while the question stands and is mounted anew afterwards.
  // `wasAnswered` has to be set by then, because `autoFocus` acts on mounting.
  const closeQuestion = () => {
    setAnswered(true);
    onAskToDelete(false);
  };
  // A category without a kind of node can't be placed, so its tile is disabled and can't be
  // dragged. It can still be deleted.
  const isUsable = referenceKindForCategory(asset.category) !== undefined;
  return (
    <li className={tiles.tile} data-testid="asset-library-card">
      <button
        type="button"
        className={tiles.picture}
        title={isUsable ? name : `${name}: a sound can't be placed here`}
        aria-label={name}
        aria-description={isUsable ? '' : undefined}
        disabled={!isUsable}
        draggable={isUsable}
        // After a double click on "Yes", the next asset is under the pointer.
        onClick={ignoreDoubleClick(onUse)}
        onDragStart={({ dataTransfer }) => {
          // The drop target gets a description of the reference as JSON under its own type, by
          // which it can tell this drag from others.
          dataTransfer.setData(REFERENCE_TYPE, JSON.stringify(describeReference(asset)));
          dataTransfer.effectAllowed = 'copy';
        }}
      >
        {isLost ? (
          <Image size={28} strokeWidth={1} aria-hidden />
        ) : (
          <img
            src={appendCanvasImagePreview(resolveMediaUrl(url), TILE_WIDTH)}
            alt=""
            draggable={false}
            onError={() => setLost(true)}
          />
        )}
        <span className={styles.name}>{name}</span>
      </button>
      {isDoomed ? (
        <div
          className={styles.question}
          role="alertdialog"
          aria-label={`Delete ${name}?`}
          aria-describedby={warningId}
          onKeyDown={(event) => {
            // Other keys go on to the handler of the grid.
            if (event.key !== 'Escape') return;
            // Escape closes only the question, not the panel around it.
            event.preventDefault();
            event.stopPropagation();
            closeQuestion();
          }}
        >
          Delete?
          <small id={warningId}>Nodes made from it lose their picture.</small>
          <span>
            <Button
              testId="asset-delete-confirm"
              look="danger"
              onClick={() => {
                // The question closes at once, without waiting for the deletion. The tile stays
                // until the asset leaves the store, and `showOutcome` is given the promise to tell
                // how it ended.
                closeQuestion();
                showOutcome(deleteReferenceAsset(id));
              }}
            >
              Yes
            </Button>
            <Button testId="asset-delete-cancel" autoFocus onClick={closeQuestion}>
              No
            </Button>
          </span>
        </div>
      ) : (
        <IconButton
          label="Delete Asset"
          title="Delete Asset"
          testId="asset-delete"
          className={tiles.delete}
          isOverPicture
          autoFocus={wasAnswered}
          onClick={() => {
            // Forgets the earlier answer. If this question is then closed by asking about another
            // tile, the button that comes back here doesn't take the focus from that one.
            setAnswered(false);
            onAskToDelete(true);
          }}
        >
          <Trash2 size={14} aria-hidden />
        </IconButton>
      )}
    </li>
  );
}
