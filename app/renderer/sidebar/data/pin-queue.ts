import { cloudApi } from '../../services/cloud/cloud-api';
import { failureText } from '../../services/cloud/errors/failure-text';
import { showAlert } from '../../services/show-alert';
import { batchExpandedProjectIds } from './section-pages';
import type { SidebarSections } from './sidebar-sections';

/** Saves one pin after the other; of quick changes to one chat only the last wish matters. */
export function createPinQueue(
  sections: SidebarSections,
  activeProjectId: () => string | null,
  expandedGroups: () => string[],
) {
  const wishes = new Map<string, boolean>();
  let isSaving = false;

  async function save(id: string, wish: boolean): Promise<void> {
    const scope = activeProjectId();
    const isCurrent = sections.invalidate();
    const groups = expandedGroups();
    const [first] = batchExpandedProjectIds(groups, scope);
    try {
      const answer = await cloudApi.setConversationPinned(id, wish, first ?? [], scope);
      sections.pinSaved(id, wish, scope);
      if (wishes.get(id) === wish) wishes.delete(id);
      if (wishes.size === 0) void sections.refresh(groups, isCurrent() ? answer : undefined);
    } catch (error) {
      if (wishes.get(id) !== wish) return;
      console.error(`Failed to update pinned state for ${id}:`, error);
      wishes.delete(id);
      if (wishes.size > 0) return;
      void sections.refresh(expandedGroups()).then(() => {
        // Perhaps only the answer was lost.
        if (sections.isPinned(id) === wish) return;
        const change = wish ? 'pin' : 'unpin';
        showAlert(failureText(error, `Failed to ${change} this chat. Please try again.`));
      });
    }
  }

  async function saveAll(): Promise<void> {
    if (isSaving) return;
    isSaving = true;
    for (let [next] = wishes; next; [next] = wishes) await save(...next);
    isSaving = false;
  }

  return {
    togglePinnedConversation(id: string): void {
      wishes.set(id, !(wishes.get(id) ?? sections.isPinned(id)));
      void saveAll();
    },
  };
}
