import { messageOf } from '../../../shared/failure.ts';
import type { AssetHistoryItem, AssetHistoryPage } from '../../../shared/library-documents.ts';
import { createSteps } from '../../../shared/steps.ts';
import { createAccountStore } from '../../backend/kept-for-account.ts';
import { callShell } from '../../backend/shell.ts';
import { noteDeletion } from '../../canvas/cards/deleted-media.ts';

export type HistoryTab = 'images' | 'videos';

const PAGE_SIZE = 18;

interface HistoryState {
  tab: HistoryTab;
  items: readonly AssetHistoryItem[];
  /** The page that is being loaded. */
  loading?: 'first' | 'next';
  /** Whether the first page could not be loaded, so that nothing is known about the history. */
  hasLoadFailed: boolean;
  hasMore: boolean;
  totals: Record<HistoryTab, number>;
}

/** The loaded part of the history. It is kept while the panel is closed. */
export const useHistoryPages = createAccountStore<HistoryState>(() => ({
  tab: 'images',
  items: [],
  hasLoadFailed: false,
  hasMore: true,
  totals: { images: 0, videos: 0 },
}));

const { getState, setState } = useHistoryPages;

const askForPage = async (type: HistoryTab, limit: number, offset: number) =>
  (await callShell('list-media-history', { type, limit, offset })) as AssetHistoryPage;

/**
 * The next items after the given ones. Those that were made meanwhile shift the pages, so a page may
 * hold only items that are known.
 */
async function askForNext(type: HistoryTab, items: readonly AssetHistoryItem[]) {
  const known = new Set(items.map(({ id }) => id));
  for (let offset = items.length; ; offset += PAGE_SIZE) {
    const page = await askForPage(type, PAGE_SIZE, offset);
    const assets = page.assets.filter(({ id }) => !known.has(id));
    if (assets.length > 0 || !page.hasMore) return { ...page, assets };
  }
}

const setTotal = (tab: HistoryTab, total = 0) =>
  setState(({ totals }) => ({ totals: { ...totals, [tab]: total } }));

/** Opens a tab and loads it from its newest item, so that items made meanwhile are included. */
export function openHistoryTab(tab: HistoryTab) {
  setState({ tab, items: [], hasLoadFailed: false, hasMore: true, loading: undefined });
  loadPage();
  const counting = (['images', 'videos'] as const).map(async (type) =>
    setTotal(type, (await askForPage(type, 1, 0)).total),
  );
  Promise.all(counting).catch((error) => console.error('Failed to fetch asset counts:', error));
}

const requests = createSteps();

async function loadPage() {
  const { tab, items: before } = getState();
  const isNewest = requests.begin();
  setState({ loading: before.length === 0 ? 'first' : 'next' });
  const answer = await askForNext(tab, before).catch((error) => {
    console.error('Failed to fetch assets:', error);
  });
  // Another tab may have been opened since the request, or the same one again.
  if (!isNewest()) return;
  setState(({ items, hasMore }) => {
    const hasLoadFailed = items.length === 0;
    if (!answer) return { loading: undefined, hasLoadFailed, hasMore: hasMore && !hasLoadFailed };
    const { assets, hasMore: isMoreThere } = answer;
    return { items: [...items, ...assets], hasMore: isMoreThere, loading: undefined };
  });
  if (answer) setTotal(tab, answer.total);
}

export function loadMoreHistory() {
  const { hasMore, loading } = getState();
  if (hasMore && !loading) loadPage();
}

export async function deleteFromHistory({ id, url }: AssetHistoryItem) {
  const { tab } = getState();
  try {
    await callShell('delete-media', { type: tab, assetId: id });
  } catch (error) {
    console.error('Failed to delete asset:', error);
    throw new Error(`It could not be deleted. ${messageOf(error)}`);
  }
  noteDeletion(url);
  setState(({ items }) => ({ items: items.filter((item) => item.id !== id) }));
  setTotal(tab, getState().totals[tab] - 1);
}

/** Groups the items by the local day, the newest day first. */
export function groupByDay(items: readonly AssetHistoryItem[]) {
  const days = Map.groupBy(items, ({ createdAt }) => dayOf(createdAt));
  return [...days].sort(([a], [b]) => b.localeCompare(a));
}

function dayOf(time: string) {
  const date = new Date(time);
  const parts = [date.getFullYear(), date.getMonth() + 1, date.getDate()];
  return parts.map((part) => String(part).padStart(2, '0')).join('-');
}
