/*
 * Carries out what the user does with projects and chats, and keeps the selection, the query
 * cache, the per-project memory and the sidebar in step. Methods that move the user pass a step
 * function to `applyChange`, which publishes the new selection and then updates the address.
 * Methods that send a request note the open chat before waiting, so they still act on that chat if
 * the user opens another one meanwhile. A chat is dropped after its request has succeeded, so a
 * failure leaves it open.
 */
import type { QueryClient } from '@tanstack/react-query';
import { archiveChat } from '../../conversation/records/archive-chat';
import {
  conversationMetadataKey,
  ensureConversationCached,
  readCachedConversation,
  removeConversationFromCache,
  renameConversation,
  storeConversationMetadata,
} from '../../conversation/records/conversation-metadata';
import { removeChatConfirmText } from '../../handoff/remove-chat-confirm-text';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import type { Project } from '../../services/cloud/projects/project';
import { canUseProjectHere } from '../../services/placement/can-use-project-here';
import { deleteConversationAndCloseBrowserTabs } from '../../services/placement/close-browser';
import { announceChatLeft } from '../../services/placement/leave-announcements';
import { seedProjectQuery } from '../../services/placement/project-query';
import type { ProjectConversationMemory } from './project-conversation-memory';
import {
  getSelectionAfterConversationCreation,
  getSelectionForConversation,
  getSelectionForProject,
  getSelectionForProjectConversation,
  getSelectionWithoutConversation,
  selectProjectIfNothingIsOpen,
} from './selection';
import type { SelectionStore } from './selection-owner';

/**
 * Inside the factory, `confirm` and `alert` hide the browser's global functions of the same names,
 * so calls there reach these inputs.
 */
export interface ConversationActionInputs {
  client: QueryClient;
  owner: SelectionStore;
  conversationMemory: ProjectConversationMemory;
  /** Asks the user to confirm an action. Returns false if they decline. */
  confirm(message: string, confirmLabel: string): Promise<boolean>;
  alert(message: string): void;
  invalidateSidebar(): void;
}

export type ConversationActions = ReturnType<typeof createConversationActions>;

