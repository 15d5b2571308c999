import type { QueryClient } from '@tanstack/react-query';
import type { DraftStore } from '../../composer/settings/draft-store';
import {
  applyExternalTitleChange,
  CONVERSATION_METADATA,
  conversationWriteToken,
  fetchConversationMetadataQuery,
  getConversationTitleRecord,
  isWriteTokenCurrent,
  readCachedConversation,
  removeConversationFromCache,
  updateCachedConversation,
} from '../../conversation/records/conversation-metadata';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { wasDeletedInThisWindow } from '../../services/cloud/deletions-in-this-window';
import type { Project } from '../../services/cloud/projects/project';
import { getUnsentTexts } from '../../services/kept-texts/texts-of-account';
import { composerDraftScopeKey } from '../../services/navigation/chat-session-key';
import {
  pickInitialProject,
  readSelectedProjectId,
  writeSelectedProjectId,
} from '../../services/navigation/selected-project';
import { getWindowStorage } from '../../services/navigation/window-storage';
import { readWorkspaceTabs } from '../../services/navigation/workspace-tabs';
import {
  closeBrowserTabs,
  stopPreviewIfArchived,
  stopPreviewsOfRemovedChats,
} from '../../services/placement/close-browser';
import { disconnectLocalProject } from '../../services/placement/disconnect-local-project';
import type { UserChannelEvents } from '../../services/realtime/user-channel-events';
import {
  getSelectionAfterProjectListChange,
  getSelectionWithoutConversation,
  getSelectionWithoutProject,
} from './selection';
import type { SelectionStore } from './selection-owner';

export interface InaccessibleItemHandlerInputs {
  client: QueryClient;
  selectionStore: SelectionStore;
  drafts: DraftStore;
  invalidateSidebar(): void;
  /** Reloads the lists of participants. */
  refreshCollaborators(): void;
  /** Shows why the open chat or project was closed, or hides the message if given null. */
  setNotice(message: string | null): void;
}

const UNREADABLE = 'This chat doesn’t exist, or you don’t have access to it.';

async function checkAccess(access: Promise<boolean>, what: string): Promise<boolean | null> {
  try {
    return await access;
  } catch (error) {
    console.warn(`Failed to reconcile active ${what} access:`, error);
    return null;
  }
}

/**
 * Creates handlers that close chats and projects to which the user has lost access. If the user opens something else
 * while the access is being checked, the result of the check is ignored.
 */
