/*
 * Keeps the sidebar's chat lists by section key and fills them from the service in batches, the
 * pinned list with the first one. A shared revision number decides which answers count: a refresh
 * or a removal raises it, and an answer is dropped if the number or the open project has changed
 * since its request began. Lists whose loading was cut short this way are remembered, and the next
 * refresh requests them too. `loadMore` appends a page without raising the number, so it never
 * interrupts a refresh, but a refresh outdates it.
 */
import { createFence } from '../../../../base/common/fence';
import { getErrorMessage } from '../../../../base/common/message-of';
import { cloudApi } from '../../services/cloud/cloud-api';
import type {
  SidebarResponse,
  SidebarSection,
} from '../../services/cloud/conversations/conversation-requests';
import { createChatListStore } from './chat-list-store';
import { createNewlyPinnedChatTracker } from './recent-pins';
import {
  batchExpandedProjectIds,
  clearLoadingFlags,
  getSectionKey,
  mergeSectionPage,
  PAGE_SIZE,
  PINNED,
  removeConversationFromSections,
  setVisibleChatCounts,
} from './section-pages';
import { loadSidebarPage, showReloadedSidebarSections } from './show-sections';

/**
 * An error without text still gets a message, because callers test `error` for truth and would
 * take an empty string for success.
 */
const getErrorText = (error: unknown) => getErrorMessage(error) || 'Failed to load chats';

/**
 * Loads the sidebar's lists of chats. If the user changes something, responses to earlier requests are ignored, so that
 * they don't undo the change.
 */
