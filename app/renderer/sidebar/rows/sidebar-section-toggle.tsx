import { ChevronDown } from 'lucide-react';
import type { ReactNode } from 'react';
import { Icon } from '../../kit';

/** The heading of a section that folds away. */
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
  /** What can't be seen inside. */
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
