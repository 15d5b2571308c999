import { createFence } from '../../../../base/common/fence';
import { messageOf } from '../../../../base/common/message-of';
import { cloudApi } from '../../services/cloud/cloud-api';
import type {
  SidebarResponse,
  SidebarSection,
} from '../../services/cloud/conversations/conversation-requests';
import { createHeldSections } from './held-sections';
import { createSavedPins } from './saved-pins';
import {
  batchExpandedProjectIds,
  mergeSectionPage,
  PAGE_SIZE,
  PINNED,
  sectionKey,
  withoutConversation,
  withoutLoading,
  withVisibleCounts,
} from './section-pages';
import { readPage, showSections } from './show-sections';

const failureOf = (error: unknown) => messageOf(error) || 'Failed to load chats';

/**
 * Reads the sidebar's chats. Whatever changes them ends all reads under way, so that no late answer
 * is ever put over a newer one.
 */
export function createSidebarSections(
  activeProjectId: () => string | null,
  onCounts: (counts: Readonly<Record<string, number>>) => void,
) {
  const held = createHeldSections();
  const { getSnapshot, subscribe, sections, take, changeAll } = held;
  const pins = createSavedPins();
  let revision = 0;
  /** Groups whose read was ended by a change: the next one reads them too. */
  const unread = new Set<string>();

  /** Answers whether what is read from now on still counts. */
  function invalidate(): () => boolean {
    revision++;
    for (const [key, { isLoading }] of Object.entries(sections())) if (isLoading) unread.add(key);
    take(withoutLoading);
    return createFence(() => revision, activeProjectId);
  }

  /** The service does not list them, for all its word that it took them. */
  function forgetUnseenPins(scope: string | null, wasJustPinned: boolean): void {
    const ids = pins.of(scope);
    pins.forget(ids);
    if (ids.length > 0 && wasJustPinned) {
      changeAll([PINNED], { error: 'Saved pin was missing from the pinned sidebar section' });
    }
  }

  const takeCounts = ({ visible_conversation_counts: counts }: SidebarResponse) => {
    take((shown) => withVisibleCounts(shown, counts));
    onCounts(counts);
  };

  return {
    getSnapshot,
    subscribe,
    invalidate,

    /** Reads the groups from their beginning; the answer to a pin is what the first read would be. */
    async refresh(keys: readonly string[], pinAnswer?: SidebarResponse): Promise<void> {
      const scope = activeProjectId();
      const isCurrent = invalidate();
      const groups = [...new Set([...keys, ...unread])].filter((key) => key !== PINNED);
      unread.clear();
      held.showPinnedOf(scope);
      changeAll([PINNED, ...groups], { isLoading: true, error: null });

      for (const [place, batch] of batchExpandedProjectIds(groups, scope).entries()) {
        const asked = place === 0 ? [PINNED, ...batch] : batch;
        try {
          const answer =
            (place === 0 && pinAnswer) ||
            (await cloudApi.getSidebar({ expandedProjectIds: batch, pinnedProjectId: scope }));
          if (!isCurrent()) return;
          // Each answer has the pinned chats: those of the first one count.
          const isWanted = ({ kind }: SidebarSection) => place === 0 || kind !== PINNED;
          takeCounts(answer);
          await showSections(answer.sections.filter(isWanted), held, pins, scope, isCurrent);
          if (!isCurrent()) return;
          const left = asked.filter((key) => sections()[key]?.isLoading);
          changeAll(left, { isLoading: false, error: 'Failed to load chats' });
          if (place === 0) forgetUnseenPins(scope, pinAnswer !== undefined);
        } catch (error) {
          if (!isCurrent()) return;
          changeAll(asked, { isLoading: false, error: failureOf(error) });
        }
      }
    },

    async loadMore(key: string): Promise<void> {
      const state = sections()[key];
      const isRefreshing = sections()[PINNED]?.isLoading;
      const isOfOther = key === PINNED && getSnapshot().pinnedScope !== activeProjectId();
      if (!state?.nextCursor || state.isLoading || state.isLoadingMore) return;
      if (isRefreshing || isOfOther) return;
      const isCurrent = createFence(() => revision, activeProjectId);
      changeAll([key], { isLoadingMore: true, error: null });
      try {
        const answer = await readPage(state.nextCursor, PAGE_SIZE);
        if (!isCurrent()) return;
        takeCounts(answer);
        const page = answer.sections.find((section) => sectionKey(section) === key);
        if (!page) throw new Error('Sidebar continuation omitted the requested section');
        take((shown) => ({
          ...shown,
          [key]: mergeSectionPage(shown[key], page, { append: true }),
        }));
      } catch (error) {
        if (isCurrent()) changeAll([key], { isLoadingMore: false, error: failureOf(error) });
      }
    },

    isPinned(id: string): boolean {
      const scope = activeProjectId();
      const listed = getSnapshot().pinnedScope === scope && sections()[PINNED]?.conversations;
      return pins.has(id, scope) || (listed || []).some((pinned) => pinned.id === id);
    },

    /** The service has taken it; reads that began before may not know it. */
    pinSaved(id: string, isPinned: boolean, scope: string | null): void {
      if (isPinned) pins.add(id, scope);
      else {
        pins.forget([id]);
        take((shown) => withoutConversation(shown, id, [PINNED]));
      }
    },

    removeConversation(id: string): void {
      invalidate();
      take((shown) => withoutConversation(shown, id));
    },

    removeGroup(key: string): void {
      invalidate();
      unread.delete(key);
      take(({ [key]: _removed, ...left }) => left);
    },
  };
}

export type SidebarSections = ReturnType<typeof createSidebarSections>;
