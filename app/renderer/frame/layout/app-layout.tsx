import { type ReactNode, use, useState } from 'react';
import { PermissionPromptOverlay } from '../../chat/permissions/permission-prompt-overlay';
import { Toaster } from '../../kit';
import { useFocusAfter } from '../../kit/use-focus-after';
import { AgentsPage } from '../../personas/agents-page';
import { FirstProjectLanding } from '../../projects/first-project-landing';
import type { AppRoute } from '../../services/navigation/app-route';
import type { HistoryControls } from '../../services/navigation/route-history';
import { CollaboratorRefreshKeyContext } from '../../services/placement/use-conversation-roster';
import type { SettingsPageProps } from '../../settings/settings-page-props';
import { AppSidebar } from '../../sidebar/app-sidebar';
import type { AppSidebarProps } from '../../sidebar/app-sidebar-props';
import { InviteJoinPage, type InviteJoinPageProps } from '../../sign-in/invite-page';
import { LoadedSettingsPage } from '../loaded-settings-page';
import { ActionSnackbar } from '../messages/action-snackbar';
import { ConfirmRequestDialog } from '../messages/confirm-request-dialog';
import type { Confirmation } from '../messages/confirmation';
import { MergedWorkNotices } from '../messages/merged-work-notices';
import { WindowAlerts } from '../messages/window-alerts';
import {
  type createOverlays,
  Notifications,
  SearchOverlay,
  type SearchOverlayProps,
  SharingOverlay,
} from '../overlays';
import { AppTopBar, type AppTopBarProps } from '../top-bar/app-top-bar';
import { WorkspaceTabStrip, type WorkspaceTabStripProps } from '../top-bar/workspace-tab-strip';
import { UpdatePill } from '../updates/update-pill';
import type { UpdateStatusOwner } from '../updates/update-status';
import { useSelectionEnd } from '../use-selection-end';
import { AppShellLayout, type ShellContext, ShellState } from './app-shell-layout';
import { ChromeCluster } from './chrome-cluster';
import { KeptPage, Pausable } from './kept-page';

export interface AppLayoutProps {
  activePage: AppRoute['page'];
  /** Names the chat that the home page shows. */
  chatSession: string;
  collaboratorRefreshKey: number;
  confirmation: Confirmation;
  historyControls: HistoryControls;
  overlays: ReturnType<typeof createOverlays>;
  updates: UpdateStatusOwner;
  searchProps: Omit<SearchOverlayProps, 'isOpen'>;
  /** Others see more, or less, than before. */
  onAccessChanged(): void;
  /** Given to a user without a project: the home page then offers the first one. */
  onBeginFirstProject: ((beginning: 'new' | 'import') => void) | null;
  /** The panel beside the chat covers it, with the bar above it. */
  isPanelFullscreen: boolean;
  sidebarProps: AppSidebarProps;
  tabsProps: WorkspaceTabStripProps;
  /** Some were open before: their row is there before them. */
  isReadingTabs: boolean;
  topBarProps: Omit<AppTopBarProps, 'leadingSlot'>;
  inviteJoinProps: InviteJoinPageProps;
  settingsProps: Omit<SettingsPageProps, 'navigationPlace'>;
  /** The chat page gets the bar that stands above it. */
  home(header: ReactNode): ReactNode;
}

/**
 * What is kept behind another page: nothing that the user has not come from. Only the settings keep every
 * chat open. A new one stays behind all pages: nothing else knows of its first prompt until that has left.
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

/** What stands in the sidebar's header, as long as the sidebar is folded away. */
function WhileFolded({ children }: { children(shell: ShellContext): ReactNode }) {
  const shell = use(ShellState);
  return shell?.collapsed && children(shell);
}

/** Puts the window's screens into their places, and over them what any of them may have to say. */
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
  useFocusAfter(!isHome);
  useSelectionEnd();
  const [navigationPlace, setNavigationPlace] = useState<HTMLElement | null>(null);
  const hasTabs = isReadingTabs || tabsProps.workspaceTabs.length > 0;
  const isBeginning = kept.home && onBeginFirstProject !== null;
  const isChatCovered = isHome && isPanelFullscreen;
  const cluster = (shell: ShellContext) => (
    <ChromeCluster
      shell={shell}
      historyControls={historyControls}
      update={<UpdatePill updates={updates} />}
      notifications={<Notifications isOpen={overlays.notifications} />}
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
              <KeptPage isShown={!isSettings}>
                <Pausable isPaused={isSettings}>
                  <AppSidebar {...sidebarProps} />
                </Pausable>
              </KeptPage>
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
          <KeptPage isShown={isHome}>
            {isBeginning ? (
              <FirstProjectLanding
                onCreateProject={() => onBeginFirstProject('new')}
                onImportProject={() => onBeginFirstProject('import')}
              />
            ) : (
              home(
                <AppTopBar
                  {...topBarProps}
                  leadingSlot={!hasTabs && !isChatCovered && <WhileFolded>{cluster}</WhileFolded>}
                />,
              )
            )}
          </KeptPage>
        )}
        {activePage === 'agents' && <AgentsPage />}
        {activePage === 'invite' && <InviteJoinPage {...inviteJoinProps} />}
        {isSettings && <LoadedSettingsPage {...settingsProps} navigationPlace={navigationPlace} />}
      </AppShellLayout>
      {!isHome && <PermissionPromptOverlay activeConversationId={null} />}
      <SearchOverlay {...searchProps} isOpen={overlays.search} />
      <SharingOverlay project={overlays.sharedProject} onMutated={onAccessChanged} />
      <ConfirmRequestDialog confirmation={confirmation} />
      <WindowAlerts />
      <Toaster position="bottom-right" />
      <ActionSnackbar />
      <MergedWorkNotices />
    </CollaboratorRefreshKeyContext>
  );
}
