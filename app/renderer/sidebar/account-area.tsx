import { useAccountNudges } from '../account/nudges/use-account-nudges';
import type { SettingsSectionLink } from '../screen-interfaces';
import { SidebarAccountFooter } from './account-footer';
import { AccountNotices } from './notices/account-notices';

/**
 * Shows the account with its plan and notices. It is a component of its own, so that changes of this data don't render
 * the rest of the sidebar again.
 */
export function SidebarAccountArea(account: {
  userId: string;
  isWorkspaceEmpty: boolean | null;
  isConversationBusy: boolean;
  isOnHostDesktop: boolean;
  openSettings(target?: SettingsSectionLink): void;
}) {
  const nudges = useAccountNudges(account);
  return (
    <SidebarAccountFooter
      isFreePlan={nudges.isFreePlan}
      remainingUsagePercent={nudges.remainingUsagePercent}
      onOpenSettings={account.openSettings}
      notices={<AccountNotices userId={account.userId} nudges={nudges} />}
    />
  );
}
