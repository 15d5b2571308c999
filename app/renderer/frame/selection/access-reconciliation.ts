import type { QueryClient } from '@tanstack/react-query';
import type { OpenDrafts } from '../../composer/settings/open-drafts';
import {
  CONVERSATION_METADATA,
  conversationWriteToken,
  fetchConversationMetadataQuery,
  getConversationTitleRecord,
  isWriteTokenCurrent,
  readCachedConversation,
  removeConversationFromCache,
  takeNewTitle,
  updateCachedConversation,
} from '../../conversation/records/conversation-metadata';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { wasDeletedHere } from '../../services/cloud/deleted-here';
import type { Project } from '../../services/cloud/projects/project';
import { keptTexts } from '../../services/kept-texts/texts-of-account';
import { composerDraftScopeKey } from '../../services/navigation/chat-session-key';
import {
  pickInitialProject,
  readSelectedProjectId,
  writeSelectedProjectId,
} from '../../services/navigation/selected-project';
import { windowStorage } from '../../services/navigation/window-storage';
import { readWorkspaceTabs } from '../../services/navigation/workspace-tabs';
import {
  followArchiving,
  removeBrowser,
  restLeftBrowsers,
} from '../../services/placement/close-browser';
import { disconnectLocalProject } from '../../services/placement/disconnect-local-project';
import type { UserChannelEvents } from '../../services/realtime/user-channel-events';
import { leaveConversation, loseProject, reconcileProjects } from './selection';
import type { SelectionOwner } from './selection-owner';

export interface AccessReconciliationInputs {
  client: QueryClient;
  owner: SelectionOwner;
  drafts: OpenDrafts;
  invalidateSidebar(): void;
  /** Who takes part has changed. */
  refreshCollaborators(): void;
  /** Says why what was on the screen is gone; null once it is back. */
  tell(message: string | null): void;
}

const UNREADABLE = 'This chat doesn’t exist, or you don’t have access to it.';

/** What the check says; null when it could not be made, which takes nothing away. */
async function askWhether(access: Promise<boolean>, what: string): Promise<boolean | null> {
  try {
    return await access;
  } catch (error) {
    console.warn(`Failed to reconcile active ${what} access:`, error);
    return null;
  }
}

