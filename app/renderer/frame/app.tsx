import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useState, useSyncExternalStore } from 'react';
import { useProviderConfig } from '../account/use-provider-config';
import { useConversationMetadata } from '../conversation/records/use-conversation-metadata';
import { NotificationsDrawer } from '../projects/invitations/notifications-drawer';
import { useProjectInvitations } from '../projects/invitations/use-project-invitations';
import { useCloseTabShortcut } from '../rail/use-close-tab-shortcut';
import { useWorkspaceSurfaces } from '../rail/use-workspace-surfaces';
import type { LatestUserTurn, OptimisticChat } from '../regions';
import type { Conversation } from '../services/cloud/conversations/conversation';
import type { Project } from '../services/cloud/projects/project';
import { isDraftSessionKey } from '../services/navigation/chat-session-key';
import { writeProjectQuery } from '../services/placement/project-query';
import { subscribeCatalogChannel } from '../services/realtime/catalog-channel';
import { useAuth } from '../services/session/auth-provider';
import { showAlert } from '../services/show-alert';
import { createSnapshotStore } from '../services/snapshot-store';
import { HomePage } from './home-page';
import { AppLayout } from './layout/app-layout';
import { createConfirmation } from './messages/confirmation';
import { regions } from './region-components';
import { followProject, openConversation, type Selection } from './selection/selection';
import { useAccessReconciliation } from './selection/use-access-reconciliation';
import { useActiveProjectSurface } from './selection/use-active-project-surface';
import { useAppRouting } from './selection/use-app-routing';
import { useConversationActions } from './selection/use-conversation-actions';
import { useWorkspaceTabs } from './selection/use-workspace-tabs';
import { SidePanelControls } from './top-bar/side-panel-controls';
import { useAppShortcuts } from './use-app-shortcuts';
import { useFindInChat } from './use-find-in-chat';
import { useHeldKickoff } from './use-held-kickoff';
import { useKnownProjects } from './use-known-projects';
import { useProjectCreation } from './use-project-creation';
import { useSettings } from './use-settings';
import { useSidebarRefresh } from './use-sidebar-refresh';

const usePrefetchConversation = regions.usePrefetchConversation ?? (() => null);

/** A chat that has no title yet is called after its first prompt. */
export function chatTitle(
  { conversationId, sessionKey }: Selection,
  conversation: Conversation | null,
  latestTurn: LatestUserTurn | null,
): { conversationTitle: string; isConversationTitleTemporary: boolean } {
  if (conversation?.title) {
    return { conversationTitle: conversation.title, isConversationTitleTemporary: false };
  }
  const prompted = latestTurn?.chatSessionKey === sessionKey ? latestTurn.title : null;
  if (prompted) return { conversationTitle: prompted, isConversationTitleTemporary: true };
  const isLoading = conversationId !== null && !conversation;
  return { conversationTitle: isLoading ? '' : 'New chat', isConversationTitleTemporary: false };
}

/** A chat that is being started, once it has a name. */
function optimisticChat(
  { sessionKey }: Selection,
  latestTurn: LatestUserTurn | null,
): OptimisticChat | null {
  if (latestTurn?.chatSessionKey !== sessionKey || !isDraftSessionKey(sessionKey)) return null;
  const { conversationId, projectId, title } = latestTurn;
  return title
    ? { id: conversationId ?? `draft:${sessionKey}`, conversationId, projectId, title }
    : null;
}