export function createHandlersForInaccessibleChatsAndProjects({
  client,
  selectionStore,
  drafts,
  invalidateSidebar,
  refreshCollaborators,
  setNotice,
}: InaccessibleItemHandlerInputs) {
  let noticeSubjectId = '';
  const showNotice = (id: string, message: string) => {
    noticeSubjectId = id;
    setNotice(message);
  };
  const showLossNotice = (
    id: string,
    { name, isOwn }: { name: string | null | undefined; isOwn: boolean },
  ) =>
    showNotice(
      id,
      isOwn
        ? `${name || 'This chat'} was removed on another computer.`
        : `You no longer have access to ${name || 'this chat'}.`,
    );
  const describeLostChat = (chat: Conversation | null) => ({
    // The title is in quotation marks, because it is often a whole prompt.
    name: chat?.title && `“${chat.title}”`,
    isOwn: chat?.access_role === 'host',
  });
  const hideNotice = (id: string) => {
    if (noticeSubjectId === id) setNotice(null);
  };

  /** Closes a chat, but keeps its draft, because the user may get access again. */
  const closeLostChat = (conversationId: string) => {
    removeConversationFromCache(client, conversationId);
    selectionStore.applyChange((selection) =>
      getSelectionWithoutConversation(selection, conversationId),
    );
  };

  /** Moves a collaborator's draft from a deleted chat to a new chat in the same project. */
  const moveDraftToNewChat = (conversationId: string, projectId: string | null | undefined) => {
    if (!projectId) return;
    if (selectionStore.current.conversationId === conversationId) {
      // Removes the focus from the message field, which makes the field store its latest text.
      document.querySelector<HTMLElement>('.prompt-markdown :focus')?.blur();
    }
    const draftKey = composerDraftScopeKey(null, conversationId);
    const text = drafts.getText(draftKey);
    if (!text) return;
    drafts.storeText(draftKey, '');
    drafts.restoreText(composerDraftScopeKey(projectId, null), text);
  };

  /** Returns the ID of the open chat if the chat belongs to the given project, otherwise null. */
  const openChatOf = (projectId: string): string | null => {
    const { conversationId } = selectionStore.current;
    const isOfProject = readCachedConversation(client, conversationId)?.project_id === projectId;
    return isOfProject ? conversationId : null;
  };

  /**
   * Removes the project's other chats from the cache. If the user returns to one of them, it is loaded again, so that
   * outdated data isn't shown and the user's access is checked.
   */
  const removeClosedChatsFromCache = (projectId: string) => {
    const queryKey = [CONVERSATION_METADATA];
    for (const [, chat] of client.getQueriesData<Conversation>({ queryKey })) {
      if (chat?.project_id === projectId && chat.id !== selectionStore.current.conversationId) {
        removeConversationFromCache(client, chat.id);
      }
    }
  };

  const leftProjects = new Set<string>();
  const disconnect = (projectId: string) => {
    disconnectLocalProject(projectId).catch((error) => {
      console.warn('Local project cleanup is pending:', error);
    });
  };
  const leaveProject = ({ id, name, access_role }: Project, wasLeftHere: boolean) => {
    const wasLeftBefore = !wasLeftHere && leftProjects.delete(id);
    const wasDoneByUser = wasLeftHere || wasLeftBefore || wasDeletedInThisWindow(id);
    if (!wasDoneByUser) showLossNotice(id, { name, isOwn: access_role === 'owner' });
    selectionStore.applyChange((selection) => getSelectionWithoutProject(selection, id));
  };

  const handleLostProject = async (projectId: string, wasLeftHere: boolean) => {
    if (wasLeftHere) leftProjects.add(projectId);
    disconnect(projectId);
    const { project } = selectionStore.current;
    const isSelected = project?.id === projectId;
    const conversationId = openChatOf(projectId);
    const [keepsProject, keepsConversation] = await Promise.all([
      isSelected && !wasLeftHere
        ? checkAccess(cloudApi.hasProjectAccess(projectId), 'project')
        : false,
      conversationId !== null && !wasLeftHere
        ? checkAccess(cloudApi.hasConversationAccess(conversationId), 'conversation')
        : false,
    ]);
    if (isSelected && keepsProject === false) leaveProject(project, wasLeftHere);
    const isStillOpen = conversationId !== null && openChatOf(projectId) === conversationId;
    if (isStillOpen && keepsConversation === false) closeLostChat(conversationId);
    removeClosedChatsFromCache(projectId);
  };

  return {
    /** Must be called with the user's projects whenever the sidebar has loaded them. */
    projectsChanged(projects: readonly Project[]) {
      selectionStore.forgetLostProjects(projects);
      const { conversationId } = selectionStore.current;
      const open = readCachedConversation(client, conversationId);
      const storage = getWindowStorage('localStorage');
      const choose = () =>
        pickInitialProject(
          projects,
          readSelectedProjectId(),
          readWorkspaceTabs(storage)?.activeTabId ?? null,
        );
      selectionStore.applyChange((selection) =>
        getSelectionAfterProjectListChange(
          selection,
          projects,
          choose,
          open && { id: open.project_id, isCollaborator: open.access_role === 'collaborator' },
        ),
      );
      if (projects.length === 0) writeSelectedProjectId(null);
    },

    /**
     * Closes a chat that could not be loaded. The message doesn't claim that the user has lost access, because they may
     * have followed a link to a chat that they never had access to.
     */
    conversationUnreadable(conversationId: string, reason: string | null) {
      console.error('Failed to load conversation context:', reason);
      if (!wasDeletedInThisWindow(conversationId)) showNotice(conversationId, UNREADABLE);
      moveDraftToNewChat(conversationId, readSelectedProjectId());
      closeLostChat(conversationId);
    },

    conversationAccessChanged({
      conversationId,
      projectId,
      action,
      accessRole,
    }: UserChannelEvents['conversationAccessChanged'][0]) {
      invalidateSidebar();
      refreshCollaborators();
      if (action !== 'revoked') return hideNotice(conversationId);
      closeBrowserTabs(conversationId);
      const chat = readCachedConversation(client, conversationId);
      const isOpen = selectionStore.current.conversationId === conversationId;
      if (isOpen && !wasDeletedInThisWindow(conversationId)) {
        showLossNotice(conversationId, describeLostChat(chat));
      }
      const isHost = (chat?.access_role ?? accessRole) === 'host';
      if (isHost) {
        // The user has deleted the chat on another computer, so its draft isn't needed anymore.
        getUnsentTexts().deleteTextsOfChat(conversationId);
      } else {
        moveDraftToNewChat(conversationId, chat?.project_id ?? projectId);
      }
      closeLostChat(conversationId);
    },

    async conversationUpdated({
      conversationId,
      title,
      isArchived,
    }: UserChannelEvents['conversationUpdated'][0]) {
      invalidateSidebar();
      if (isArchived !== null) {
        stopPreviewIfArchived(conversationId, isArchived);
        const status = isArchived ? 'archived' : 'active';
        updateCachedConversation(
          client,
          conversationId,
          (current) => current && { ...current, status },
        );
      }
      const renames = getConversationTitleRecord(client, conversationId);
      if (renames?.pending) {
        const token = conversationWriteToken(client, conversationId);
        await renames.tail;
        if (!isWriteTokenCurrent(client, conversationId, token)) return;
      } else {
        const isRenamed = readCachedConversation(client, conversationId)?.title !== title;
        applyExternalTitleChange(client, conversationId, title);
        const isEventComplete = isRenamed || isArchived !== null;
        if (isEventComplete || selectionStore.current.conversationId !== conversationId) return;
      }
      await fetchConversationMetadataQuery(client, conversationId, { revalidate: true }).catch(
        (error) => console.warn('Failed to reconcile conversation:', error),
      );
    },

    async projectAccessChanged(
      { projectId, action }: { projectId: string; action: string },
      wasLeftHere = false,
    ) {
      invalidateSidebar();
      refreshCollaborators();
      if (action === 'revoked') return handleLostProject(projectId, wasLeftHere);
      // The user has access to the project again, so losing it once more must show a message.
      leftProjects.delete(projectId);
      hideNotice(projectId);
    },

    /** Checks the access to the open chat and project, because events may have been missed. */
    async reconcileRequired() {
      const { project, conversationId } = selectionStore.current;
      const chat = readCachedConversation(client, conversationId);
      invalidateSidebar();
      stopPreviewsOfRemovedChats().catch((error) => {
        console.warn('Failed to stop the previews of archived chats:', error);
      });
      const [keepsProject, keepsConversation] = await Promise.all([
        project && checkAccess(cloudApi.hasProjectAccess(project.id), 'project'),
        conversationId &&
          checkAccess(cloudApi.hasConversationAccess(conversationId), 'conversation'),
      ]);
      const isProjectLost = project !== null && keepsProject === false;
      if (isProjectLost) {
        disconnect(project.id);
        leaveProject(project, false);
      }
      if (!conversationId || keepsConversation !== false) return;
      const isOpen = selectionStore.current.conversationId === conversationId;
      if (isOpen && !isProjectLost) {
        if (!wasDeletedInThisWindow(conversationId)) {
          showLossNotice(conversationId, describeLostChat(chat));
        }
        if (chat?.access_role !== 'host') moveDraftToNewChat(conversationId, chat?.project_id);
      }
      closeLostChat(conversationId);
    },
  };
}
