import { type ComponentType, memo, useEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { useBillingSummary } from '../account/billing/use-managed-credits';
import { getShownSection, settingsSections } from './sections';
import { SettingsNav } from './settings-nav';
import type { SettingsPageProps, SettingsSectionId } from './settings-page-props';
import type { SettingsSectionProps } from './settings-section';
import './settings-page.css';

/**
 * A section of the settings that stays mounted while another one is shown. It isn't rendered again during that time.
 */
const KeptSection = memo(
  ({
    component: Section,
    ...props
  }: SettingsSectionProps & { component: ComponentType<SettingsSectionProps> }) => (
    <Section {...props} />
  ),
  (before, next) => !before.active && !next.active,
);

/**
 * When a link in one section opens another section, moves the focus to the opened section, because the link is now
 * hidden.
 */
function useFocusInSection(shownSection: SettingsSectionId) {
  const page = useRef<HTMLElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: must run whenever another section is shown
  useEffect(() => {
    const isLost = document.activeElement?.matches('body, [hidden] *');
    if (isLost)
      page.current?.querySelector<HTMLElement>('.settings__column:not([hidden])')?.focus();
  }, [shownSection]);
  return page;
}

/** Shows one section of the settings, and lists all of them in the sidebar. */
export function SettingsPage({
  section,
  onSectionChange,
  navigationPlace,
  onBackToChat,
  ...inputs
}: SettingsPageProps) {
  const isBillingEnabled = useBillingSummary().data?.enabled === true;
  const shownSection = getShownSection(section, isBillingEnabled);
  const [openedSections, setOpenedSections] = useState<readonly SettingsSectionId[]>([]);
  if (!openedSections.includes(shownSection)) setOpenedSections([...openedSections, shownSection]);
  const page = useFocusInSection(shownSection);
  return (
    <>
      {navigationPlace &&
        createPortal(
          <SettingsNav
            isBillingEnabled={isBillingEnabled}
            activeSection={shownSection}
            onSectionChange={onSectionChange}
            onBackToChat={onBackToChat}
          />,
          navigationPlace,
        )}
      <main ref={page} className="sheet settings">
        {settingsSections.map(({ id, label, component, startsAfresh }) => {
          const active = id === shownSection;
          return (
            component &&
            (active || (!startsAfresh && openedSections.includes(id))) && (
              <section
                key={id}
                tabIndex={-1}
                aria-label={label}
                hidden={!active}
                className="settings__column"
              >
                <KeptSection
                  {...inputs}
                  component={component}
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
