import { type ReactNode, use, useState } from 'react';
import { PermissionPromptOverlay } from '../../chat/permissions/permission-prompt-overlay';
import { Toaster } from '../../kit';
import { useRestorePreviousFocusWhenDone } from '../../kit/use-return-focus-after';
import { AgentsPage } from '../../personas/agents-page';
import { FirstProjectLanding } from '../../projects/first-project-landing';
import type { AppRoute } from '../../services/navigation/app-route';
import type { HistoryControls } from '../../services/navigation/route-history';
import { CollaboratorRefreshKeyContext } from '../../services/placement/use-conversation-roster';
import type { SettingsPageProps } from '../../settings/settings-page-props';
import { AppSidebar } from '../../sidebar/app-sidebar';
import type { AppSidebarProps } from '../../sidebar/app-sidebar-props';
import { InviteJoinPage, type InviteJoinPageProps } from '../../sign-in/invite-page';
import { LazySettingsPage } from '../loaded-settings-page';
import { ActionSnackbar } from '../messages/action-snackbar';
import { PendingConfirmationDialog } from '../messages/confirm-request-dialog';
import type { ConfirmationService } from '../messages/confirmation';
import { ProjectFolderUpdateNotices } from '../messages/merged-work-notices';
import { WindowAlerts } from '../messages/window-alerts';
import {
  type createAppDialogStores,
  NotificationsDrawerContainer,
  SearchOverlay,
  type SearchOverlayProps,
  ShareProjectModalContainer,
} from '../overlays';
import { AppTopBar, type AppTopBarProps } from '../top-bar/app-top-bar';
import { WorkspaceTabStrip, type WorkspaceTabStripProps } from '../top-bar/workspace-tab-strip';
import { UpdatePill } from '../updates/update-pill';
import type { UpdateStatusStore } from '../updates/update-status';
import { useClearTextSelectionOnClick } from '../use-clear-text-selection';
import {
  AppShellLayout,
  type SidebarVisibility,
  SidebarVisibilityContext,
} from './app-shell-layout';
import { KeepMountedPage, Pausable } from './persistent-page';
import { WindowControls } from './window-controls';

export interface AppLayoutProps {
  activePage: AppRoute['page'];
  /** Identifies the chat page. A new key creates a new page. */
  chatSession: string;
  collaboratorRefreshKey: number;
  confirmation: ConfirmationService;
  historyControls: HistoryControls;
  overlays: ReturnType<typeof createAppDialogStores>;
  updates: UpdateStatusStore;
  searchProps: Omit<SearchOverlayProps, 'isOpen'>;
  /** Must be called when the user has changed who can access a chat or project. */
  onAccessChanged(): void;
  /** Starts creating or importing the user's first project. Null if the user already has a project or an open chat. */
  onBeginFirstProject: ((beginning: 'new' | 'import') => void) | null;
  /** Whether the side panel covers the chat and the bar above it. */
  isPanelFullscreen: boolean;
  sidebarProps: AppSidebarProps;
  tabsProps: WorkspaceTabStripProps;
  /** Whether the project tabs are still loading. Until they are loaded, the tab bar is shown without them. */
  isReadingTabs: boolean;
  topBarProps: Omit<AppTopBarProps, 'leadingSlot'>;
  inviteJoinProps: InviteJoinPageProps;
  settingsProps: Omit<SettingsPageProps, 'navigationPlace'>;
  /** Renders the chat page with the given bar above it. */
  home(header: ReactNode): ReactNode;
}

/**
 * Decides which hidden pages stay mounted. While the user is in the settings, the open chat stays mounted. While any
 * other page is shown, a new chat stays mounted, because its unsent first prompt isn't stored anywhere else.
 */
function useKeptPages(activePage: AppRoute['page'], session: string) {
  const isSettings = activePage === 'settings';
  const isHome = activePage === 'home';
  const [known, setKnown] = useState({ sidebar: !isSettings, home: isHome, session });
  const sidebar = known.sidebar || !isSettings;
  const home = isHome || (known.home && (isSettings || known.session === session));
  if (sidebar !== known.sidebar || home !== known.home || session !== known.session) {
    setKnown({ sidebar, home, session });
  }
  return { isSettings, isHome, kept: { sidebar, home } };
}

