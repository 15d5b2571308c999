import type { ReactNode } from 'react';
import { Toaster } from '../../kit';
import type { AppSidebarProps } from '../../regions';
import type { AppRoute } from '../../services/navigation/app-route';
import type { HistoryControls } from '../../services/navigation/route-history';
import { CollaboratorRefreshKeyContext } from '../../services/placement/use-conversation-roster';
import { FirstProjectLanding } from '../../sidebar/projects/first-project-landing';
import {
  ShareProjectModal,
  type ShareProjectModalProps,
} from '../../sidebar/sharing/share-project-modal';
import { InviteJoinPage, type InviteJoinPageProps } from '../../sign-in/invite-page';
import { ActionSnackbar } from '../messages/action-snackbar';
import { ConfirmRequestDialog } from '../messages/confirm-request-dialog';
import type { Confirmation } from '../messages/confirmation';
import { WindowAlerts } from '../messages/window-alerts';
import { regions } from '../region-components';
import { AppTopBar, type AppTopBarProps } from '../top-bar/app-top-bar';
import { WorkspaceTabStrip, type WorkspaceTabStripProps } from '../top-bar/workspace-tab-strip';
import { AppShellLayout, type ShellContext } from './app-shell-layout';
import { ChromeCluster } from './chrome-cluster';

export interface AppLayoutProps {
  activePage: AppRoute['page'];
  collaboratorRefreshKey: number;
  confirmation: Confirmation;
  historyControls: HistoryControls;
  notifications: ReactNode;
  shareProps: ShareProjectModalProps;
  /** Given to a user without a project: the home page then offers the first one. */
  onBeginFirstProject: ((beginning: 'new' | 'import') => void) | null;
  sidebarProps: AppSidebarProps;
  tabsProps: WorkspaceTabStripProps;
  topBarProps: Omit<AppTopBarProps, 'leadingSlot'>;
  inviteJoinProps: InviteJoinPageProps;
  /** The chat page gets the bar that stands above it. */
  home(header: ReactNode): ReactNode;
}

/** Puts the window's screens into their places, and over them what any of them may have to say. */
export function AppLayout({
  activePage,
  collaboratorRefreshKey,
  confirmation,
  historyControls,
  notifications,
  shareProps,
  onBeginFirstProject,
  sidebarProps,
  tabsProps,
  topBarProps,
  inviteJoinProps,
  home,
}: AppLayoutProps) {
  const { AppSidebar, PermissionPromptOverlay } = regions;
  const isHome = activePage !== 'invite';
  const hasTabs = tabsProps.workspaceTabs.length > 0;
  const isBeginning = isHome && onBeginFirstProject !== null;
  const cluster = (shell: ShellContext) => (
    <ChromeCluster shell={shell} historyControls={historyControls} notifications={notifications} />
  );

  return (
    <CollaboratorRefreshKeyContext value={collaboratorRefreshKey}>
      <AppShellLayout
        sidebarHeader={(shell) => !shell.collapsed && cluster(shell)}
        sidebar={AppSidebar && <AppSidebar {...sidebarProps} />}
        topBar={(shell) =>
          (hasTabs || (isBeginning && shell.collapsed)) && (
            <>
              {shell.collapsed && cluster(shell)}
              {hasTabs && <WorkspaceTabStrip {...tabsProps} />}
            </>
          )
        }
      >
        {(shell) =>
          isBeginning ? (
            <FirstProjectLanding
              onCreateProject={() => onBeginFirstProject('new')}
              onImportProject={() => onBeginFirstProject('import')}
            />
          ) : isHome ? (
            home(
              <AppTopBar
                {...topBarProps}
                leadingSlot={shell.collapsed && !hasTabs && cluster(shell)}
              />,
            )
          ) : (
            <InviteJoinPage {...inviteJoinProps} />
          )
        }
      </AppShellLayout>
      {!isHome && PermissionPromptOverlay && (
        <PermissionPromptOverlay activeConversationId={null} />
      )}
      <ShareProjectModal {...shareProps} />
      <ConfirmRequestDialog confirmation={confirmation} />
      <WindowAlerts />
      <Toaster position="bottom-right" />
      <ActionSnackbar />
    </CollaboratorRefreshKeyContext>
  );
}
