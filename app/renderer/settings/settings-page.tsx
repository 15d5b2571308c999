import { createPortal } from 'react-dom';
import { useBillingSummary } from '../account/billing/use-managed-credits';
import type { SettingsPageProps } from '../regions';
import { settingsSections, shownSection } from './sections';
import { SettingsNav } from './settings-nav';
import './settings-page.css';

/** The sections of the settings, one on screen; the sidebar lists them. */
export function SettingsPage({
  section,
  onSectionChange,
  navigationPlace,
  onBackToChat,
  ...inputs
}: SettingsPageProps) {
  const isBillingEnabled = useBillingSummary().data?.enabled === true;
  const shown = shownSection(section, isBillingEnabled);
  return (
    <>
      {navigationPlace &&
        createPortal(
          <SettingsNav
            isBillingEnabled={isBillingEnabled}
            activeSection={shown}
            onSectionChange={onSectionChange}
            onBackToChat={onBackToChat}
          />,
          navigationPlace,
        )}
      <main className="sheet settings">
        {settingsSections.map(({ id, label, component: Section, startsAfresh }) => {
          const active = id === shown;
          return (
            Section &&
            (active || !startsAfresh) && (
              <section key={id} aria-label={label} hidden={!active} className="settings__column">
                <Section
                  {...inputs}
                  active={active}
                  isBillingEnabled={isBillingEnabled}
                  openSection={onSectionChange}
                />
              </section>
            )
          );
        })}
      </main>
    </>
  );
}
