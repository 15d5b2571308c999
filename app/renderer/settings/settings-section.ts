import type { ComponentType } from 'react';
import type { IconGlyph } from '../kit';
import type { SettingsPageProps, SettingsSectionId } from './settings-page-props';

type PageInputs =
  | 'availableProviders'
  | 'haveProvidersFailed'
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
  isListed?(isBillingEnabled: boolean): boolean;
  /**
   * The section that the navigation highlights while this section is open. Only used if the navigation doesn't list
   * this section.
   */
  leadsFrom?: SettingsSectionId;
  /** Null for a section that isn't implemented yet. It isn't listed, and can't be opened. */
  component: ComponentType<SettingsSectionProps> | null;
  /** Whether to unmount the section when the user leaves it. Other sections stay mounted and keep typed text. */
  startsAfresh?: true;
}
