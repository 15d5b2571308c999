/*
 * Renders the settings navigation as a column of buttons and reports clicks to the parent, which
 * decides what is open. The rows and the highlight both come from the section table, so the
 * highlighted row can differ from the open section.
 */
import { ArrowLeft } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { classNames, Icon } from '../kit';
import { getHighlightedSection, getVisibleSettingsSections } from './sections';
import type { SettingsSectionId } from './settings-page-props';

/** The list of the settings' sections, with a link back to the chat. */
export function SettingsNav({
  isBillingEnabled,
  activeSection,
  onSectionChange,
  onBackToChat,
}: {
  isBillingEnabled: boolean;
  activeSection: SettingsSectionId;
  onSectionChange(section: SettingsSectionId): void;
  onBackToChat(): void;
}) {
  // With billing enabled and `api-keys` open, this is `billing`. For a section without a row, such
  // as `integrations`, no button gets `aria-current`, and the focus isn't moved.
  const highlightedSection = getHighlightedSection(activeSection, isBillingEnabled);
  // Limits the search for `aria-current` to this navigation.
  const list = useRef<HTMLElement>(null);
  // Focuses the current section when the settings open.
  useEffect(() => list.current?.querySelector<HTMLElement>('[aria-current]')?.focus(), []);
  return (
    <nav ref={list} aria-label="Settings sections" className="sidebar__scroll">
      <button type="button" className="u-nav-row settings-sidebar__back" onClick={onBackToChat}>
        <Icon icon={ArrowLeft} />
        <span className="u-nav-row__text">Back to chat</span>
      </button>
      {getVisibleSettingsSections(isBillingEnabled).map(({ id, label, icon }) => (
        <button
          key={id}
          type="button"
          aria-current={id === highlightedSection ? 'page' : undefined}
          className={classNames('u-nav-row', id === highlightedSection && 'is-active')}
          onClick={() => onSectionChange(id)}
        >
          <Icon icon={icon} />
          <span className="u-nav-row__text">{label}</span>
        </button>
      ))}
    </nav>
  );
}
