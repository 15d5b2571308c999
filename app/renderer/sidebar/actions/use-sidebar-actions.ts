/*
 * Builds the entries for the chat and project menus from the sidebar's state, the props and the
 * open menu. The ID in `openMenu` is first resolved to a chat or project. That project then goes
 * through the folder and sharing checks, whose results are merged with the shared operations into
 * the inputs for `createProjectActions`. The operations are created once and read the current
 * inputs through `latest`, while the action lists are built again on each render.
 */
import { useState, useSyncExternalStore } from 'react';
import { useLatest } from '../../kit/use-latest';
import { linkExistingFolder } from '../../projects/link-existing-folder';
import {
  isProjectCheckoutBusy,
  subscribeProjectCheckoutLock,
} from '../../projects/project-checkout-lock';
import { checkoutSetups, setupProjectCheckout } from '../../projects/set-up-project-checkout';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { Project } from '../../services/cloud/projects/project';
import type { AppSidebarProps } from '../app-sidebar-props';
import type { SidebarMenus } from '../open-menu';
import type { SidebarState } from '../sidebar-state';
import { createChatActions } from './chat-actions';
import { getChatFolder, openFolder } from './open-folder';
import { createProjectActions } from './project-actions';
import { createSidebarOperations } from './sidebar-operations';
import { useIsFolderMissing } from './use-is-folder-missing';
import { useProjectSharingAvailability } from './use-sharing-check';

interface SidebarActionInputs {
  state: SidebarState;
  frame: AppSidebarProps;
  openMenu: SidebarMenus['openMenu'];
  activeProject: Project | null;
  startRename(conversation: Conversation): void;
  onProjectUpdated(project: Project): void;
}

/** Returns the actions for the menus of chats and projects, and the item whose menu is open. */
export function useSidebarActions(inputs: SidebarActionInputs) {
  const { state, frame, openMenu, activeProject, startRename, onProjectUpdated } = inputs;
  const latest = useLatest(inputs);
  // Each callback calls `latest()` when it is used. An operation that continues after waiting, for
  // example for a confirmation, therefore sees the current state and not that of the first render.
  const [operations] = useState(() =>
    createSidebarOperations({
      sidebar: () => latest().state,
      confirm: (message, label) => latest().frame.confirm(message, label),
      activeConversationId: () => latest().frame.activeConversationId,
      activeProjectId: () => latest().frame.activeProject?.id ?? null,
      onDeleteConversation: (id) => latest().frame.onDeleteConversation(id),
      onSelectProject: (project) => latest().frame.onSelectProject(project),
      onProjectKept: (project) => latest().frame.onProjectKept(project),
    }),
  );

  const subjectId = openMenu?.subjectId;
  const menuChat = state.loadedConversations.find(({ id }) => id === subjectId) ?? null;
  // Falls back to the open project, which may not be in the loaded list. If neither a menu nor a
  // project is open, both IDs are undefined and match, but the result is still null.
  const menuProject =
    state.projects.find(({ id }) => id === subjectId) ??
    (activeProject?.id === subjectId ? activeProject : null);
  const isFolderMissing = useIsFolderMissing(menuProject);
  const sharing = useProjectSharingAvailability(menuProject, onProjectUpdated);
  const setups = useSyncExternalStore(checkoutSetups.subscribe, checkoutSetups.getSnapshot);
  const isCheckoutBusy = useSyncExternalStore(subscribeProjectCheckoutLock, isProjectCheckoutBusy);

  // `projects` is a function because a download or a folder selection can outlast this render, and
  // the list may have changed by then.
  const checkoutInputs = { projects: () => latest().state.projects, onProjectUpdated };
  const actionInputs = {
    ...operations,
    sharing,
    isFolderMissing,
    checkoutSetups: setups,
    isCheckoutBusy,
    openAsTab: frame.onOpenProjectTab,
    share: frame.onShareProject,
    retrySharingCheck: sharing.retry,
    download: ({ id }: Project) => void setupProjectCheckout(id, checkoutInputs),
    linkFolder: (project: Project) => void linkExistingFolder(project, checkoutInputs),
    openFolder: ({ path }: Project) => openFolder(path),
  };
  return {
    menuChat,
    menuProject,
    chatActions: createChatActions({
      ...operations,
      isPinned: state.pinnedConversations.some(({ id }) => id === subjectId),
      togglePinned: state.togglePinnedConversation,
      startRename,
      // Looks up the project when the folder is requested. The lookup gives undefined if the
      // chat's project isn't in the loaded list.
      getFolder: (chat) =>
        getChatFolder(
          chat,
          state.projects.find(({ id }) => id === chat.project_id),
        ),
    }),
    headerActions: createProjectActions(actionInputs, 'header'),
    selectorActions: createProjectActions(actionInputs, 'selector'),
  };
}