export function createSidebarSectionStore(
  getActiveProjectId: () => string | null,
  onCountsChange: (counts: Readonly<Record<string, number>>) => void,
) {
  const store = createChatListStore();
  const { getSnapshot, subscribe, sections, changeSections, changeAll } = store;
  const pins = createNewlyPinnedChatTracker();
  let revision = 0;
  // Keys of the lists that were loading when `invalidate` was called. Their answers will be
  // ignored, so the next `refresh` has to request them even if its caller names other lists.
  const interrupted = new Set<string>();

  /**
   * Marks the responses to all running requests as outdated. Returns a function that returns true as long as
   * `invalidate` isn't called again and the same project stays open.
   */
  function invalidate(): () => boolean {
    revision++;
    for (const [key, { isLoading }] of Object.entries(sections())) {
      // Has to happen before the loading flags are cleared, since they are what shows that a list
      // still waits for an answer.
      if (isLoading) interrupted.add(key);
    }
    changeSections(clearLoadingFlags);
    return createFence(() => revision, getActiveProjectId);
  }

  // Drops the new pins that `pins` still holds for this project once the first batch has been
  // shown. This is reported as an error only if the caller of `refresh` supplied the answer
  // itself.
  function forgetUnseenPins(scope: string | null, wasJustPinned: boolean): void {
    const ids = pins.of(scope);
    pins.forget(ids);
    if (ids.length > 0 && wasJustPinned) {
      changeAll([PINNED], { error: 'Saved pin was missing from the pinned sidebar section' });
    }
  }

  const updateCounts = ({ visible_conversation_counts: counts }: SidebarResponse) => {
    changeSections((current) => setVisibleChatCounts(current, counts));
    onCountsChange(counts);
  };

  return {
    getSnapshot,
    subscribe,
    invalidate,

    async refresh(keys: readonly string[], pinAnswer?: SidebarResponse): Promise<void> {
      const scope = getActiveProjectId();
      const isCurrent = invalidate();
      // Read after `invalidate`, which may have added keys. If `b` is still loading when
      // `refresh(['a', 'pinned'])` is called, the groups are `a` and `b`. The pinned list is taken
      // out because the first batch adds it anyway.
      const groups = [...new Set([...keys, ...interrupted])].filter((key) => key !== PINNED);
      interrupted.clear();
      store.showPinnedOf(scope);
      changeAll([PINNED, ...groups], { isLoading: true, error: null });

      for (const [index, batch] of batchExpandedProjectIds(groups, scope).entries()) {
        const isFirst = index === 0;
        const requested = isFirst ? [PINNED, ...batch] : batch;
        try {
          const request = { expandedProjectIds: batch, pinnedProjectId: scope };
          const answer = isFirst && pinAnswer ? pinAnswer : await cloudApi.getSidebar(request);
          // Returning also skips the later batches. Their lists were marked as loading before the
          // loop, so the call to `invalidate` that outdated this run has put them in
          // `interrupted`.
          if (!isCurrent()) return;
          // The service returns the pinned chats with every batch of projects, but only those of the first batch are
          // used.
          const isWanted = ({ kind }: SidebarSection) => isFirst || kind !== PINNED;
          updateCounts(answer);
          await showReloadedSidebarSections(
            answer.sections.filter(isWanted),
            store,
            pins,
            scope,
            isCurrent,
          );
          if (!isCurrent()) return;
          // Lists that are still marked as loading after the answer was shown would otherwise keep
          // that mark, as this run doesn't request them again.
          const remaining = requested.filter((key) => sections()[key]?.isLoading);
          changeAll(remaining, { isLoading: false, error: 'Failed to load chats' });
          if (isFirst) forgetUnseenPins(scope, pinAnswer !== undefined);
        } catch (error) {
          if (!isCurrent()) return;
          // Only the lists of this batch get the error. The loop goes on, so one failed request
          // doesn't keep the other projects from loading.
          changeAll(requested, { isLoading: false, error: getErrorText(error) });
        }
      }
    },

    async loadMore(key: string): Promise<void> {
      const state = sections()[key];
      // Each refresh marks the pinned list as loading, whatever groups it was started for. The
      // flag therefore shows that a refresh still waits for its first batch.
      const isRefreshing = sections()[PINNED]?.isLoading;
      const isOtherProject = key === PINNED && getSnapshot().pinnedScope !== getActiveProjectId();
      if (!state?.nextCursor || state.isLoading || state.isLoadingMore) return;
      if (isRefreshing || isOtherProject) return;
      const isCurrent = createFence(() => revision, getActiveProjectId);
      changeAll([key], { isLoadingMore: true, error: null });
      try {
        const answer = await loadSidebarPage(state.nextCursor, PAGE_SIZE);
        if (!isCurrent()) return;
        updateCounts(answer);
        const page = answer.sections.find((section) => getSectionKey(section) === key);
        // Caught below, so that the list shows the error and can be continued later with the same
        // cursor.
        if (!page) throw new Error('Sidebar continuation omitted the requested section');
        changeSections((current) => ({
          ...current,
          [key]: mergeSectionPage(current[key], page, { append: true }),
        }));
      } catch (error) {
        if (isCurrent()) changeAll([key], { isLoadingMore: false, error: getErrorText(error) });
      }
    },

    isPinned(id: string): boolean {
      const scope = getActiveProjectId();
      if (pins.has(id, scope)) return true;
      // The list may still be that of the project opened before, and its chats say nothing about
      // the pins of this one.
      const isListShown = getSnapshot().pinnedScope === scope;
      const listedChats = sections()[PINNED]?.conversations ?? [];
      return isListShown && listedChats.some((chat) => chat.id === id);
    },

    /**
     * Keeps a newly pinned chat in the list of pinned chats, even if a response to an earlier request doesn't contain
     * it yet. Removes an unpinned chat from that list. Call this after the change was saved.
     */
    pinSaved(id: string, isPinned: boolean, scope: string | null): void {
      if (isPinned) pins.add(id, scope);
      else {
        pins.forget([id]);
        // Limited to the pinned list, so the chat stays in the list of its project.
        changeSections((current) => removeConversationFromSections(current, id, [PINNED]));
      }
    },

    removeConversation(id: string): void {
      // An answer to an earlier request may still contain the chat and would bring it back.
      invalidate();
      changeSections((current) => removeConversationFromSections(current, id));
    },

    removeGroup(key: string): void {
      invalidate();
      // `invalidate` has just added this key if the group was loading. If it stayed, the next
      // refresh would request the removed project.
      interrupted.delete(key);
      changeSections(({ [key]: _removed, ...left }) => left);
    },
  };
}

export type SidebarSections = ReturnType<typeof createSidebarSectionStore>;
