import { type ComponentType, memo, useEffect, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { useBillingSummary } from '../account/billing/use-managed-credits';
import { settingsSections, shownSection } from './sections';
import { SettingsNav } from './settings-nav';
import type { SettingsPageProps, SettingsSectionId } from './settings-page-props';
import type { SettingsSectionProps } from './settings-section';
import './settings-page.css';

/** Is not drawn anew while it waits behind another one. */
const KeptSection = memo(
  ({
    component: Section,
    ...props
  }: SettingsSectionProps & { component: ComponentType<SettingsSectionProps> }) => (
    <Section {...props} />
  ),
  (before, next) => !before.active && !next.active,
);

/** A link to another section takes the focus along as it goes: the keyboard then begins there. */
function useFocusInSection(shown: SettingsSectionId) {
  const page = useRef<HTMLElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: for each new one
  useEffect(() => {
    const isLost = document.activeElement?.matches('body, [hidden] *');
    if (isLost)
      page.current?.querySelector<HTMLElement>('.settings__column:not([hidden])')?.focus();
  }, [shown]);
  return page;
}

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
  const [opened, setOpened] = useState<readonly SettingsSectionId[]>([]);
  if (!opened.includes(shown)) setOpened([...opened, shown]);
  const page = useFocusInSection(shown);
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
      <main ref={page} className="sheet settings">
        {settingsSections.map(({ id, label, component, startsAfresh }) => {
          const active = id === shown;
          return (
            component &&
            (active || (!startsAfresh && opened.includes(id))) && (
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
