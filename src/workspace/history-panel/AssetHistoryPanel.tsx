/*
 * Shows the library's pictures or clips by day and loads more of them as the user scrolls. The
 * tab, items and loading state live in the shared useHistoryPages store: the tab buttons and the
 * end marker ask it for pages, and HistoryItems draws what it holds. Items are grouped by day,
 * then cut into parts whose tiles exist only near the visible area. Using a tile closes the panel
 * and places the item, while deleting goes through a question kept in HistoryItems.
 */
import { Film, Image as Picture } from 'lucide-react';
import { type CSSProperties, memo, useEffect, useMemo, useRef, useState } from 'react';
import { countWithNoun } from '../../../shared/count.ts';
import type { AssetHistoryItem } from '../../../shared/library-documents.ts';
import { placeFromHistory } from '../../canvas/uploads/place-from-history.ts';
import { findPicture } from '../../document/results/node-media.ts';
import { canvas } from '../../document/store.ts';
import { showOutcome } from '../../ui/alerts.tsx';
import { Button } from '../../ui/button.tsx';
import { Dialog } from '../../ui/dialog.tsx';
import { Spinner } from '../../ui/spinner.tsx';
import { useIsNear } from '../../ui/use-is-near.ts';
import { ListLoadError } from '../side-panels/ListLoadError.tsx';
import { closeSidePanel } from '../side-panels/open-panel.ts';
import { arrowsAmongTiles, PanelTabButton, SidePanel } from '../side-panels/SidePanel.tsx';
import tiles from '../side-panels/tiles.module.css';
import { HistoryTile, type HistoryTileProps } from './HistoryTile.tsx';
import {
  deleteFromHistory,
  groupByDay,
  type HistoryTab,
  loadMoreHistory,
  openHistoryTab,
  useHistoryPages,
} from './history-pages.ts';
import styles from './history-panel.module.css';

/** All pictures and clips of the library, the newest first. A click adds one to the canvas. */
export function AssetHistoryPanel() {
  // The tab and the totals are picked out one by one, so a store change that leaves both alone
  // doesn't render the tab buttons again.
  const tab = useHistoryPages((history) => history.tab);
  const totals = useHistoryPages((history) => history.totals);
  const tabButton = (name: HistoryTab, label: string) => (
    <PanelTabButton
      label={`${label} (${totals[name]})`}
      active={tab === name}
      testId={`history-tab-${name}`}
      onClick={() => openHistoryTab(name)}
    />
  );
  return (
    <SidePanel
      name="history"
      label="History"
      tabs={
        <>
          {tabButton('images', 'Images')}
          {tabButton('videos', 'Videos')}
        </>
      }
    >
      <HistoryItems />
    </SidePanel>
  );
}

function HistoryItems() {
  const { tab, items, loading, hasLoadFailed, hasMore } = useHistoryPages();
  // The item whose deletion is being asked about. Undefined means that no question is open.
  const [doomed, setDoomed] = useState<AssetHistoryItem>();
  const body = useRef<HTMLDivElement>(null);
  // Opens the tab that the store remembers, once per mount. Later switches load through the tab
  // buttons, so the tab is read with getState and isn't a dependency.
  useEffect(() => openHistoryTab(useHistoryPages.getState().tab), []);
  const what = tab === 'images' ? 'image' : 'video';
  // Opening or closing the delete question renders this component too, and the items aren't
  // grouped again for that.
  const days = useMemo(() => groupByDay(items), [items]);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys are those of the buttons in it
    <div
      ref={body}
      className={styles.body}
      data-testid="history-items"
      onKeyDown={arrowsAmongTiles}
    >
      {loading === 'first' && (
        <div className={tiles.empty} role="status" aria-label="Loading">
          <Spinner size={20} />
        </div>
      )}
      {hasLoadFailed && <ListLoadError what={tab} onRetry={() => openHistoryTab(tab)} />}
      {items.length === 0 && !loading && !hasLoadFailed && (
        <div className={tiles.empty}>
          <span className={tiles.sign}>
            {tab === 'images' ? <Picture size={22} /> : <Film size={22} />}
          </span>
          <p>No {tab} found</p>
          <small>Generated {tab} will appear here</small>
        </div>
      )}
      {days.map(([day, ofDay]) => (
        <HistoryDay
          key={day}
          day={day}
          items={ofDay}
          kind={what}
          onUse={placeOnCanvas}
          onDelete={setDoomed}
        />
      ))}
      {items.length > 0 && hasMore && (
        <EndMarker key={items.length} isLoading={loading === 'next'} />
      )}
      {doomed && (
        <Dialog
          title="Delete Asset"
          text={
            <>
              Are you sure you want to delete this {what}? This action cannot be undone.
              <br />
              {describeUse(doomed)}
            </>
          }
          testId="history-delete-question"
          onCancel={() => setDoomed(undefined)}
        >
          <Button testId="history-delete-cancel" onClick={() => setDoomed(undefined)}>
            Cancel
          </Button>
          <Button
            testId="history-delete-confirm"
            look="danger"
            onClick={() => {
              // Clearing the state closes the question, but doomed in this handler still holds the
              // item of its render, so the next line deletes the right one.
              setDoomed(undefined);
              showOutcome(deleteFromHistory(doomed));
            }}
          >
            Delete
          </Button>
        </Dialog>
      )}
    </div>
  );
}

