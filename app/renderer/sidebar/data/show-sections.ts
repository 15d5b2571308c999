import { cloudApi } from '../../services/cloud/cloud-api';
import type { SidebarSection } from '../../services/cloud/conversations/conversation-requests';
import type { SidebarSectionState } from '../sidebar-state';
import type { ChatListStore } from './chat-list-store';
import { createFrameBudget } from './frame-budget';
import { type CompletedSection, loadMissingPages } from './load-missing-pages';
import type { RecentPins } from './recent-pins';
import { getSectionKey, mergeSectionPage, PAGE_SIZE, PINNED } from './section-pages';

export const loadSidebarPage = (cursor: string, limit: number) =>
  cloudApi.getSidebar({ cursor, limit });

/**
 * Shows lists that were loaded again, without making them shorter than before. If a list needs further pages for that,
 * these pages are loaded first.
 */
export async function showLoadedSections(
  loadedSections: readonly SidebarSection[],
  store: ChatListStore,
  recentPins: RecentPins,
  projectId: string | null,
  isCurrent: () => boolean,
): Promise<void> {
  /**
   * Returns how many chats are missing until the list is as long as before. The list of pinned chats must also contain
   * the chats that the user has just pinned.
   */
  const countMissing = (key: string) => (loadedIds: ReadonlySet<string>, total: number) => {
    const depth =
      Math.min(store.sections()[key]?.conversations.length ?? 0, total) - loadedIds.size;
    const isUnseen = key === PINNED && recentPins.of(projectId).some((id) => !loadedIds.has(id));
    return isUnseen ? PAGE_SIZE : depth;
  };
  const isIncomplete = (section: SidebarSection) => {
    const loadedIds = new Set(section.items.map(({ id }) => id));
    return (
      section.next_cursor !== null &&
      countMissing(getSectionKey(section))(loadedIds, section.total) > 0
    );
  };

  const incomplete = new Set(loadedSections.filter(isIncomplete));
  let ready: Record<string, SidebarSectionState> = {};
  const publishReady = () => {
    const states = ready;
    ready = {};
    store.changeSections((sections) => ({ ...sections, ...states }));
  };
  const budget = createFrameBudget();
  for (const section of [
    ...loadedSections.filter((section) => !incomplete.has(section)),
    ...incomplete,
  ]) {
    const key = getSectionKey(section);
    let complete: CompletedSection = { section, error: null };
    if (incomplete.has(section)) {
      publishReady();
      complete = await loadMissingPages(section, countMissing(key), loadSidebarPage, isCurrent);
      if (!isCurrent()) return;
    }
    ready[key] = {
      ...mergeSectionPage(store.sections()[key], complete.section),
      error: complete.error,
    };
    if (key === PINNED) recentPins.forget(complete.section.items.map(({ id }) => id));
    if (budget.isSpent()) {
      publishReady();
      await budget.nextFrame();
      if (!isCurrent()) return;
    }
  }
  publishReady();
}
