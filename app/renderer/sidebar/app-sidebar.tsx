// Must be the first import, so that the stylesheets of the imported components override this one.
import './sidebar.css';
import { useEffect, useState, useSyncExternalStore } from 'react';
import { TooltipProvider, toast } from '../kit';
import { useLatestCallback } from '../kit/use-latest-callback';
import { AddProjectDialogs } from '../projects/project-dialogs';
import { useAddProjectFlow } from '../projects/use-add-project-flow';
import type { Conversation } from '../services/cloud/conversations/conversation';
import type { Project } from '../services/cloud/projects/project';
import { runsNewChatsOnHostComputer } from '../services/placement/can-use-project-here';
import { onChatLeft } from '../services/placement/leave-announcements';
import { useAuth } from '../services/session/auth-provider';
import { SidebarAccountArea } from './account-area';
import { ActionMenu } from './action-menu';
import { changeProject } from './actions/change-project';
import { useSidebarActions } from './actions/use-sidebar-actions';
import { SidebarActiveIndicator } from './active-indicator';
import type { AppSidebarProps } from './app-sidebar-props';
import { ConversationAttentionTracker } from './attention/use-conversation-attention';
import { useVisibleAndRecentlyBusyChats } from './attention/use-watched-chats';
import { useCollapsedProjects } from './collapsed-groups';
import { requestAndDetectOfflineCopy, SIDEBAR_REQUESTS } from './data/detect-saved-copy';
import { useSidebarState } from './data/use-sidebar-state';
import { useSidebarMenus } from './open-menu';
import { SidebarConversationRow } from './rows/sidebar-conversation-row';
import { animateConversationRemoval } from './rows/use-conversation-reorder-animation';
import { useChatRowHandlers } from './rows/use-row-handlers';
import { ProjectSelectorWorkspace } from './selector/project-selector-workspace';
import { SidebarActionList } from './sidebar-action-list';
import type { SidebarState } from './sidebar-state';
import { emptyWorkspaceState, useProjectListCallbacks } from './use-report-projects';

/** Adds the details that only the loaded list of projects contains, such as the project's folder on this computer. */
function withLocalDetails(project: Project | null, projects: readonly Project[]): Project | null {
  // Without a project, no entry matches and the result is null. If the project isn't in the list,
  // the local fields get the values for a project without a folder, even if `project` itself
  // carried others.
  const listedProject = projects.find(({ id }) => id === project?.id);
  return (
    project && {
      ...project,
      path: listedProject?.path ?? '',
      checkout_binding_id: listedProject?.checkout_binding_id ?? null,
      can_link_existing_folder: listedProject?.can_link_existing_folder ?? false,
      can_download_project: listedProject?.can_download_project ?? false,
    }
  );
}

/**
 * Loads the list of projects again only if that has failed, but always retries the pinned chats.
 * Both requests run inside one detection, so the user gets at most one notice about saved data per
 * retry.
 */
async function retryLoading(state: SidebarState): Promise<void> {
  const { isCopy } = await requestAndDetectOfflineCopy(SIDEBAR_REQUESTS, () =>
    Promise.all([
      state.projectsLoadFailed && state.loadProjects({ fresh: true }),
      state.retryPinnedRead(),
    ]),
  );
  if (isCopy) {
    toast.info('The cloud service can’t be reached. You are seeing data saved on this computer.');
  }
}

/** The sidebar with the projects, chats and account of the signed-in user. */
export function AppSidebar(frame: AppSidebarProps) {
  const { user } = useAuth();
  // Renders nothing while nobody is signed in, so `AccountSidebar` and its hooks can rely on
  // having a user ID.
  return user && <AccountSidebar {...frame} userId={user.id} />;
}

/**
 * Connects the sidebar's parts. `useSidebarState` supplies the lists, which complete the open
 * project with its local details. The result goes to the menus' actions, the rows and the project
 * selector. Changes to a project come back through `replaceProject`, and chats that leave go
 * through `removeRow`.
 */
