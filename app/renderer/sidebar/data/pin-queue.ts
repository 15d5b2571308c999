/*
 * Toggling records the wanted state of a chat, and a single loop saves these states until none is
 * left. The sections are refreshed once the last one is done, whether it was saved or failed.
 */
import { cloudApi } from '../../services/cloud/cloud-api';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import { showAlert } from '../../services/show-alert';
import { batchExpandedProjectIds } from './section-pages';
import type { SidebarSections } from './sidebar-sections';

/**
 * Saves which chats the user has pinned, one change at a time. If the user pins and unpins a chat quickly, only the
 * final state is saved.
 */
export function createPinnedChatSaver(
  sidebarSections: SidebarSections,
  getActiveProjectId: () => string | null,
  getExpandedProjectKeys: () => string[],
) {
  const wantedStates = new Map<string, boolean>();
  let isSaving = false;

  async function save(id: string, isPinned: boolean): Promise<void> {
    const scope = getActiveProjectId();
    const isCurrent = sidebarSections.invalidate();
    const groups = getExpandedProjectKeys();
    const [firstBatch] = batchExpandedProjectIds(groups, scope);
    try {
      const answer = await cloudApi.setConversationPinned(id, isPinned, firstBatch ?? [], scope);
      sidebarSections.pinSaved(id, isPinned, scope);
      // The user may have toggled the chat during the request. If pinning was saved but the wanted
      // state is now false, the entry stays and the loop saves it next.
      if (wantedStates.get(id) === isPinned) wantedStates.delete(id);
      if (wantedStates.size === 0)
        void sidebarSections.refresh(groups, isCurrent() ? answer : undefined);
    } catch (error) {
      // The user has changed their mind, so this failure no longer matters and the loop saves the
      // newer state.
      if (wantedStates.get(id) !== isPinned) return;
      console.error(`Failed to update pinned state for ${id}:`, error);
      // Without this, the loop would retry the failed change forever.
      wantedStates.delete(id);
      if (wantedStates.size > 0) return;
      void sidebarSections.refresh(getExpandedProjectKeys()).then(() => {
        // The change may have been saved despite the error, so the alert only appears if the
        // refreshed state differs.
        if (sidebarSections.isPinned(id) === isPinned) return;
        const change = isPinned ? 'pin' : 'unpin';
        showAlert(getFailureMessage(error, `Failed to ${change} this chat. Please try again.`));
      });
    }
  }

  async function saveAll(): Promise<void> {
    if (isSaving) return;
    isSaving = true;
    while (wantedStates.size > 0) {
      const [firstEntry] = wantedStates;
      if (firstEntry) await save(...firstEntry);
    }
    isSaving = false;
  }

  return {
    togglePinnedConversation(id: string): void {
      // A pending state takes precedence over the displayed one, so two quick clicks on an
      // unpinned chat give true, then false.
      wantedStates.set(id, !(wantedStates.get(id) ?? sidebarSections.isPinned(id)));
      void saveAll();
    },
  };
}
