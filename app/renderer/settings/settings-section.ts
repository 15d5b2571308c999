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
  /** Whether the section is on screen. */
  active: boolean;
  isBillingEnabled: boolean;
  openSection(section: SettingsSectionId): void;
}

export interface SettingsSection {
  id: SettingsSectionId;
  label: string;
  icon: IconGlyph;
  /** Missing for a section that is always listed. */
  isListed?(isBillingEnabled: boolean): boolean;
  /** The section with a link to this section. The navigation highlights it if this section isn't listed there. */
  leadsFrom?: SettingsSectionId;
  /** Null for a section that isn't implemented yet. It isn't listed, and can't be opened. */
  component: ComponentType<SettingsSectionProps> | null;
  /**
   * Whether the section is reset whenever the user opens another one. All other sections stay mounted until the
   * settings close, so that typed text is preserved.
   */
  startsAfresh?: true;
}
