import { createSnapshotStore } from '../../services/snapshot-store';
import type { SidebarSectionState } from '../sidebar-state';
import { emptySectionState, PINNED, type Sections, updateSections } from './section-pages';

interface ShownSections {
  sections: Sections;
  /** The ID of the project whose pinned chats are shown. Null without a project. */
  pinnedScope: string | null;
}

/** Creates a store with the sidebar's lists of chats. */
export function createChatListStore() {
  const { getSnapshot, subscribe, publish } = createSnapshotStore<ShownSections>({
    sections: { [PINNED]: emptySectionState() },
    pinnedScope: null,
  });
  const changeSections = (change: (sections: Sections) => Sections) =>
    publish((current) => {
      const newSections = change(current.sections);
      return newSections === current.sections ? current : { ...current, sections: newSections };
    });

  return {
    getSnapshot,
    subscribe,
    sections: () => getSnapshot().sections,
    changeSections,
    changeAll: (keys: readonly string[], change: Partial<SidebarSectionState>) =>
      changeSections((sections) => updateSections(sections, keys, () => change)),

    /** Selects the project whose pinned chats are shown, and discards the previous project's chats. */
    showPinnedOf(scope: string | null): void {
      if (getSnapshot().pinnedScope === scope) return;
      publish(({ sections }) => ({
        sections: { ...sections, [PINNED]: emptySectionState() },
        pinnedScope: scope,
      }));
    },
  };
}

export type ChatListStore = ReturnType<typeof createChatListStore>;
