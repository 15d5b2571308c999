import { ChevronDown } from 'lucide-react';
import type { ReactNode } from 'react';
import { Icon } from '../../kit';

/** The heading of a section, which collapses and expands it. */
export function SidebarSectionToggle<SectionId extends string>({
  sectionId,
  label,
  isCollapsed,
  mark,
  onToggle,
}: {
  sectionId: SectionId;
  label: string;
  isCollapsed: boolean;
  /** A marker for something in the collapsed section that needs attention. */
  mark?: ReactNode;
  onToggle(sectionId: SectionId): void;
}) {
  return (
    <button
      type="button"
      aria-expanded={!isCollapsed}
      className="sidebar__heading"
      onClick={() => onToggle(sectionId)}
    >
      {label}
      <Icon icon={ChevronDown} size={12} />
      {mark}
    </button>
  );
}