/** The window of a signed-in user: holds where they are, and gives each screen what it needs. */
export function App() {
  const client = useQueryClient();
  const { user } = useAuth();
  const userId = user?.id ?? null;
  useEffect(() => subscribeCatalogChannel(client), [client]);
  const [confirmation] = useState(createConfirmation);
  const [latestTurnChannel] = useState(() => createSnapshotStore<LatestUserTurn | null>(null));
  const latestTurn = useSyncExternalStore(
    latestTurnChannel.subscribe,
    latestTurnChannel.getSnapshot,
  );
  const [isConversationBusy, setIsConversationBusy] = useState(false);
  const { refreshKey, invalidateSidebar } = useSidebarRefresh();
  const [collaboratorRefreshKey, setCollaboratorRefreshKey] = useState(0);

  const routing = useAppRouting(userId);
  const { owner, selection, historyControls } = routing;
  const { conversationId } = selection;
  const actions = useConversationActions(owner, {
    confirm: confirmation.confirm,
    alert: showAlert,
    invalidateSidebar,
  });
  const metadata = useConversationMetadata(conversationId);
  const surface = useActiveProjectSurface(selection, metadata.conversation);
  const { activeProject, loadedActiveConversation: conversation } = surface;
  const { tabs, activeTabId, tabsOwner } = useWorkspaceTabs(routing, actions, conversation);

  const { projects, isWorkspaceEmpty, retryProjects, reports } = useKnownProjects();
  const [projectRequest, setProjectRequest] = useState<'new' | 'import' | null>(null);
  const createProject = useProjectCreation(owner, tabsOwner, actions, invalidateSidebar);
  const [shareTarget, setShareTarget] = useState<Project | null>(null);
  const invitations = useProjectInvitations(invalidateSidebar);
  const [isNotificationsOpen, setIsNotificationsOpen] = useState(() =>
    new URLSearchParams(window.location.search).has('projectInvitations'),
  );
  const [isSearchOpen, setIsSearchOpen] = useState(false);
  const refreshCollaborators = () => setCollaboratorRefreshKey((key) => key + 1);
  useAccessReconciliation(
    owner,
    { invalidateSidebar, refreshCollaborators },
    { userId, conversationId, metadata, availableProjects: projects },
  );

  useEffect(() => {
    if (activeProject && activeProject.id === conversation?.project_id) {
      owner.take((current) => followProject(current, activeProject));
    }
  }, [owner, activeProject, conversation?.project_id]);

  const providerConfig = useProviderConfig();
  const { availableProviders, providersLoaded, refreshCredentialState } = providerConfig;
  const { openSettings, ...settings } = useSettings(owner);
  const prefetchConversation = usePrefetchConversation();
  const { viewportChannel, findBarProps, openFindBar } = useFindInChat(
    selection.project?.id ?? null,
  );
  const isHome = selection.page === 'home';
  const workspace = useWorkspaceSurfaces({
    projectSurface: surface.projectSurface,
    selectedProjectId: selection.project?.id ?? null,
    conversationId,
    chatSessionKey: selection.sessionKey,
    conversation,
    isShown: isHome,
  });
  // Whoever asks for a chat wants to see it, also the one that the panel covers.
  const selectConversation = (chat: Conversation) => {
    workspace.rail.setFullscreen(false);
    actions.selectConversation(chat);
  };
  const startConversationIn = (project: Project | null) => {
    workspace.rail.setFullscreen(false);
    actions.startConversation(project);
  };
  const startConversation = () => startConversationIn(activeProject);
  const isPanelFullscreen = useSyncExternalStore(workspace.rail.subscribe, () => {
    const { isFullscreen, rail } = workspace.rail.getView();
    return isFullscreen && !rail.allCollapsed;
  });
  const [changesOf, setChangesOf] = useState<string | null>(null);
  const { openTab } = workspace.rail;
  useEffect(() => {
    if (!changesOf || changesOf !== conversationId) return;
    openTab('changes');
    setChangesOf(null);
  }, [changesOf, conversationId, openTab]);
  // The search has the keyboard to itself.
  useAppShortcuts(
    isSearchOpen
      ? {}
      : {
          g: () => setIsSearchOpen(true),
          n: startConversation,
          ',': () => openSettings(),
          ...(regions.FindInChatBar && isHome && { f: openFindBar }),
        },
  );

  useCloseTabShortcut({
    enabled: isHome,
    activeWorkspaceTabId: activeTabId,
    closeWorkspaceTab: tabsOwner.closeTab,
    rail: workspace.rail,
  });

  const accessChanged = () => {
    invalidateSidebar();
    refreshCollaborators();
  };
  const projectUpdated = (project: Project) => {
    tabsOwner.updateProject(project);
    void writeProjectQuery(client, project);
    if (owner.current.project?.id === project.id) {
      owner.take((current) => followProject(current, project));
    }
  };
  const hasNowhereToChat = !conversationId && !activeProject;
  const kickoff = useHeldKickoff(conversationId);

  return (
    <AppLayout
      activePage={selection.page}
      collaboratorRefreshKey={collaboratorRefreshKey}
      confirmation={confirmation}
      historyControls={historyControls}
      notifications={
        <NotificationsDrawer
          invitations={invitations}
          accountEmail={user?.primary_email ?? null}
          open={isNotificationsOpen}
          onOpenChange={setIsNotificationsOpen}
        />
      }
      searchProps={{
        open: isSearchOpen,
        onClose: () => setIsSearchOpen(false),
        onSelectConversation: selectConversation,
        onSelectProject: tabsOwner.selectProjectInActiveTab,
        onNewConversation: startConversation,
        onOpenSettings: openSettings,
      }}
      shareProps={{
        project: shareTarget,
        onClose: () => setShareTarget(null),
        onMutated: accessChanged,
      }}
      isPanelFullscreen={isPanelFullscreen}
      onBeginFirstProject={hasNowhereToChat && isWorkspaceEmpty ? setProjectRequest : null}
      sidebarProps={{
        activePage: selection.page === 'agents' ? 'agents' : 'home',
        activeConversationId: conversationId,
        activeConversationBusy: isConversationBusy,
        activeProject: selection.project,
        optimisticChat: optimisticChat(selection, latestTurn),
        sidebarRefreshKey: refreshKey,
        onSelectConversation: selectConversation,
        onPrefetchConversation: (id) =>
          prefetchConversation?.(id, () => owner.current.conversationId),
        onOpenConversationChanges(chat) {
          setChangesOf(chat.id);
          selectConversation(chat);
        },
        onNewConversation: startConversationIn,
        onDeleteConversation: actions.dropConversation,
        onSelectProject: (project) =>
          project ? tabsOwner.selectProjectInActiveTab(project) : actions.selectProject(null),
        onOpenProjectTab: tabsOwner.openProjectTab,
        onShareProject: setShareTarget,
        onOpenSettings: openSettings,
        onProjectUpdated: projectUpdated,
        onCreateProject: createProject,
        projectRequest,
        onProjectRequestHandled: () => setProjectRequest(null),
        projectInvitations: invitations,
        confirm: confirmation.confirm,
        onOpenSearch: () => setIsSearchOpen(true),
        ...reports,
      }}
      tabsProps={{
        workspaceTabs: tabs,
        activeWorkspaceTabId: activeTabId,
        onSelectWorkspaceTab: tabsOwner.selectTab,
        onCloseWorkspaceTab: tabsOwner.closeTab,
        onCreateWorkspaceTab: tabsOwner.openProjectTab,
        onReorderWorkspaceTabs: tabsOwner.reorderTabs,
      }}
      topBarProps={{
        ...chatTitle(selection, conversation, latestTurn),
        conversation,
        onNewConversation: startConversation,
        onRenameSubmit: (title) => void actions.renameActiveConversation(title),
        onArchiveConversation: () => void actions.archiveActiveConversation(),
        onDeleteConversation: () => void actions.deleteActiveConversation(),
        onOpenSearch: regions.FindInChatBar ? openFindBar : undefined,
        shareProps: { project: activeProject, onMutated: accessChanged },
        trailingSlot: !hasNowhereToChat && (
          <SidePanelControls rail={workspace.rail} surface={surface.projectSurface} />
        ),
      }}
      settingsProps={{
        ...settings,
        availableProviders,
        readiness: providerConfig.readiness,
        onProvidersChanged(providers) {
          providerConfig.setAvailableProviders(providers);
          void refreshCredentialState();
        },
        onCredentialStateChanged: refreshCredentialState,
        onConversationsChanged: invalidateSidebar,
      }}
      inviteJoinProps={{
        token: selection.inviteToken ?? '',
        onJoined: (id) => {
          owner.take((current) => openConversation(current, id));
          invalidateSidebar();
        },
      }}
      home={(header) => (
        <HomePage
          header={header}
          findBarProps={findBarProps}
          panelProps={workspace.layout}
          retryProjects={hasNowhereToChat ? retryProjects : null}
          chatProps={
            hasNowhereToChat
              ? null
              : {
                  chatSessionKey: selection.sessionKey,
                  conversationId,
                  isOnScreen: selection.page !== 'settings',
                  activeProject,
                  checkoutBindingId: activeProject?.checkout_binding_id ?? null,
                  projectSurface: surface.projectSurface,
                  isProjectFetching: surface.isProjectFetching,
                  retryProjectLoad: surface.retryProjectLoad,
                  availableProviders,
                  providersLoaded,
                  latestUserTurnChannel: latestTurnChannel,
                  findViewportChannel: viewportChannel,
                  chatReachChannel: workspace.chatReachChannel,
                  fileViewer: workspace.files,
                  onConversationCreated: (created) =>
                    actions.conversationCreated(created, selection.sessionKey),
                  onConversationUpdated: invalidateSidebar,
                  onProjectUpdated: projectUpdated,
                  onNewConversation: startConversation,
                  onNavigateToSettings: openSettings,
                  onBusyChange: setIsConversationBusy,
                  ...kickoff,
                }
          }
        />
      )}
    />
  );
}
