import { cloudApi } from '../../services/cloud/cloud-api';
import type { SidebarSection } from '../../services/cloud/conversations/conversation-requests';
import type { SidebarSectionState } from '../sidebar-state';
import { createFrameBudget } from './frame-budget';
import type { HeldSections } from './held-sections';
import { type ReadOn, readOn } from './read-on';
import type { SavedPins } from './saved-pins';
import { mergeSectionPage, PAGE_SIZE, PINNED, sectionKey } from './section-pages';

export const readPage = (cursor: string, limit: number) => cloudApi.getSidebar({ cursor, limit });

/**
 * Shows sections that were read from their beginning, each as long as it was before: the complete ones
 * at once, and the others when the rest of them has come.
 */
export async function showSections(
  answered: readonly SidebarSection[],
  held: HeldSections,
  pins: SavedPins,
  scope: string | null,
  isCurrent: () => boolean,
): Promise<void> {
  /** As long as the group was before, and the pinned chats with those that were just pinned. */
  const countMissing = (key: string) => (known: ReadonlySet<string>, total: number) => {
    const depth = Math.min(held.sections()[key]?.conversations.length ?? 0, total) - known.size;
    const isUnseen = key === PINNED && pins.of(scope).some((id) => !known.has(id));
    return isUnseen ? PAGE_SIZE : depth;
  };
  const isShort = (section: SidebarSection) => {
    const known = new Set(section.items.map(({ id }) => id));
    return (
      section.next_cursor !== null && countMissing(sectionKey(section))(known, section.total) > 0
    );
  };

  const short = new Set(answered.filter(isShort));
  let ready: Record<string, SidebarSectionState> = {};
  const show = () => {
    const states = ready;
    ready = {};
    held.take((sections) => ({ ...sections, ...states }));
  };
  const budget = createFrameBudget();
  for (const section of [...answered.filter((each) => !short.has(each)), ...short]) {
    const key = sectionKey(section);
    let whole: ReadOn = { section, error: null };
    if (short.has(section)) {
      show();
      whole = await readOn(section, countMissing(key), readPage, isCurrent);
      if (!isCurrent()) return;
    }
    ready[key] = { ...mergeSectionPage(held.sections()[key], whole.section), error: whole.error };
    if (key === PINNED) pins.forget(whole.section.items.map(({ id }) => id));
    if (budget.isSpent()) {
      show();
      await budget.nextFrame();
      if (!isCurrent()) return;
    }
  }
  show();
}
