/*
 * Assembles the window by calling a series of hooks and passing their results down as props. The
 * workspace result feeds the chat state, the publishing help, the side panel and the props of the
 * sidebar and the chat, so it has to be computed before them. Changes travel back up through
 * callbacks: a screen calls `invalidateSidebar` or `accessChanged`, and the refresh keys read here
 * go down again as props. What `App` itself holds is small: three long-lived stores, one pending
 * project request, and a ref for text typed ahead.
 */
import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useRef, useState } from 'react';
import { useProviderConfig } from '../account/use-provider-config';
import type { TypeAheadText } from '../kit/early-input';
import { ProjectInvitationsProvider } from '../projects/invitations/project-invitations-provider';
import { useCloseTabShortcut } from '../rail/use-close-tab-shortcut';
import { subscribeCatalogChannel } from '../services/realtime/catalog-channel';
import { BrowserPages } from './browser-pages';
import { HomePage } from './home-page';
import { AppLayout } from './layout/app-layout';
import { createConfirmationService } from './messages/confirmation';
import { createAppDialogStores } from './overlays';
import { getSelectionForConversation } from './selection/selection';
import { useOpenChatProjectAndTabs } from './selection/use-workspace';
import { SidePanelControls } from './top-bar/side-panel-controls';
import { createUpdateStatusStore } from './updates/update-status';
import { useAppShortcuts } from './use-app-shortcuts';
import { useChatPageProps } from './use-chat-props';
import { useFindInChat } from './use-find-in-chat';
import { useCurrentChatState } from './use-open-chat-state';
import { usePublishFailureActions } from './use-publish-help';
import { useRefreshSidebarAndCollaborators } from './use-refresh-keys';
import { useScreenViewTracking } from './use-screen-views';
import { useSettingsNavigation } from './use-settings';
import { useSidePanel } from './use-side-panel';
import { useSidebarProps } from './use-sidebar-props';
import { useUpdateVoiceInputAvailability } from './use-voice-input-offer';

