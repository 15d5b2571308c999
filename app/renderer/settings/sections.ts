import {
  Archive,
  Boxes,
  CloudUpload,
  CreditCard,
  Keyboard,
  KeyRound,
  Plug,
  ShieldCheck,
  SlidersHorizontal,
  SunMoon,
  UserRound,
} from 'lucide-react';
import type { ComponentType } from 'react';
import type { IconGlyph } from '../kit';
import type { SettingsPageProps, SettingsSectionId } from '../regions';
import { AccountSettingsSection } from './account/account-settings-section';
import { AppearanceSettings } from './appearance/appearance-settings';
import { ArchivedChatsSettings } from './archived-chats/archived-chats-settings';
import { BillingSettings } from './billing/billing-settings';
import { IntegrationsSettings } from './integrations/integrations-settings';
import { PreferencesSettings } from './preferences/preferences-settings';
import { ApiKeysSettings } from './providers/api-keys-settings';
import { ModelsSettings } from './providers/models-settings';
import { KeyboardShortcutsSettings } from './shortcuts/keyboard-shortcuts-settings';

type PageInputs =
  | 'availableProviders'
  | 'onConversationsChanged'
  | 'onCredentialStateChanged'
  | 'onProvidersChanged'
  | 'readiness'
  | 'reconnectRequest';

/** What every section gets; it draws its own heading (`SectionHeader`). */
export interface SettingsSectionProps extends Pick<SettingsPageProps, PageInputs> {
  /** Whether it is the one on screen. */
  active: boolean;
  isBillingEnabled: boolean;
  openSection(section: SettingsSectionId): void;
}

export interface SettingsSection {
  id: SettingsSectionId;
  label: string;
  icon: IconGlyph;
  /** Absent for a section that is always listed. */
  isListed?(isBillingEnabled: boolean): boolean;
  /** Null until there is one: the section is not listed then, and nothing leads to it. */
  component: ComponentType<SettingsSectionProps> | null;
  /**
   * Such a section is there only while it is on screen. The others stay mounted from when they are
   * first shown until the page closes: what is typed in them waits there, and what they leave open
   * they finish as they unmount.
   */
  startsAfresh?: true;
}

/** In the order of the navigation. */
export const settingsSections: readonly SettingsSection[] = [
  { id: 'account', label: 'Account', icon: UserRound, component: AccountSettingsSection },
  {
    id: 'billing',
    label: 'Billing',
    icon: CreditCard,
    isListed: (isBillingEnabled) => isBillingEnabled,
    component: BillingSettings,
    startsAfresh: true,
  },
  {
    id: 'api-keys',
    label: 'Bring your own AI',
    icon: KeyRound,
    isListed: (isBillingEnabled) => !isBillingEnabled,
    component: ApiKeysSettings,
  },
  { id: 'models', label: 'Models', icon: Boxes, component: ModelsSettings, startsAfresh: true },
  {
    id: 'preferences',
    label: 'Preferences',
    icon: SlidersHorizontal,
    component: PreferencesSettings,
  },
  { id: 'appearance', label: 'Appearance', icon: SunMoon, component: AppearanceSettings },
  {
    id: 'shortcuts',
    label: 'Keyboard shortcuts',
    icon: Keyboard,
    component: KeyboardShortcutsSettings,
  },
  { id: 'code-backup', label: 'Code Backup', icon: CloudUpload, component: null },
  {
    id: 'integrations',
    label: 'Integrations',
    icon: Plug,
    isListed: () => false,
    component: IntegrationsSettings,
  },
  {
    id: 'archived-chats',
    label: 'Archived chats',
    icon: Archive,
    component: ArchivedChatsSettings,
  },
  { id: 'diagnostics', label: 'Privacy & Diagnostics', icon: ShieldCheck, component: null },
];

export const listedSections = (isBillingEnabled: boolean): SettingsSection[] =>
  settingsSections.filter(
    ({ component, isListed }) => component && (isListed?.(isBillingEnabled) ?? true),
  );

/** Keys can be reached while billing is there instead of them; billing only where there is some. */
export function shownSection(
  requested: SettingsSectionId,
  isBillingEnabled: boolean,
): SettingsSectionId {
  const isThere = settingsSections.some(({ id, component }) => id === requested && component);
  return isThere && (requested !== 'billing' || isBillingEnabled) ? requested : 'account';
}
