/*
 * Holds the chat sections together with the project whose pinned chats they contain, and publishes
 * both as one immutable snapshot. Changes are functions from the old sections to new ones.
 */
import { createSnapshotStore } from '../../services/snapshot-store';
import type { SidebarSectionState } from '../sidebar-state';
import { changeSections, emptySectionState, PINNED, type Sections } from './section-pages';

interface ShownSections {
  sections: Sections;
  /** The project whose pinned chats these are. */
  pinnedScope: string | null;
}

/** The sidebar's chats as they are shown. */
export function createHeldSections() {
  const { getSnapshot, subscribe, publish } = createSnapshotStore<ShownSections>({
    sections: { [PINNED]: emptySectionState() },
    pinnedScope: null,
  });
  const take = (change: (sections: Sections) => Sections) =>
    publish((held) => {
      const next = change(held.sections);
      // A change that returns the sections it was given leaves the whole snapshot as it is, so
      // changes must copy what they modify and never mutate it.
      return next === held.sections ? held : { ...held, sections: next };
    });

  return {
    getSnapshot,
    subscribe,
    sections: () => getSnapshot().sections,
    take,
    changeAll: (keys: readonly string[], change: Partial<SidebarSectionState>) =>
      take((held) => changeSections(held, keys, () => change)),

    /** Empties the pinned chats when they are another project's. */
    showPinnedOf(scope: string | null): void {
      if (getSnapshot().pinnedScope === scope) return;
      // Scope and emptied section are published together, so no snapshot pairs the new project
      // with the previous one's pinned chats.
      publish(({ sections }) => ({
        sections: { ...sections, [PINNED]: emptySectionState() },
        pinnedScope: scope,
      }));
    },
  };
}

export type HeldSections = ReturnType<typeof createHeldSections>;
