import type { ReactNode } from 'react';
import { Toaster } from '../../kit';
import type { AppRoute } from '../../services/navigation/app-route';
import type { HistoryControls } from '../../services/navigation/route-history';
import { CollaboratorRefreshKeyContext } from '../../services/placement/use-conversation-roster';
import { InviteJoinPage, type InviteJoinPageProps } from '../../sign-in/invite-page';
import { ActionSnackbar } from '../messages/action-snackbar';
import { ConfirmRequestDialog } from '../messages/confirm-request-dialog';
import type { Confirmation } from '../messages/confirmation';
import { WindowAlerts } from '../messages/window-alerts';
import { PlainSidebar, type PlainSidebarProps } from '../plain-sidebar';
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
  sidebarProps: PlainSidebarProps;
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
  sidebarProps,
  tabsProps,
  topBarProps,
  inviteJoinProps,
  home,
}: AppLayoutProps) {
  const { PermissionPromptOverlay } = regions;
  const isHome = activePage !== 'invite';
  const hasTabs = tabsProps.workspaceTabs.length > 0;
  const cluster = (shell: ShellContext) => (
    <ChromeCluster shell={shell} historyControls={historyControls} />
  );

  return (
    <CollaboratorRefreshKeyContext value={collaboratorRefreshKey}>
      <AppShellLayout
        sidebarHeader={(shell) => !shell.collapsed && cluster(shell)}
        sidebar={<PlainSidebar {...sidebarProps} />}
        topBar={(shell) =>
          hasTabs && (
            <>
              {shell.collapsed && cluster(shell)}
              <WorkspaceTabStrip {...tabsProps} />
            </>
          )
        }
      >
        {(shell) =>
          isHome ? (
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
      <ConfirmRequestDialog confirmation={confirmation} />
      <WindowAlerts />
      <Toaster position="bottom-right" />
      <ActionSnackbar />
    </CollaboratorRefreshKeyContext>
  );
}
