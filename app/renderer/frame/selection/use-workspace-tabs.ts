import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useState, useSyncExternalStore } from 'react';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { Project } from '../../services/cloud/projects/project';
import type { WorkspaceTabs } from '../../services/navigation/workspace-tabs';
import type { ConversationActions } from './conversation-actions';
import type { AppRouting } from './use-app-routing';
import { WorkspaceTabsStore } from './workspace-tabs-owner';

/**
 * Returns the project tabs, and the store that manages them. `conversation` is the open chat, or null until it is
 * loaded.
 */
export function useWorkspaceTabs(
  { owner, selection }: AppRouting,
  actions: ConversationActions,
  conversation: Conversation | null,
  /** Null until the projects are loaded. */
  availableProjects: readonly Project[] | null,
): WorkspaceTabs<Project> & { tabsOwner: WorkspaceTabsStore; isReadingTabs: boolean } {
  const client = useQueryClient();
  const [tabsOwner] = useState(() => new WorkspaceTabsStore(client, owner, actions));
  const { tabs, activeTabId } = useSyncExternalStore(tabsOwner.subscribe, tabsOwner.getTabs);
  const [isReadingTabs, setIsReadingTabs] = useState(tabsOwner.hasSavedTabs);
  useEffect(() => void tabsOwner.restore().then(() => setIsReadingTabs(false)), [tabsOwner]);

  useEffect(() => {
    if (availableProjects) tabsOwner.projectsChanged(availableProjects);
  }, [tabsOwner, availableProjects]);

  const { conversationId, project } = selection;
  const projectId = conversationId ? conversation?.project_id : project?.id;
  // biome-ignore lint/correctness/useExhaustiveDependencies: must also run when another tab becomes active
  useEffect(
    () => tabsOwner.recordConversation(projectId, conversationId),
    [tabsOwner, projectId, conversationId, activeTabId],
  );
  return { tabs, activeTabId, isReadingTabs, tabsOwner };
}
