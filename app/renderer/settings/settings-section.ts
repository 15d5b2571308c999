import type { ComponentType } from 'react';
import type { IconGlyph } from '../kit';
import type { SettingsPageProps, SettingsSectionId } from './settings-page-props';

type PageInputs =
  | 'availableProviders'
  | 'onConversationsChanged'
  | 'onCredentialStateChanged'
  | 'readiness'
  | 'reconnectRequest';

/** The properties of all sections. Each section renders its own heading with `SectionHeader`. */
export interface SettingsSectionProps extends Pick<SettingsPageProps, PageInputs> {
  /** Whether the section is visible. */
  active: boolean;
  isBillingEnabled: boolean;
  openSection(section: SettingsSectionId): void;
}

export interface SettingsSection {
  id: SettingsSectionId;
  label: string;
  icon: IconGlyph;
  /** Whether the navigation lists the section. If this function is missing, it always does. */
  isListed?(isBillingEnabled: boolean): boolean;
  /**
   * The section that links to this one. The navigation highlights it while this section is open, if this section isn't
   * listed itself.
   */
  leadsFrom?: SettingsSectionId;
  /** Null for a section that isn't implemented yet. It isn't listed, and can't be opened. */
  component: ComponentType<SettingsSectionProps> | null;
  /**
   * Whether the section is reset when the user opens another one. Without this, it stays mounted until the settings
   * close, so that typed text is preserved.
   */
  startsAfresh?: true;
}
