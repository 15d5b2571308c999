/*
 * Puts reloaded lists of chats on screen without making them shorter than they were while the
 * service has more chats. Lists that already have enough chats are merged first, then the others,
 * each after its further pages have arrived. Results gather in `unpublished` and go to the store
 * before each wait and at the end, which spreads the rendering over several frames. After a wait,
 * `isStillNeeded` decides whether to go on.
 */
import { cloudApi } from '../../services/cloud/cloud-api';
import type { SidebarSection } from '../../services/cloud/conversations/conversation-requests';
import type { SidebarSectionState } from '../sidebar-state';
import type { ChatListStore } from './chat-list-store';
import { createFrameTimeBudget } from './frame-budget';
import { loadPagesUntilEnoughChats, type SectionLoadResult } from './load-missing-pages';
import type { RecentPins } from './recent-pins';
import { getSectionKey, mergeSectionPage, PAGE_SIZE, PINNED } from './section-pages';

export const loadSidebarPage = (cursor: string, limit: number) =>
  cloudApi.getSidebar({ cursor, limit });

/** If a reloaded list of chats is shorter than the one on screen, loads further pages before showing it. */
export async function showReloadedSidebarSections(
  reloadedSections: readonly SidebarSection[],
  chatListStore: ChatListStore,
  recentlyPinnedChats: RecentPins,
  projectId: string | null,
  isStillNeeded: () => boolean,
): Promise<void> {
  const countMissing = (key: string, loadedIds: ReadonlySet<string>, total: number) => {
    const isPinMissing =
      key === PINNED && recentlyPinnedChats.of(projectId).some((id) => !loadedIds.has(id));
    // Asks for a full page, since it isn't known how far down the list the newly pinned chat
    // stands.
    if (isPinMissing) return PAGE_SIZE;
    const previousLength = chatListStore.sections()[key]?.conversations.length ?? 0;
    // If 50 chats were shown, 49 exist now and 20 are loaded, then 29 are missing. Without the
    // limit by `total`, the deleted chat would count as missing too.
    return Math.min(previousLength, total) - loadedIds.size;
  };
  const isIncomplete = (section: SidebarSection) => {
    if (section.next_cursor === null) return false;
    const loadedIds = new Set(section.items.map(({ id }) => id));
    return countMissing(getSectionKey(section), loadedIds, section.total) > 0;
  };
  const incompleteSections = new Set(reloadedSections.filter(isIncomplete));
  const completeSections = reloadedSections.filter((section) => !incompleteSections.has(section));

  let unpublished: Record<string, SidebarSectionState> = {};
  const publish = () => {
    // Emptied with each call, so that a later one doesn't write the same states over newer ones.
    const newSections = unpublished;
    unpublished = {};
    chatListStore.changeSections((sections) => ({ ...sections, ...newSections }));
  };
  const budget = createFrameTimeBudget();
  for (const section of [...completeSections, ...incompleteSections]) {
    const key = getSectionKey(section);
    let completed: SectionLoadResult = { section, error: null };
    if (incompleteSections.has(section)) {
      publish();
      completed = await loadPagesUntilEnoughChats(
        section,
        (loadedIds, total) => countMissing(key, loadedIds, total),
        loadSidebarPage,
        isStillNeeded,
      );
      if (!isStillNeeded()) return;
    }
    const { section: completeSection, error } = completed;
    // The current state is read after the wait, which keeps what changed meanwhile, such as
    // `visibleCount`. `error` has to follow the spread, because the merged state sets it to null.
    unpublished[key] = {
      ...mergeSectionPage(chatListStore.sections()[key], completeSection),
      error,
    };
    if (key === PINNED) recentlyPinnedChats.forget(completeSection.items.map(({ id }) => id));
    if (budget.isSpent()) {
      publish();
      await budget.waitForNextFrame();
      if (!isStillNeeded()) return;
    }
  }
  publish();
}
