import type { ComponentType } from 'react';
import type { IconGlyph } from '../kit';
import type { SettingsPageProps, SettingsSectionId } from './settings-page-props';

type PageInputs =
  | 'availableProviders'
  | 'onConversationsChanged'
  | 'onCredentialStateChanged'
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
  /** Where one comes from while the section has no row of its own. */
  leadsFrom?: SettingsSectionId;
  /** Null until there is one: the section is not listed then, and nothing leads to it. */
  component: ComponentType<SettingsSectionProps> | null;
  /**
   * Such a section is there only while it is on screen. The others stay mounted from when they are
   * first shown until the page closes: what is typed in them waits there, and what they leave open
   * they finish as they unmount.
   */
  startsAfresh?: true;
}
