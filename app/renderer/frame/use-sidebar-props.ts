/*
 * Assembles the sidebar's properties from the workspace, the open chat and the side panel.
 * Choosing or starting a chat goes through the panel, which first ends its full-screen mode, while
 * deletions and project changes go to the workspace directly. The remaining inputs are passed on
 * unchanged.
 */
import { usePrefetchConversation } from '../conversation/thread/use-prefetch-conversation';
import type { AppSidebarProps } from '../sidebar/app-sidebar-props';
import type { Workspace } from './selection/use-workspace';
import type { useCurrentChatState } from './use-open-chat-state';
import { useProjectCreation } from './use-project-creation';
import type { useSidePanel } from './use-side-panel';

interface SidebarInputs
  extends Pick<
    AppSidebarProps,
    | 'sidebarRefreshKey'
    | 'projectRequest'
    | 'onProjectRequestHandled'
    | 'onOpenSearch'
    | 'onOpenSettings'
    | 'onShareProject'
    | 'confirm'
  > {
  workspace: Workspace;
  /**
   * Its busy value is a store to subscribe to, not a boolean, so a change doesn't render the whole
   * window.
   */
  chat: ReturnType<typeof useCurrentChatState>;
  panel: ReturnType<typeof useSidePanel>;
  invalidateSidebar(): void;
}

/** Returns the properties of the sidebar. */
export function useSidebarProps({
  workspace,
  chat,
  panel,
  invalidateSidebar,
  ...otherProps
}: SidebarInputs): AppSidebarProps {
  const { owner: selectionStore, selection, actions, tabs, known } = workspace;
  const { tabsOwner } = tabs;
  const prefetchConversation = usePrefetchConversation();
  // Takes the workspace's own actions, so opening a setup chat neither ends the full-screen mode
  // nor requests the focus as the panel's function does.
  const createProject = useProjectCreation(selectionStore, tabsOwner, actions, invalidateSidebar);
  return {
    ...otherProps,
    // Adds the callbacks that the sidebar calls when it has loaded projects.
    ...known.reports,
    activePage: selection.page === 'agents' ? 'agents' : 'home',
    activeConversationId: selection.conversationId,
    activeConversationBusy: chat.busy,
    activeProject: selection.project,
    optimisticChat: selection.page === 'home' ? chat.optimisticChat : null,
    onSelectConversation: panel.selectConversation,
    // The open chat is read through a function, so that the prefetch can see the selection at the
    // time of the call rather than that of the last rendering.
    onPrefetchConversation: (id) =>
      prefetchConversation(id, () => selectionStore.current.conversationId),
    onOpenConversationChanges: panel.openChangesOf,
    onNewConversation: panel.startConversationIn,
    onDeleteConversation: actions.dropConversation,
    // A project is opened through the tabs; null clears the selection through the workspace's
    // action.
    onSelectProject: (project) =>
      project ? tabsOwner.selectProjectInActiveTab(project) : actions.selectProject(null),
    onProjectKept: actions.returnToProject,
    onOpenProjectTab: tabsOwner.openProjectTab,
    onProjectUpdated: workspace.projectUpdated,
    onCreateProject: createProject,
  };
}
