/*
 * Holds the table of settings sections and decides, depending on whether billing is enabled, which
 * of them are listed, shown and highlighted. Being listed and being available are separate:
 * `getShownSection` doesn't look at `isListed`, so a section outside the navigation can still be
 * opened by its ID. A requested section goes through `getShownSection` first, and the result goes
 * to `getHighlightedSection`, which doesn't check availability itself.
 */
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
import { AccountSettingsSection } from './account/account-settings-section';
import { AppearanceSettings } from './appearance/appearance-settings';
import { ArchivedChatsSettings } from './archived-chats/archived-chats-settings';
import { BillingSettings } from './billing/billing-settings';
import { CodeBackupSettings } from './code-backup/code-backup-settings';
import { DiagnosticsSettings } from './diagnostics/diagnostics-settings';
import { IntegrationsSettings } from './integrations/integrations-settings';
import { PreferencesSettings } from './preferences/preferences-settings';
import { ApiKeysSettings } from './providers/api-keys-settings';
import { ModelsSettings } from './providers/models-settings';
import type { SettingsSectionId } from './settings-page-props';
import type { SettingsSection } from './settings-section';
import { KeyboardShortcutsSettings } from './shortcuts/keyboard-shortcuts-settings';

/** All sections, in the order of the navigation. */
export const settingsSections: readonly SettingsSection[] = [
  { id: 'account', label: 'Account', icon: UserRound, component: AccountSettingsSection },
  {
    id: 'billing',
    label: 'Billing',
    icon: CreditCard,
    // Affects only the navigation. `getShownSection` has its own condition for `billing`, so the
    // two must be changed together.
    isListed: (isBillingEnabled) => isBillingEnabled,
    component: BillingSettings,
    startsAfresh: true,
  },
  {
    id: 'api-keys',
    label: 'Bring your own AI',
    icon: KeyRound,
    // The opposite of the condition for `billing`, so exactly one of the two rows is listed.
    isListed: (isBillingEnabled) => !isBillingEnabled,
    leadsFrom: 'billing',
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
  { id: 'code-backup', label: 'Code Backup', icon: CloudUpload, component: CodeBackupSettings },
  {
    id: 'integrations',
    label: 'Integrations',
    icon: Plug,
    // Keeps the section out of the navigation, but `getShownSection` still accepts its ID. As it
    // has no `leadsFrom`, no row is highlighted while it is open.
    isListed: () => false,
    component: IntegrationsSettings,
  },
  {
    id: 'archived-chats',
    label: 'Archived chats',
    icon: Archive,
    component: ArchivedChatsSettings,
  },
  {
    id: 'diagnostics',
    label: 'Privacy & Diagnostics',
    icon: ShieldCheck,
    component: DiagnosticsSettings,
  },
];

/**
 * Sections without `isListed` are listed by default. This needs `??`, because `||` would turn an
 * explicit false into true.
 */
export const getVisibleSettingsSections = (isBillingEnabled: boolean): SettingsSection[] =>
  settingsSections.filter(
    ({ component, isListed }) => component && (isListed?.(isBillingEnabled) ?? true),
  );

/**
 * Returns the section to highlight in the navigation. If the open section isn't listed there, this is the section that
 * links to it.
 */
export function getHighlightedSection(
  openSection: SettingsSectionId,
  isBillingEnabled: boolean,
): SettingsSectionId {
  const isListed = getVisibleSettingsSections(isBillingEnabled).some(
    ({ id }) => id === openSection,
  );
  const leadsFrom = settingsSections.find(({ id }) => id === openSection)?.leadsFrom;
  return isListed ? openSection : (leadsFrom ?? openSection);
}

/** Returns the requested section, or the account section if the requested one isn't available. */
export function getShownSection(
  requested: SettingsSectionId,
  isBillingEnabled: boolean,
): SettingsSectionId {
  // A section whose component is null counts as not existing, so requesting it leads to `account`.
  const exists = settingsSections.some(({ id, component }) => id === requested && component);
  return exists && (requested !== 'billing' || isBillingEnabled) ? requested : 'account';
}
