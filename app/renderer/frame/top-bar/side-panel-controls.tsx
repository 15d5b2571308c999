import { FileDiff, PanelRight } from 'lucide-react';
import { useSyncExternalStore } from 'react';
import { Button, Icon, type IconGlyph, ShortcutTooltip } from '../../kit';
import type { RightRailOwner } from '../../rail/state/rail-owner';
import type { ProjectSurface } from '../../services/placement/project-surface';

interface PanelToggleProps {
  icon: IconGlyph;
  label: string;
  isPressed: boolean;
  onClick(): void;
}

const PanelToggle = ({ icon, label, isPressed, onClick }: PanelToggleProps) => (
  <ShortcutTooltip label={label}>
    <Button
      variant="ghost"
      size="icon-sm"
      aria-label={label}
      aria-pressed={isPressed}
      className="icon-button"
      onClick={onClick}
    >
      <Icon icon={icon} />
    </Button>
  </ShortcutTooltip>
);

/** What opens and closes the panel beside the chat, and in it what has changed in the files. */
export function SidePanelControls({
  rail,
  surface,
}: {
  rail: RightRailOwner;
  surface: ProjectSurface;
}) {
  const { allCollapsed, activeTab } = useSyncExternalStore(rail.subscribe, rail.getView).rail;
  const isOpen = !allCollapsed;
  const isDiffOpen = isOpen && activeTab === 'diff';
  return (
    <>
      {surface.hasProjectSurface && (
        <PanelToggle
          icon={FileDiff}
          label={isDiffOpen ? 'Hide working tree' : 'Show working tree'}
          isPressed={isDiffOpen}
          onClick={() => (isDiffOpen ? rail.setAllCollapsed(true) : rail.openTab('diff'))}
        />
      )}
      <PanelToggle
        icon={PanelRight}
        label={isOpen ? 'Hide side panel' : 'Open side panel'}
        isPressed={isOpen}
        onClick={() => rail.setAllCollapsed(isOpen)}
      />
    </>
  );
}