/** Creates the actions with which the user opens projects and chats, and changes the open chat. */
export function createConversationActions({
  client,
  owner: selectionStore,
  conversationMemory,
  confirm,
  alert,
  invalidateSidebar,
}: ConversationActionInputs) {
  // Finds nothing while the open chat's metadata isn't cached, for example right after its address
  // was opened. Renaming, archiving and unarchiving then do nothing.
  const activeConversation = () =>
    readCachedConversation(client, selectionStore.current.conversationId);

  // Also leaves the open chat: selecting project a while chat in-a is open leads to a new chat in
  // a. Null clears the project.
  const selectProject = (project: Project | null) => {
    selectionStore.applyChange((selection) => getSelectionForProject(selection, project));
    if (project) seedProjectQuery(client, project);
  };

  // Clears the chat from the memory first, so that its project can't reopen it later. Sends no
  // announcement, unlike `removeFromLists`.
  const dropConversation = (conversationId: string) => {
    conversationMemory.forget(conversationId);
    selectionStore.applyChange((selection) =>
      getSelectionWithoutConversation(selection, conversationId),
    );
    removeConversationFromCache(client, conversationId);
    invalidateSidebar();
  };
  /** Removes an archived or deleted chat from the cache and the sidebar, and closes it. */
  const removeFromLists = (conversationId: string) => {
    announceChatLeft(conversationId);
    dropConversation(conversationId);
  };

  return {
    selectProject,
    dropConversation,

    returnToProject(project: Project) {
      selectionStore.applyChange((selection) => selectProjectIfNothingIsOpen(selection, project));
    },

    selectConversation(conversation: Conversation) {
      // Files the chat under its own project, which can differ from the selected one. A chat
      // without a project isn't remembered.
      conversationMemory.remember(conversation.project_id, conversation.id);
      if (!readCachedConversation(client, conversation.id)) {
        ensureConversationCached(client, conversation);
        // Marks the given record as stale without fetching now, so the chat can be shown at once
        // and be loaded in full later. This has to follow the caching, because there would be no
        // query to mark before it.
        void client.invalidateQueries({
          queryKey: conversationMetadataKey(conversation.id),
          exact: true,
          refetchType: 'none',
        });
      }
      selectionStore.applyChange((selection) =>
        getSelectionForConversation(selection, conversation.id),
      );
    },

    /** Starts a chat in the given project, or in the selected one if the open chat's project isn't known yet. */
    startConversation(chatProject: Project | null) {
      const project = chatProject ?? selectionStore.current.project;
      if (canUseProjectHere(project)) selectProject(project);
    },

    /** Opens the chat that was last open in the project, or a new one. */
    restoreProjectConversation(project: Project | null) {
      const { project: selected, conversationId } = selectionStore.current;
      // Choosing the selected project again opens a new chat instead of the remembered one.
      if (!project || project.id === selected?.id) return selectProject(project);
      const open = activeConversation();
      // Remembers the open chat as the last one of the selected project. Skips chats that aren't known to belong to
      // that project.
      if (!conversationId || open?.project_id === selected?.id) {
        // A null chat is stored too. If the user leaves project a from a new chat, a later return
        // to a opens a new chat, not an older one.
        conversationMemory.remember(selected?.id, conversationId);
      }
      selectionStore.applyChange((selection) =>
        getSelectionForProjectConversation(
          selection,
          project,
          conversationMemory.recall(project.id),
        ),
      );
      seedProjectQuery(client, project);
    },

    /** Must be called when a conversation has been created for a new chat. `sessionKey` identifies that chat's page. */
    conversationCreated(conversation: Conversation, sessionKey: string) {
      // The user may have moved to another page before the conversation was created. The chat then
      // doesn't count as the last open one, but its metadata is still stored and the sidebar still
      // refreshed.
      if (selectionStore.current.sessionKey === sessionKey) {
        conversationMemory.remember(conversation.project_id, conversation.id);
      }
      storeConversationMetadata(client, conversation);
      selectionStore.applyChange((selection) =>
        getSelectionAfterConversationCreation(selection, conversation.id, sessionKey),
      );
      invalidateSidebar();
    },

    async renameActiveConversation(title: string) {
      const conversation = activeConversation();
      if (!conversation) return;
      try {
        await renameConversation(client, conversation, title);
        invalidateSidebar();
      } catch (error) {
        console.error('Failed to rename conversation:', error);
        alert(getFailureMessage(error, 'Failed to rename this chat. Please try again.'));
      }
    },

    async archiveActiveConversation() {
      const conversation = activeConversation();
      if (!conversation) return;
      // The callback can run long after this click, once the time for undoing is over, so it uses
      // the chat noted above and not the current selection.
      await archiveChat(conversation, confirm, () => removeFromLists(conversation.id));
    },

    async unarchiveActiveConversation() {
      const conversation = activeConversation();
      if (!conversation) return;
      try {
        const changed = await cloudApi.updateConversation(conversation.id, { status: 'active' });
        // Stores the service's answer, which carries the new status. The selection doesn't change,
        // so the chat stays open.
        storeConversationMetadata(client, changed);
        invalidateSidebar();
      } catch (error) {
        console.error('Failed to unarchive conversation:', error);
        alert(getFailureMessage(error, 'Failed to unarchive this chat. Try again.'));
      }
    },

    async deleteActiveConversation() {
      // Needs no more than the id, so a chat whose metadata isn't cached can be deleted as well.
      const { conversationId } = selectionStore.current;
      if (!conversationId) return;
      try {
        const question = await removeChatConfirmText(conversationId, { hasUndo: false });
        const isConfirmed = await confirm(question, 'Remove');
        if (!isConfirmed) return;
        // If this fails, the next line is skipped, and the chat stays selected and cached.
        await deleteConversationAndCloseBrowserTabs(conversationId);
        removeFromLists(conversationId);
      } catch (error) {
        console.error('Failed to delete conversation:', error);
        alert(getFailureMessage(error, 'Failed to remove this chat. Please try again.'));
      }
    },
  };
}
