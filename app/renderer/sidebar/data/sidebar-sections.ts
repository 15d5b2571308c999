import { createFence } from '../../../../base/common/fence';
import { messageOf } from '../../../../base/common/message-of';
import { cloudApi } from '../../services/cloud/cloud-api';
import type {
  SidebarResponse,
  SidebarSection,
} from '../../services/cloud/conversations/conversation-requests';
import { createSnapshotStore } from '../../services/snapshot-store';
import type { SidebarSectionState } from '../sidebar-state';
import { createFrameBudget } from './frame-budget';
import { type ReadOn, readOn } from './read-on';
import {
  batchExpandedProjectIds,
  changeSections,
  emptySectionState,
  mergeSectionPage,
  PAGE_SIZE,
  PINNED,
  type Sections,
  sectionKey,
  withoutConversation,
  withoutLoading,
  withVisibleCounts,
} from './section-pages';

export interface HeldSections {
  sections: Sections;
  /** The project whose pinned chats these are. */
  pinnedScope: string | null;
}

const failureOf = (error: unknown) => messageOf(error) || 'Failed to load chats';

/**
 * Reads the sidebar's chats. Whatever changes them ends all reads under way, so that no late answer
 * is ever put over a newer one.
 */
export function createSidebarSections(
  activeProjectId: () => string | null,
  onCounts: (counts: Readonly<Record<string, number>>) => void,
) {
  const { getSnapshot, subscribe, publish } = createSnapshotStore<HeldSections>({
    sections: { [PINNED]: emptySectionState() },
    pinnedScope: null,
  });
  let revision = 0;
  /** Groups whose read was ended by a change: the next one reads them too. */
  const unread = new Set<string>();
  /** Chats that were pinned but not yet seen among the pinned ones, with the project they belong to. */
  const savedPins = new Map<string, string | null>();

  const sections = () => getSnapshot().sections;
  const take = (change: (sections: Sections) => Sections) =>
    publish((held) => {
      const next = change(held.sections);
      return next === held.sections ? held : { ...held, sections: next };
    });
  const changeAll = (keys: readonly string[], change: Partial<SidebarSectionState>) =>
    take((held) => changeSections(held, keys, () => change));

  /** Answers whether what is read from now on still counts. */
  function invalidate(): () => boolean {
    revision++;
    for (const [key, { isLoading }] of Object.entries(sections())) if (isLoading) unread.add(key);
    take(withoutLoading);
    return createFence(() => revision, activeProjectId);
  }

  const unseenPins = (scope: string | null) =>
    [...savedPins].flatMap(([id, project]) => (project === scope ? [id] : []));

  /** The service does not list them, for all its word that it took them. */
  function forgetUnseenPins(scope: string | null, wasJustPinned: boolean): void {
    const ids = unseenPins(scope);
    for (const id of ids) savedPins.delete(id);
    if (ids.length > 0 && wasJustPinned) {
      changeAll([PINNED], { error: 'Saved pin was missing from the pinned sidebar section' });
    }
  }

  const readPage = (cursor: string, limit: number) => cloudApi.getSidebar({ cursor, limit });

  const takeCounts = ({ visible_conversation_counts: counts }: SidebarResponse) => {
    take((held) => withVisibleCounts(held, counts));
    onCounts(counts);
  };

  /** As long as the group was before, and the pinned chats with those that were just pinned. */
  const countMissing =
    (key: string, scope: string | null) => (known: ReadonlySet<string>, total: number) => {
      const depth = Math.min(sections()[key]?.conversations.length ?? 0, total) - known.size;
      const isUnseen = key === PINNED && unseenPins(scope).some((id) => !known.has(id));
      return isUnseen ? PAGE_SIZE : depth;
    };

  async function adopt(
    answer: SidebarResponse,
    isWanted: (section: SidebarSection) => boolean,
    scope: string | null,
    isCurrent: () => boolean,
  ): Promise<void> {
    takeCounts(answer);
    const wanted = answer.sections.filter(isWanted);
    const isShort = (section: SidebarSection) => {
      const known = new Set(section.items.map(({ id }) => id));
      return (
        section.next_cursor !== null &&
        countMissing(sectionKey(section), scope)(known, section.total) > 0
      );
    };
    const short = new Set(wanted.filter(isShort));
    let ready: Record<string, SidebarSectionState> = {};
    const show = () => {
      const states = ready;
      ready = {};
      take((held) => ({ ...held, ...states }));
    };
    const budget = createFrameBudget();
    for (const section of [...wanted.filter((each) => !short.has(each)), ...short]) {
      const key = sectionKey(section);
      let whole: ReadOn = { section, error: null };
      if (short.has(section)) {
        show();
        whole = await readOn(section, countMissing(key, scope), readPage, isCurrent);
        if (!isCurrent()) return;
      }
      ready[key] = { ...mergeSectionPage(sections()[key], whole.section), error: whole.error };
      if (key === PINNED) for (const { id } of whole.section.items) savedPins.delete(id);
      if (budget.isSpent()) {
        show();
        await budget.nextFrame();
        if (!isCurrent()) return;
      }
    }
    show();
  }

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
      if (getSnapshot().pinnedScope !== scope) {
        publish(({ sections: held }) => ({
          sections: { ...held, [PINNED]: emptySectionState() },
          pinnedScope: scope,
        }));
      }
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
          await adopt(answer, isWanted, scope, isCurrent);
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
        take((held) => ({ ...held, [key]: mergeSectionPage(held[key], page, { append: true }) }));
      } catch (error) {
        if (isCurrent()) changeAll([key], { isLoadingMore: false, error: failureOf(error) });
      }
    },

    isPinned(id: string): boolean {
      const scope = activeProjectId();
      const listed = getSnapshot().pinnedScope === scope && sections()[PINNED]?.conversations;
      return savedPins.get(id) === scope || (listed || []).some((pinned) => pinned.id === id);
    },

    /** The service has taken it; reads that began before may not know it. */
    pinSaved(id: string, isPinned: boolean, scope: string | null): void {
      if (isPinned) savedPins.set(id, scope);
      else {
        savedPins.delete(id);
        take((held) => withoutConversation(held, id, [PINNED]));
      }
    },

    removeConversation(id: string): void {
      invalidate();
      take((held) => withoutConversation(held, id));
    },

    removeGroup(key: string): void {
      invalidate();
      unread.delete(key);
      take(({ [key]: _removed, ...left }) => left);
    },
  };
}

export type SidebarSections = ReturnType<typeof createSidebarSections>;