/** Renders its children only while the sidebar is collapsed. */
function WhenSidebarCollapsed({ children }: { children(shell: SidebarVisibility): ReactNode }) {
  const shell = use(SidebarVisibilityContext);
  return shell?.collapsed && children(shell);
}

/** Arranges the window's screens, with the dialogs and notifications above them. */
export function AppLayout({
  activePage,
  chatSession,
  collaboratorRefreshKey,
  confirmation,
  historyControls,
  overlays,
  updates,
  searchProps,
  onAccessChanged,
  onBeginFirstProject,
  isPanelFullscreen,
  sidebarProps,
  tabsProps,
  isReadingTabs,
  topBarProps,
  inviteJoinProps,
  settingsProps,
  home,
}: AppLayoutProps) {
  const { isSettings, isHome, kept } = useKeptPages(activePage, chatSession);
  useRestorePreviousFocusWhenDone(!isHome);
  useClearTextSelectionOnClick();
  const [navigationPlace, setNavigationPlace] = useState<HTMLElement | null>(null);
  const hasTabs = isReadingTabs || tabsProps.workspaceTabs.length > 0;
  const isBeginning = kept.home && onBeginFirstProject !== null;
  const isChatCovered = isHome && isPanelFullscreen;
  const cluster = (shell: SidebarVisibility) => (
    <WindowControls
      shell={shell}
      historyControls={historyControls}
      update={<UpdatePill updates={updates} />}
      notifications={<NotificationsDrawerContainer isOpen={overlays.notifications} />}
    />
  );

  return (
    <CollaboratorRefreshKeyContext value={collaboratorRefreshKey}>
      <AppShellLayout
        sidebarAlwaysVisible={isSettings}
        sidebarHeader={(shell) => !shell.collapsed && cluster(shell)}
        sidebar={
          <>
            {kept.sidebar && (
              <KeepMountedPage isShown={!isSettings}>
                <Pausable isPaused={isSettings}>
                  <AppSidebar {...sidebarProps} />
                </Pausable>
              </KeepMountedPage>
            )}
            {isSettings && <div ref={setNavigationPlace} className="settings-sidebar" />}
          </>
        }
        topBar={(shell) =>
          !isSettings &&
          (hasTabs || (shell.collapsed && (isBeginning || isChatCovered))) && (
            <>
              {shell.collapsed && cluster(shell)}
              {hasTabs && <WorkspaceTabStrip {...tabsProps} />}
            </>
          )
        }
      >
        {kept.home && (
          <KeepMountedPage isShown={isHome}>
            {isBeginning ? (
              <FirstProjectLanding
                onCreateProject={() => onBeginFirstProject('new')}
                onImportProject={() => onBeginFirstProject('import')}
              />
            ) : (
              home(
                <AppTopBar
                  {...topBarProps}
                  leadingSlot={
                    !hasTabs &&
                    !isChatCovered && <WhenSidebarCollapsed>{cluster}</WhenSidebarCollapsed>
                  }
                />,
              )
            )}
          </KeepMountedPage>
        )}
        {activePage === 'agents' && <AgentsPage />}
        {activePage === 'invite' && <InviteJoinPage {...inviteJoinProps} />}
        {isSettings && <LazySettingsPage {...settingsProps} navigationPlace={navigationPlace} />}
      </AppShellLayout>
      {!isHome && <PermissionPromptOverlay activeConversationId={null} />}
      <SearchOverlay {...searchProps} isOpen={overlays.search} />
      <ShareProjectModalContainer project={overlays.sharedProject} onMutated={onAccessChanged} />
      <PendingConfirmationDialog confirmation={confirmation} />
      <WindowAlerts />
      <Toaster position="bottom-right" />
      <ActionSnackbar />
      <ProjectFolderUpdateNotices />
    </CollaboratorRefreshKeyContext>
  );
}