/** The window of a signed-in user. Stores what is currently selected, and passes each screen its properties. */
export function App() {
  const client = useQueryClient();
  // The effect returns what the subscription returns, so React ends it on unmount, or before
  // subscribing again if the client changes.
  useEffect(() => subscribeCatalogChannel(client), [client]);
  // The factory itself is passed, not its result, so React calls it only for the initial state.
  // The same holds for the next two lines. Writing `createConfirmationService()` here would build
  // and discard an object on every later render.
  const [confirmation] = useState(createConfirmationService);
  const [overlays] = useState(createAppDialogStores);
  const [updates] = useState(createUpdateStatusStore);
  useEffect(() => updates.follow(), [updates]);
  // Publishes to a store instead of setting state here. `AppLayout` hands the same store to the
  // search dialog, and the shortcuts below read its current value through `getSnapshot`.
  const openSearch = () => overlays.search.publish(true);
  // Takes the two keys out under shorter names, so that `refresh` holds just the remaining members
  // and can be passed on as a whole.
  const {
    sidebarRefreshKey: sidebarKey,
    collaboratorRefreshKey: collaboratorKey,
    ...refresh
  } = useRefreshSidebarAndCollaborators();
  const { invalidateSidebar, accessChanged } = refresh;

  const workspace = useOpenChatProjectAndTabs(confirmation, refresh);
  const { owner, selection, actions, activeProject, known, hasNowhereToChat } = workspace;
  const { tabs, activeTabId, isReadingTabs, tabsOwner } = workspace.tabs;
  const chat = useCurrentChatState(workspace);
  const providers = useProviderConfig();
  // `openSettings` is split off because several other screens need it, while the rest is spread
  // into the properties of the settings page.
  const { openSettings, ...settings } = useSettingsNavigation(owner);
  const publishHelp = usePublishFailureActions(workspace, openSettings, invalidateSidebar);
  const panel = useSidePanel(
    workspace,
    chat.latestUserText,
    providers.availableProviders,
    confirmation,
    publishHelp,
  );
  const find = useFindInChat(selection.project?.id ?? null);
  // A ref and not state, because writing it must not render anything. The search dialog's callback
  // fills it, and the chat page receives the ref itself.
  const typeAheadText = useRef<TypeAheadText | null>(null);
  const isHome = selection.page === 'home';
  useScreenViewTracking(selection);
  useUpdateVoiceInputAvailability();

  // Links the landing page for a first project to the sidebar. `AppLayout` gets the setter only if
  // there is nowhere to chat and the workspace is known to be empty; otherwise it gets null and
  // shows the chat page. The sidebar receives the value as `projectRequest`.
  const [projectRequest, setProjectRequest] = useState<'new' | 'import' | null>(null);
  const shared = { workspace, chat, panel, invalidateSidebar };
  const sidebarProps = useSidebarProps({
    ...shared,
    sidebarRefreshKey: sidebarKey,
    projectRequest,
    // Resetting to null lets the same request be made again. If the state stayed at 'new', setting
    // 'new' a second time would be no change, and React would pass nothing new to the sidebar.
    onProjectRequestHandled: () => setProjectRequest(null),
    onOpenSearch: openSearch,
    onOpenSettings: openSettings,
    onShareProject: overlays.sharedProject.publish,
    confirm: confirmation.confirm,
  });
  const chatProps = useChatPageProps({
    ...shared,
    providers,
    findViewportChannel: find.viewportChannel,
    onNavigateToSettings: openSettings,
  });

  // Spreading `false` adds no property, so the `f` entry exists only on the home page. Elsewhere
  // this map leaves that key unbound.
  useAppShortcuts(
    {
      g: openSearch,
      n: panel.startConversation,
      ',': () => openSettings(),
      ...(isHome && { f: find.openFindBar }),
    },
    // Pauses the shortcuts while the search dialog is open, because the dialog handles all keys itself.
    { isPaused: overlays.search.getSnapshot },
  );
  useCloseTabShortcut({
    enabled: isHome,
    activeWorkspaceTabId: activeTabId,
    closeWorkspaceTab: tabsOwner.closeTab,
    panel: panel.tabs,
  });

  // `BrowserPages` wraps the whole layout, so changing the page doesn't unmount it. Leaving the
  // home page only turns `isShown` to false.
  return (
    <ProjectInvitationsProvider onAccepted={invalidateSidebar}>
      <BrowserPages browser={panel.tabs.browser} isShown={isHome}>
        <AppLayout
          activePage={selection.page}
          chatSession={selection.sessionKey}
          collaboratorRefreshKey={collaboratorKey}
          confirmation={confirmation}
          historyControls={workspace.historyControls}
          overlays={overlays}
          updates={updates}
          searchProps={{
            // The text is stored before the chat is selected, so it is already in the ref when the
            // selection renders the next page. Each selection overwrites what an earlier one may
            // have left.
            onSelectConversation(chat, typed) {
              typeAheadText.current = typed;
              panel.selectConversation(chat);
            },
            onSelectProject: tabsOwner.selectProjectInActiveTab,
            onNewConversation: panel.startConversation,
            onOpenSettings: openSettings,
          }}
          onAccessChanged={accessChanged}
          isPanelFullscreen={panel.isFullscreen}
          onBeginFirstProject={
            hasNowhereToChat && known.isWorkspaceEmpty ? setProjectRequest : null
          }
          sidebarProps={sidebarProps}
          isReadingTabs={isReadingTabs}
          tabsProps={{
            workspaceTabs: tabs,
            activeWorkspaceTabId: activeTabId,
            onSelectWorkspaceTab: tabsOwner.selectTab,
            onCloseWorkspaceTab: tabsOwner.closeTab,
            onCreateWorkspaceTab: tabsOwner.openProjectTab,
            onReorderWorkspaceTabs: tabsOwner.reorderTabs,
          }}
          topBarProps={{
            ...chat.title,
            conversation: workspace.conversation,
            onNewConversation: panel.startConversation,
            // `void` drops the result, so the top bar neither receives it nor waits for the
            // renaming.
            onRenameSubmit: (title) => void actions.renameActiveConversation(title),
            onArchiveConversation: actions.archiveActiveConversation,
            onUnarchiveConversation: () => void actions.unarchiveActiveConversation(),
            onDeleteConversation: () => void actions.deleteActiveConversation(),
            onOpenSearch: find.openFindBar,
            shareProps: { project: activeProject, onMutated: accessChanged },
            publishing: panel.publishing,
            trailingSlot: !hasNowhereToChat && (
              <SidePanelControls
                panelStore={panel.rail}
                backgroundWork={panel.background}
                projectSurface={workspace.projectSurface}
              />
            ),
          }}
          settingsProps={{
            ...settings,
            availableProviders: providers.availableProviders,
            haveProvidersFailed: providers.haveProvidersFailed,
            readiness: providers.readiness,
            onCredentialStateChanged: providers.refreshCredentialState,
            onConversationsChanged: invalidateSidebar,
          }}
          inviteJoinProps={{
            token: selection.inviteToken ?? '',
            // The updater form starts from the selection at the time of joining, not from the one
            // this render captured. The sidebar is refreshed afterwards, since the user now has a
            // chat it may not list yet.
            onJoined(id) {
              owner.applyChange((current) => getSelectionForConversation(current, id));
              invalidateSidebar();
            },
          }}
          home={(header) => (
            <HomePage
              header={header}
              findBarProps={find.findBarProps}
              panelProps={panel.layout}
              focusRequest={panel.focusRequest}
              typeAheadText={typeAheadText}
              retryProjects={hasNowhereToChat ? known.retryProjects : null}
              chatProps={chatProps}
            />
          )}
        />
      </BrowserPages>
    </ProjectInvitationsProvider>
  );
}
