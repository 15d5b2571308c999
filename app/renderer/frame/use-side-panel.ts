import { useEffect, useState, useSyncExternalStore } from 'react';
import type { PublishFailureActions } from '../rail/publishing/remedies/use-publish-failure-remedy';
import { useWorkspaceSurfaces } from '../rail/use-workspace-surfaces';
import type { Conversation } from '../services/cloud/conversations/conversation';
import type { ProviderAvailability } from '../services/cloud/credentials/model-selection';
import type { Project } from '../services/cloud/projects/project';
import { createSnapshotStore } from '../services/snapshot-store';
import type { ConfirmationService } from './messages/confirmation';
import type { Workspace } from './selection/use-workspace';

/**
 * Returns the state of the side panel, and functions that open a chat. These functions also end the panel's
 * full-screen mode, because the panel would cover the chat.
 */
export function useSidePanel(
  workspace: Workspace,
  latestUserText: () => string | null,
  providerAvailability: ProviderAvailability,
  { confirm }: ConfirmationService,
  publishFailureActions: PublishFailureActions,
) {
  const { actions, conversation, projectSurface, selection } = workspace;
  const { conversationId } = selection;
  const surfaces = useWorkspaceSurfaces({
    projectSurface,
    project: workspace.activeProject,
    selectedProjectId: selection.project?.id ?? null,
    conversationId,
    chatSessionKey: selection.sessionKey,
    conversation,
    latestUserText,
    modelCatalog: providerAvailability,
    confirm,
    publishHelp: publishFailureActions,
    isShown: selection.page === 'home',
  });
  const { rail } = surfaces;
  const isFullscreen = useSyncExternalStore(rail.subscribe, () => {
    const view = rail.getView();
    return view.isFullscreen && !view.rail.allCollapsed;
  });

  const { page } = selection;
  useEffect(() => {
    if (page !== 'home' && page !== 'settings') rail.setFullscreen(false);
  }, [rail, page]);

  const [changesOf, setChangesOf] = useState<string | null>(null);
  const { openTab } = rail;
  useEffect(() => {
    if (!changesOf || changesOf !== conversationId) return;
    openTab('changes');
    setChangesOf(null);
  }, [changesOf, conversationId, openTab]);

  const [openedChats] = useState(() => createSnapshotStore(0));
  /** Opens a chat that the user has selected in the sidebar or the search, and focuses its message field. */
  const selectConversation = (chat: Conversation) => {
    rail.endFullscreenBeforeOpening(chat.project_id);
    openedChats.publish((count) => count + 1);
    actions.selectConversation(chat);
  };
  const startConversationIn = (project: Project | null) => {
    rail.endFullscreenBeforeOpening(project?.id ?? null);
    actions.startConversation(project);
  };
  return {
    ...surfaces,
    isFullscreen,
    selectConversation,
    /** Changes each time that the message field should get the focus. */
    focusRequest: useSyncExternalStore(openedChats.subscribe, openedChats.getSnapshot),
    startConversationIn,
    startConversation: () => startConversationIn(workspace.activeProject),
    openChangesOf(chat: Conversation) {
      setChangesOf(chat.id);
      selectConversation(chat);
    },
  };
}
