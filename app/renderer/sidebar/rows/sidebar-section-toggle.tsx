import { ChevronDown } from 'lucide-react';
import { Icon } from '../../kit';

/** The heading of a section that folds away. */
export function SidebarSectionToggle<SectionId extends string>({
  sectionId,
  label,
  isCollapsed,
  onToggle,
}: {
  sectionId: SectionId;
  label: string;
  isCollapsed: boolean;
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
    </button>
  );
}