/** Leaves what the user may no longer see. Each late answer counts only where it was asked for. */
export function createAccessReconciliation({
  client,
  owner,
  drafts,
  invalidateSidebar,
  refreshCollaborators,
  tell,
}: AccessReconciliationInputs) {
  let toldOf = '';
  const tellOf = (id: string, message: string) => {
    toldOf = id;
    tell(message);
  };
  const tellOfLoss = (
    id: string,
    { name, isOwn }: { name: string | null | undefined; isOwn: boolean },
  ) =>
    // Nobody takes from users what is theirs.
    tellOf(
      id,
      isOwn
        ? `${name || 'This chat'} was removed on another computer.`
        : `You no longer have access to ${name || 'this chat'}.`,
    );
  const chatLoss = (chat: Conversation | null) => ({
    // Often a whole prompt, which would read as a part of the sentence.
    name: chat?.title && `“${chat.title}”`,
    isOwn: chat?.access_role === 'host',
  });
  const welcomeBack = (id: string) => {
    if (toldOf === id) tell(null);
  };

  /** What its user has written there stays: the chat may be shared with him again. */
  const forgetAndLeave = (conversationId: string) => {
    removeConversationFromCache(client, conversationId);
    owner.take((selection) => leaveConversation(selection, conversationId));
  };

  /** Where a chat is gone and its project is not, its guest goes on with his words in a new one. */
  const takeWordsAlong = (conversationId: string, projectId: string | null | undefined) => {
    if (!projectId) return;
    if (owner.current.conversationId === conversationId) {
      // The field writes down the last words as it loses the keyboard.
      document.querySelector<HTMLElement>('.prompt-markdown :focus')?.blur();
    }
    const place = composerDraftScopeKey(null, conversationId);
    const text = drafts.textOf(place);
    if (!text) return;
    drafts.note(place, '');
    // It may be open.
    drafts.putBack(composerDraftScopeKey(projectId, null), text);
  };

  /** The open chat, when its record says that it belongs to the project. */
  const openChatOf = (projectId: string): string | null => {
    const { conversationId } = owner.current;
    const isOfProject = readCachedConversation(client, conversationId)?.project_id === projectId;
    return isOfProject ? conversationId : null;
  };

  /** Whoever goes back to one of them hears whether it is still there, and sees no old picture of it. */
  const forgetClosedChatsOf = (projectId: string) => {
    const queryKey = [CONVERSATION_METADATA];
    for (const [, chat] of client.getQueriesData<Conversation>({ queryKey })) {
      if (chat?.project_id === projectId && chat.id !== owner.current.conversationId) {
        removeConversationFromCache(client, chat.id);
      }
    }
  };

  const leftHere = new Set<string>();
  const disconnect = (projectId: string) => {
    disconnectLocalProject(projectId).catch((error) => {
      console.warn('Local project cleanup is pending:', error);
    });
  };
  const leaveProject = ({ id, name, access_role }: Project, wasLeftHere: boolean) => {
    // The service tells of what the user did, too.
    const isOwnDoing = wasLeftHere || leftHere.delete(id) || wasDeletedHere(id);
    if (!isOwnDoing) tellOfLoss(id, { name, isOwn: access_role === 'owner' });
    owner.take((selection) => loseProject(selection, id));
  };

  const projectLost = async (projectId: string, wasLeftHere: boolean) => {
    if (wasLeftHere) leftHere.add(projectId);
    disconnect(projectId);
    const { project } = owner.current;
    const isSelected = project?.id === projectId;
    const conversationId = openChatOf(projectId);
    const [keepsProject, keepsConversation] = await Promise.all([
      isSelected &&
        (wasLeftHere ? false : askWhether(cloudApi.hasProjectAccess(projectId), 'project')),
      conversationId !== null &&
        (wasLeftHere
          ? false
          : askWhether(cloudApi.hasConversationAccess(conversationId), 'conversation')),
    ]);
    if (isSelected && keepsProject === false) leaveProject(project, wasLeftHere);
    const isStillOpen = conversationId !== null && openChatOf(projectId) === conversationId;
    if (isStillOpen && keepsConversation === false) forgetAndLeave(conversationId);
    forgetClosedChatsOf(projectId);
  };

  return {
    /** The projects that the user has, as the sidebar read them. */
    projectsChanged(projects: readonly Project[]) {
      owner.keepProjects(projects);
      const { conversationId } = owner.current;
      const open = readCachedConversation(client, conversationId);
      const storage = windowStorage('localStorage');
      const choose = () =>
        pickInitialProject(
          projects,
          readSelectedProjectId(),
          readWorkspaceTabs(storage)?.activeTabId ?? null,
        );
      owner.take((selection) =>
        reconcileProjects(
          selection,
          projects,
          choose,
          open && { id: open.project_id, isCollaborator: open.access_role === 'collaborator' },
        ),
      );
      if (projects.length === 0) writeSelectedProjectId(null);
    },

    /** The open chat could not be read. Whoever followed a link to it may never have been there. */
    conversationUnreadable(conversationId: string, reason: string | null) {
      console.error('Failed to load conversation context:', reason);
      if (!wasDeletedHere(conversationId)) tellOf(conversationId, UNREADABLE);
      takeWordsAlong(conversationId, readSelectedProjectId());
      forgetAndLeave(conversationId);
    },

    conversationAccessChanged({
      conversationId,
      projectId,
      action,
      accessRole,
    }: UserChannelEvents['conversationAccessChanged'][0]) {
      invalidateSidebar();
      refreshCollaborators();
      if (action !== 'revoked') return welcomeBack(conversationId);
      removeBrowser(conversationId);
      const chat = readCachedConversation(client, conversationId);
      const isOpen = owner.current.conversationId === conversationId;
      if (isOpen && !wasDeletedHere(conversationId)) tellOfLoss(conversationId, chatLoss(chat));
      // Nobody takes a host his own chat: he has deleted it on another computer.
      if ((chat?.access_role ?? accessRole) === 'host') keptTexts().forgetChat(conversationId);
      // Nor does a member of a project lose one alone.
      else takeWordsAlong(conversationId, chat?.project_id ?? projectId);
      forgetAndLeave(conversationId);
    },

    async conversationUpdated({
      conversationId,
      title,
      isArchived,
    }: UserChannelEvents['conversationUpdated'][0]) {
      invalidateSidebar();
      if (isArchived !== null) {
        followArchiving(conversationId, isArchived);
        const status = isArchived ? 'archived' : 'active';
        updateCachedConversation(client, conversationId, (held) => held && { ...held, status });
      }
      const renames = getConversationTitleRecord(client, conversationId);
      if (renames?.pending) {
        const token = conversationWriteToken(client, conversationId);
        await renames.tail;
        if (!isWriteTokenCurrent(client, conversationId, token)) return;
      } else {
        const isRenamed = readCachedConversation(client, conversationId)?.title !== title;
        takeNewTitle(client, conversationId, title);
        // Else it is news of what only its record tells, such as its permissions or its pull request.
        const isAllTold = isRenamed || isArchived !== null;
        if (isAllTold || owner.current.conversationId !== conversationId) return;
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
      if (action === 'revoked') return projectLost(projectId, wasLeftHere);
      // Once he is back, the next loss is not his own doing.
      leftHere.delete(projectId);
      welcomeBack(projectId);
    },

    /** Events were missed: only asking tells what is still there. */
    async reconcileRequired() {
      const { project, conversationId } = owner.current;
      const chat = readCachedConversation(client, conversationId);
      invalidateSidebar();
      restLeftBrowsers().catch((error) => {
        console.warn('Previews of chats that were archived elsewhere may run on:', error);
      });
      const [keepsProject, keepsConversation] = await Promise.all([
        project && askWhether(cloudApi.hasProjectAccess(project.id), 'project'),
        conversationId &&
          askWhether(cloudApi.hasConversationAccess(conversationId), 'conversation'),
      ]);
      const isProjectLost = project !== null && keepsProject === false;
      if (isProjectLost) {
        disconnect(project.id);
        leaveProject(project, false);
      }
      if (!conversationId || keepsConversation !== false) return;
      const isOpen = owner.current.conversationId === conversationId;
      if (isOpen && !isProjectLost && !wasDeletedHere(conversationId))
        tellOfLoss(conversationId, chatLoss(chat));
      if (isOpen && !isProjectLost && chat?.access_role !== 'host')
        takeWordsAlong(conversationId, chat?.project_id);
      forgetAndLeave(conversationId);
    },
  };
}
