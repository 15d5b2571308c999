import { useAccountNudges } from '../account/nudges/use-account-nudges';
import type { SettingsSectionLink } from '../regions';
import { SidebarAccountFooter } from './account-footer';
import { AccountNotices } from './notices/account-notices';

/** The account with its plan; what is read of them draws nothing else anew. */
export function AccountArea(account: {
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