function AccountSidebar({ userId, ...frame }: AppSidebarProps & { userId: string }) {
  const { activeConversationId, optimisticChat, projectRequest, onProjectRequestHandled } = frame;
  const activeProjectId = frame.activeProject?.id ?? null;
  const isHome = frame.activePage === 'home';
  // Kept in state and not in a ref, because the workspace below receives the element as a prop and
  // must render again once it exists. It is null during the first render.
  const [scroller, setScroller] = useState<HTMLElement | null>(null);
  const { subscribe, getSnapshot } = frame.activeConversationBusy;
  const activeConversationBusy = useSyncExternalStore(subscribe, getSnapshot);
  const state = useSidebarState({
    activeConversationBusy,
    activeConversationId,
    activeProjectId,
    collapsedProjects: useCollapsedProjects(),
    sidebarRefreshKey: frame.sidebarRefreshKey,
  });
  // Use this object where the project's folder matters. `frame.activeProject` may lack the details
  // that come from the loaded list.
  const activeProject = withLocalDetails(frame.activeProject, state.projects);

  const retry = useLatestCallback(() => retryLoading(state));
  const { adding, isAdding, isDesktopSetupPending } = useAddProjectFlow(state, frame);
  useProjectListCallbacks(state, isAdding, retry, frame);
  useEffect(() => {
    if (!projectRequest) return;
    // Reports the request as handled before acting on it, so that the parent can clear it. If it
    // stayed set, a later change of `adding` would run this effect again and open the dialog a
    // second time.
    onProjectRequestHandled();
    if (projectRequest === 'new') adding.startNewProject();
    else void adding.openExistingFolder();
  }, [adding, projectRequest, onProjectRequestHandled]);

  // Null if no project is open, and undefined as long as the state has no entry for the open
  // project.
  const activeGroup = activeProjectId ? state.projectConversationStates[activeProjectId] : null;
  const { ensureConversationGroupLoaded } = state;
  useEffect(() => {
    // Leaves out groups with an error. A failed load changes the group and so runs this effect
    // again, which could otherwise start one request after another for as long as loading fails.
    if (activeProjectId && !activeGroup?.error) void ensureConversationGroupLoaded(activeProjectId);
  }, [activeProjectId, activeGroup, ensureConversationGroupLoaded]);

  const menus = useSidebarMenus();
  const rows = useChatRowHandlers(frame, menus);
  // The project is held in two places, the sidebar's list and the parent's state. Both must be
  // updated, or a renamed project would show its old name in one of them.
  const replaceProject = useLatestCallback((project: Project) => {
    state.updateLinkedProject(project);
    frame.onProjectUpdated(project);
  });
  const removeRow = useLatestCallback((id: string) => {
    // Starts the animation before the state changes, while the row is still in the document.
    // Without a scroller, the row is removed without an animation.
    if (scroller) animateConversationRemoval(scroller, id);
    state.removeConversationFromSidebar({ id });
  });
  // Removes the row at once when a chat is archived or deleted. If the row disappeared later, the rows below would move
  // while the user may be about to click one of them.
  useEffect(() => onChatLeft(removeRow), [removeRow]);
  // Replaces one method of the state, so that a removal started from a menu takes the same path
  // through `removeRow`, including the animation, as one announced through `onChatLeft`.
  const { menuChat, menuProject, chatActions, headerActions, selectorActions } = useSidebarActions({
    state: { ...state, removeConversationFromSidebar: ({ id }) => removeRow(id) },
    frame,
    openMenu: menus.openMenu,
    activeProject,
    startRename: rows.startRename,
    onProjectUpdated: replaceProject,
  });
  // Used for both renaming and changes of appearance. If `changeProject` returns nothing, the
  // lists keep the project as it was.
  const change = async (project: Project, patch: Parameters<typeof changeProject>[1]) => {
    const changed = await changeProject(project, patch);
    if (changed) replaceProject(changed);
  };

  // Defined here because a row combines state from several hooks. A chat without an entry in
  // `busyMap` or `awaitingMap` counts as idle. The open chat's row is highlighted only on the home
  // page, although its ID can stay set while another page is shown.
  const renderRow = (conversation: Conversation, top: number) => (
    <SidebarConversationRow
      key={conversation.id}
      conversation={conversation}
      projectName={activeProject?.name ?? null}
      isActive={isHome && conversation.id === activeConversationId}
      isBusy={state.busyMap[conversation.id] ?? false}
      awaitsPermission={state.awaitingMap[conversation.id] ?? false}
      isEditing={conversation.id === rows.renamedId}
      isMenuOpen={menus.isOpen('chat', conversation.id)}
      handlers={rows.handlers}
      top={top}
    />
  );
  const beginnings = {
    onStartNewProject: adding.startNewProject,
    onOpenExistingFolder: () => void adding.openExistingFolder(),
  };

  // Selects the chats that the attention tracker below receives. `activeGroup?.conversations` is
  // undefined until the open project's chats have an entry in the state.
  const followed = useVisibleAndRecentlyBusyChats(
    state.pinnedConversations,
    activeGroup?.conversations,
    state.loadedConversations,
    state.busyMap,
  );
  const isWorkspaceEmpty = emptyWorkspaceState(state);
  // An open project is enough to show the workspace while the lists are still loading. Without
  // one, the workspace waits, because it isn't clear yet whether the user has any projects.
  const isUndecided = state.isLoading && !activeProject;
  const hasWorkspace = !isUndecided && !isWorkspaceEmpty;

  return (
    <div className="app-sidebar">
      <AddProjectDialogs addProjectFlow={adding} desktopSetupPending={isDesktopSetupPending} />
      <SidebarActiveIndicator
        conversationId={activeConversationId ?? optimisticChat?.id ?? null}
        isHome={isHome}
      />
      <TooltipProvider delayDuration={180} skipDelayDuration={100} disableHoverableContent={false}>
        <div ref={setScroller} className="sidebar__scroll">
          <SidebarActionList {...beginnings} onOpenSearch={frame.onOpenSearch} />
          {hasWorkspace && (
            <ConversationAttentionTracker
              conversations={followed}
              busyMap={state.busyMap}
              activeId={isHome ? activeConversationId : null}
              userId={userId}
            >
              <ProjectSelectorWorkspace
                {...beginnings}
                projects={state.projects}
                state={state}
                activeProject={activeProject}
                optimisticChat={optimisticChat}
                scroller={scroller}
                menus={menus}
                menuProject={menuProject}
                headerActions={headerActions}
                selectorActions={selectorActions}
                onSelectProject={frame.onSelectProject}
                onOpenProjectTab={frame.onOpenProjectTab}
                onRenameProject={(project, name) => void change(project, { name: name.trim() })}
                onProjectAppearanceChange={change}
                onNewConversation={frame.onNewConversation}
                onRetry={retry}
                renderRow={renderRow}
              />
            </ConversationAttentionTracker>
          )}
        </div>
      </TooltipProvider>
      <ActionMenu
        subject={menus.openMenu?.kind === 'chat' ? menuChat : null}
        anchor={menus.openMenu?.anchor ?? null}
        actions={chatActions}
        placement="bottom-end"
        label="Chat options"
        onClose={menus.closeMenu}
      />
      <SidebarAccountArea
        userId={userId}
        isWorkspaceEmpty={isWorkspaceEmpty}
        isConversationBusy={activeConversationBusy}
        isOnHostDesktop={runsNewChatsOnHostComputer(frame.activeProject)}
        openSettings={frame.onOpenSettings}
      />
    </div>
  );
}
