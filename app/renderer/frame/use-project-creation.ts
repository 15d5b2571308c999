import { useQueryClient } from '@tanstack/react-query';
import { createProject } from '../projects/create-project';
import type { CreateProjectOptions } from '../projects/create-project-options';
import type { Project } from '../services/cloud/projects/project';
import type { ConversationActions } from './selection/conversation-actions';
import type { SelectionStore } from './selection/selection-owner';
import type { WorkspaceTabsStore } from './selection/workspace-tabs-owner';
import { useGetDefaultChatSettings } from './use-new-chat-defaults';

/**
 * Returns a function that creates a project from a folder, opens it, and then opens its first chat. The chat isn't
 * opened if the user has opened another page or chat in the meantime, or has sent a prompt.
 */
export function useProjectCreation(
  selectionStore: SelectionStore,
  tabsOwner: WorkspaceTabsStore,
  { selectConversation }: ConversationActions,
  invalidateSidebar: () => void,
): (folderPath: string, options: CreateProjectOptions) => Promise<Project> {
  const client = useQueryClient();
  const newChatDefaults = useGetDefaultChatSettings();
  return (folderPath, options) =>
    createProject(folderPath, options, {
      client,
      invalidateSidebar,
      openProject(project) {
        tabsOwner.selectProjectInActiveTab(project);
        const { page, conversationId, sessionKey } = selectionStore.current;
        return () => {
          const { current } = selectionStore;
          return (
            current.page === page &&
            current.conversationId === conversationId &&
            current.sessionKey === sessionKey
          );
        };
      },
      openConversation(conversation) {
        selectConversation(conversation);
        invalidateSidebar();
      },
      newChatDefaults,
    });
}
