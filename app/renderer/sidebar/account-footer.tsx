/*
 * Draws the bottom of the sidebar: notices, the progress of the desktop setup, a support button,
 * and the account row with its menu. The row toggles `isOpen` and is also the element to which the
 * menu is anchored. Menu entries close the menu before they act, so it doesn't stay open over the
 * settings or during a sign-out. Plan and usage come in as props, while the user and the setup
 * status come from hooks.
 */
import { ChartNoAxesColumn, ChevronUp, LifeBuoy, LogOut, Settings } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { useDesktopSetupStatus } from '../account/desktop-setup/desktop-setup-gate';
import { DesktopSetupProgress } from '../account/desktop-setup/desktop-setup-progress';
import { useAccountAvatar } from '../identity/account-avatar';
import { avatarColorStyle } from '../identity/avatar-colors-and-initials';
import { Avatar, AvatarFallback, AvatarImage, Badge, Icon, PickerItem, PickerPanel } from '../kit';
import type { SettingsSectionLink } from '../screen-interfaces';
import { getFailureMessage } from '../services/cloud/errors/failure-text';
import { useAuth } from '../services/session/auth-provider';
import { showAlert } from '../services/show-alert';
import { isSupportChatEnabled, showSupportChat } from '../services/support-chat/support-chat';
import { type AccountLabels, getAccountLabels } from './account-labels';

/**
 * Used small in the row and large in the menu. The colour is derived from the email, or from the
 * display name if there is no email. It is hidden from screen readers because the account's name
 * is written next to it.
 */
function AccountAvatar({
  labels: { displayName, email, initials },
  source,
  size,
}: {
  labels: AccountLabels;
  source: string | undefined;
  size?: 'sm' | 'lg';
}) {
  return (
    <Avatar size={size} aria-hidden="true" style={avatarColorStyle(email || displayName)}>
      {source && <AvatarImage src={source} />}
      <AvatarFallback>{initials}</AvatarFallback>
    </Avatar>
  );
}

/** Shows the signed-in user, with a menu for settings, usage and signing out. */
export function SidebarAccountFooter({
  notices,
  isFreePlan,
  remainingUsagePercent,
  onOpenSettings,
}: {
  notices: ReactNode;
  isFreePlan: boolean;
  /** Null if it isn't known. */
  remainingUsagePercent: number | null;
  /**
   * Without a target, the settings open without a particular section being requested.
   */
  onOpenSettings(target?: SettingsSectionLink): void;
}) {
  const { user, logout } = useAuth();
  // Progress is shown while there is a status whose phase isn't “ready”.
  const setup = useDesktopSetupStatus();
  // Kept in state rather than in a ref, so that the footer renders again once the button exists
  // and the menu gets its anchor.
  const [row, setRow] = useState<HTMLElement | null>(null);
  const [isOpen, setIsOpen] = useState(false);
  const labels = getAccountLabels(user);
  // The user can be null here, and the avatar then has no URL to start from. Without a source, the
  // initials are shown.
  const source = useAccountAvatar(user?.avatar_url);
  const close = () => setIsOpen(false);
  // Is `false` on other plans, which React renders as nothing. The same badge appears in the row
  // and in the menu.
  const freeBadge = isFreePlan && <Badge variant="secondary">FREE</Badge>;
  const openSettings = (target?: SettingsSectionLink) => {
    close();
    onOpenSettings(target);
  };
  // Handles its own errors, because the menu entry doesn't wait for the promise. After a failure,
  // the user gets an alert and the menu stays closed.
  const signOut = async () => {
    close();
    try {
      await logout();
    } catch (error) {
      console.error('Failed to sign out:', error);
      showAlert(getFailureMessage(error, 'Could not sign out. Try again.'));
    }
  };

  // The usage below is compared with null, not tested for truth, so that an exhausted allowance
  // still shows “0% left”.
  return (
    <>
      {notices}
      <footer className="sidebar__footer">
        {setup && setup.phase !== 'ready' && <DesktopSetupProgress status={setup} compact />}
        {isSupportChatEnabled() && (
          <button type="button" className="u-nav-row" onClick={showSupportChat}>
            <Icon icon={LifeBuoy} />
            <span className="u-nav-row__text">Get support</span>
          </button>
        )}
        <button
          ref={setRow}
          type="button"
          aria-haspopup="menu"
          aria-expanded={isOpen}
          className="u-nav-row account-row"
          onClick={() => setIsOpen(!isOpen)}
        >
          <AccountAvatar labels={labels} source={source} size="sm" />
          <span className="visually-hidden">Account menu</span>
          <span className="u-nav-row__text">{labels.compactLabel}</span>
          {freeBadge}
          <Icon icon={ChevronUp} size={14} className="account-row__chevron" />
        </button>
        <PickerPanel
          open={isOpen}
          onClose={close}
          referenceElement={row}
          placement="top-start"
          ariaLabel="Account menu"
          className="account-menu"
        >
          <div role="presentation" className="account-menu__owner">
            <AccountAvatar labels={labels} source={source} size="lg" />
            <b>
              {labels.displayName} {freeBadge}
            </b>
            {labels.email && <span>{labels.email}</span>}
          </div>
          <PickerItem icon={<Icon icon={Settings} />} onClick={() => openSettings()}>
            Settings
          </PickerItem>
          <PickerItem
            icon={<Icon icon={ChartNoAxesColumn} />}
            onClick={() => openSettings('billing')}
          >
            Usage
            {remainingUsagePercent !== null && (
              <span className="account-menu__usage">{remainingUsagePercent}% left</span>
            )}
          </PickerItem>
          <PickerItem danger icon={<Icon icon={LogOut} />} onClick={() => void signOut()}>
            Logout
          </PickerItem>
        </PickerPanel>
      </footer>
    </>
  );
}
