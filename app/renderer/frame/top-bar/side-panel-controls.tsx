import { PanelRight } from 'lucide-react';
import { useSyncExternalStore } from 'react';
import { Button, Icon, ShortcutTooltip } from '../../kit';
import type { RightRailOwner } from '../../rail/state/rail-owner';

/** What opens and closes the panel beside the chat. */
export function SidePanelControls({ rail }: { rail: RightRailOwner }) {
  const isOpen = !useSyncExternalStore(rail.subscribe, rail.getView).rail.allCollapsed;
  const label = isOpen ? 'Hide side panel' : 'Open side panel';
  return (
    <ShortcutTooltip label={label}>
      <Button
        variant="ghost"
        size="icon-sm"
        aria-label={label}
        aria-pressed={isOpen}
        className="icon-button"
        onClick={() => rail.setAllCollapsed(isOpen)}
      >
        <Icon icon={PanelRight} />
      </Button>
    </ShortcutTooltip>
  );
}
