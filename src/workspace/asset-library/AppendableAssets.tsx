/*
 * Finds the references that can take one more picture and lists them for choosing. The hook stands
 * apart from the list because the form around it needs the same assets to check its choice. The
 * list keeps no state: the chosen id comes in and a click goes out through `onChoose`.
 */
import { Check } from 'lucide-react';
import { useEffect } from 'react';
import { normalizeAssetCategory } from '../../../shared/asset-categories.ts';
import type { AssetCategory } from '../../../shared/library-documents.ts';
import { loadReferenceAssets, useReferenceAssets } from '../../workflow/reference-assets.ts';
import styles from './create-asset.module.css';
import { MOST_IMAGES } from './save-asset.ts';

/**
 * An asset without a list of images counts as one, for its own picture. `||` is needed here
 * instead of `??`, so that an empty list, with length 0, counts as one too.
 */
const countImages = ({ imageUrls }: { imageUrls?: readonly string[] }) => imageUrls?.length || 1;

/** The references of a category that have room for another picture. */
export function useAppendable(category: AssetCategory) {
  // Subscribes to the assets alone, so other changes in the library's state don't draw the form
  // again.
  const assets = useReferenceAssets((library) => library.assets);
  useEffect(() => {
    loadReferenceAssets();
  }, []);
  // The stored category is normalized before comparing, so other spellings that lead to the same
  // category are found. An asset that has reached MOST_IMAGES drops out, which keeps the "after
  // append" number within the limit.
  return assets.filter(
    (asset) =>
      normalizeAssetCategory(asset.category) === category && countImages(asset) < MOST_IMAGES,
  );
}

/**
 * `assets` has to be the result of `useAppendable` for the same category, as the list doesn't
 * filter again. `chosenId` also decides whether the hint about the new preview is shown.
 */
interface AppendableProps {
  category: AssetCategory;
  assets: ReturnType<typeof useAppendable>;
  chosenId?: string;
  onChoose(id: string): void;
}

/** The references of a category, one of which is chosen to get another picture. */
export const Appendable = ({ category, assets, chosenId, onChoose }: AppendableProps) => (
  <>
    <span className={styles.choicesName}>Append to existing asset</span>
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