/**
 * Stands outside the component and reads the tab at the moment of the click. Tiles skips rendering
 * when only its callbacks differ, so a callback that captured the tab or other changing state
 * could go stale there. The setter passed as onDelete is fine for the same reason: React keeps it
 * the same.
 */
function placeOnCanvas(item: AssetHistoryItem) {
  closeSidePanel();
  placeFromHistory(useHistoryPages.getState().tab, item);
}

interface TilesProps extends Omit<HistoryTileProps, 'item'> {
  items: readonly AssetHistoryItem[];
}

/**
 * How many tiles are drawn together. A day may have thousands, so each part is drawn when it is scrolled
 * near.
 */
const PART = 30;

function HistoryDay({ day, items, ...rest }: TilesProps & { day: string }) {
  // The first index of each part. A day with 70 items gives ceil(70 / 30) = 3 parts starting at 0,
  // 30 and 60, the last with 10 items. The starts also serve as keys, so items added at the end of
  // a day leave the earlier parts in place.
  const starts = Array.from({ length: Math.ceil(items.length / PART) }, (_, part) => part * PART);
  return (
    <section aria-label={day}>
      <h3 className={styles.day}>{day}</h3>
      {starts.map((start) => (
        <Tiles key={start} items={items.slice(start, start + PART)} {...rest} />
      ))}
    </section>
  );
}

/** Loading another page changes only the last part, so the others are not rendered again. */
const Tiles = memo(
  function Tiles({ items, ...rest }: TilesProps) {
    // The list element itself is always drawn, because it is what gets watched. Only its tiles
    // come and go.
    const { follow, isNear } = useIsNear();
    // Tells the stylesheet how many rows of three the part has, even while it has no tiles: 30
    // items make 10 rows, 10 items make 4. Without it, a part that isn't drawn would have nothing
    // to tell its height from. The cast is needed because the style type doesn't know custom
    // properties.
    const rows = { '--rows': Math.ceil(items.length / 3) } as CSSProperties;
    return (
      <ul ref={follow} className={styles.tiles} style={rows}>
        {isNear && items.map((item) => <HistoryTile key={item.id} item={item} {...rest} />)}
      </ul>
    );
  },
  (before, now) =>
    before.kind === now.kind &&
    before.items.length === now.items.length &&
    before.items.every((item, at) => item === now.items[at]),
);

/** What deleting the item would do. Cards still refer to its file, but can't show it any more. */
function describeUse({ url }: AssetHistoryItem) {
  // Only the nodes of the open canvas can be counted here. Other projects and blueprints are
  // therefore mentioned in general words, even when the count is zero.
  const users = canvas.getState().nodes.filter((node) => findPicture(node, url));
  return users.length > 0
    ? `${countWithNoun(users.length, 'node shows', 'nodes show')} it on this canvas, and will lose it, like other projects and blueprints that use it.`
    : 'Projects and blueprints that use it will lose it.';
}

/** Loads the next page when the end of the list comes near. */
function EndMarker({ isLoading }: { isLoading: boolean }) {
  const marker = useRef<HTMLDivElement>(null);
  // An observer reports once when it starts watching and then only when the crossing changes. If a
  // short page left the marker still near, nothing more would be reported. HistoryItems therefore
  // keys the marker by the item count: going from 30 to 60 items mounts a new one, whose first
  // report can ask for the next page.
  useEffect(() => {
    const element = marker.current as HTMLElement;
    // The root is the marker's parent, so the marker has to stay a direct child of the panel's
    // body. The margin makes it count as visible up to 400 pixels before it enters that box.
    const options = { root: element.parentElement, rootMargin: '400px' };
    // When the page is busy, the observer reports several changes at once; only the last one counts.
    const observer = new IntersectionObserver((changes) => {
      if (changes.at(-1)?.isIntersecting) loadMoreHistory();
    }, options);
    observer.observe(element);
    // Each new page replaces the marker, so the old observer has to be let go.
    return () => observer.disconnect();
  }, []);
  return (
    <div ref={marker} className={styles.end}>
      {isLoading && <Spinner size={14} />}
    </div>
  );
}
