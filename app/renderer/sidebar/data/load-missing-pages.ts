/*
 * Follows a section's cursors page by page and merges the chats into one section. A failure ends
 * the loading but keeps what was loaded until then, so callers must look at `error` even though
 * they get a section.
 */
import { getErrorMessage } from '../../../../base/common/message-of';
import type {
  SidebarResponse,
  SidebarSection,
} from '../../services/cloud/conversations/conversation-requests';
import { PAGE_SIZE } from './section-pages';

export interface SectionLoadResult {
  section: SidebarSection;
  /** If the section couldn't be loaded completely, this is the reason. */
  error: string | null;
}

/** Loads further pages of a section until it contains enough chats, as determined by `countMissingChats`. */
export async function loadPagesUntilEnoughChats(
  firstPage: SidebarSection,
  countMissingChats: (loadedIds: ReadonlySet<string>, total: number) => number,
  loadPage: (cursor: string, limit: number) => Promise<SidebarResponse>,
  isStillNeeded: () => boolean,
): Promise<SectionLoadResult> {
  let section = firstPage;
  const loadedIds = new Set(firstPage.items.map(({ id }) => id));
  while (section.next_cursor && isStillNeeded()) {
    const cursor = section.next_cursor;
    // Asked again for each page, because the total may have changed with the last one.
    const missing = countMissingChats(loadedIds, section.total);
    if (missing <= 0) break;
    try {
      const { sections } = await loadPage(cursor, Math.min(PAGE_SIZE, missing));
      const page = sections.find(
        ({ kind, project_id }) => kind === firstPage.kind && project_id === firstPage.project_id,
      );
      if (!page) throw new Error('Sidebar continuation omitted the requested section');
      // Chats can move between pages while loading, so a page may repeat some that are already
      // there.
      const added = page.items.filter(({ id }) => !loadedIds.has(id));
      for (const { id } of added) loadedIds.add(id);
      section = { ...page, items: [...section.items, ...added] };
      // The same cursor again would make this loop endless. The check follows the merge, so this
      // page's chats are still returned with the error.
      if (page.next_cursor === cursor) throw new Error('Sidebar continuation did not advance');
    } catch (error) {
      return { section, error: getErrorMessage(error) || 'Failed to restore chats' };
    }
  }
  return { section, error: null };
}
