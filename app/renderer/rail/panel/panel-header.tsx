/*
 * Draws the panel's header from its props and keeps no state of its own. A null `activeInstanceId`
 * means that the tool picker is open: the strip then ends with an extra active tab, which replaces
 * the plus button. Selecting a tab and opening or closing the picker go to the parent's callbacks,
 * while reordering, closing and full screen go directly to `PanelTabs` and its store.
 */
import { Maximize2, Minimize2, Plus } from 'lucide-react';
import { Button, Icon, PlusIcon, RightRailTabStrip, ShortcutTooltip } from '../../kit';
import { PageTab } from '../browser/page-tab';
import type { PanelTabs } from '../panel-tabs';
import type { RightRailTabDefinition } from '../right-rail-tabs';
import type { RightRailTabInstance } from '../state/rail-state';
import { SidePanelTab } from './side-panel-tab';

/**
 * Gives the strip an active ID while no real tab is active. It must differ from the `instanceId`
 * of each real tab.
 */
const PICKER_TAB = 'new-tab';

/**
 * A tab together with the definition of its tool. Several browser tabs can share one `tool.id`, so
 * only `instanceId` tells them apart.
 */
export type ShownTool = RightRailTabInstance & { tool: RightRailTabDefinition };

interface PanelHeaderProps {
  tabs: PanelTabs;
  shownTools: readonly ShownTool[];
  /** Null while the user is choosing a tool for a new tab. */
  activeInstanceId: string | null;
  isFullscreen: boolean;
  onOpenToolPicker(): void;
  onCloseToolPicker(): void;
  onSelect(instanceId: string): void;
}

/** The panel's tabs, and the button for full screen. */
export function PanelHeader({
  tabs,
  shownTools,
  activeInstanceId,
  isFullscreen,
  onOpenToolPicker,
  onCloseToolPicker,
  onSelect,
}: PanelHeaderProps) {
  const { setFullscreen } = tabs.rail;
  const fullscreenLabel = isFullscreen ? 'Exit full screen' : 'Full screen panel';
  const isPicking = activeInstanceId === null;
  return (
    <header className="right-rail__header">
      <RightRailTabStrip
        activeInstanceId={activeInstanceId ?? PICKER_TAB}
        onReorderInstances={tabs.reorder}
        scrollControlsPosition="start"
        trailingTab={
          isPicking && (
            <SidePanelTab
              instanceId={PICKER_TAB}
              label="Open New Tab"
              icon={PlusIcon}
              isActive
              onSelect={() => {}}
              onClose={onCloseToolPicker}
            />
          )
        }
        trailing={
          !isPicking && (
            <ShortcutTooltip label="Open side panel tab">
              <Button
                variant="ghost"
                size="icon-sm"
                aria-label="Open side panel tab"
                className="icon-button"
                onClick={onOpenToolPicker}
              >
                <Icon icon={Plus} />
              </Button>
            </ShortcutTooltip>
          )
        }
      >
        {shownTools.map(({ instanceId, browserTabId, tool }) => {
          // The props that both kinds of tab share. `tabLabel` takes precedence over `label`, and
          // a tool without a `Badge` gets none.
          const tab = {
            instanceId,
            label: tool.tabLabel ?? tool.label,
            icon: tool.icon,
            badge: tool.Badge && <tool.Badge />,
            isActive: instanceId === activeInstanceId,
            onSelect: () => onSelect(instanceId),
            // The tab may stay open: `PanelTabs.close` first asks the browser whether its page can
            // be left.
            onClose: () => tabs.close(instanceId),
          };
          return tool.id === 'browser' ? (
            <PageTab key={instanceId} {...tab} browserTabId={browserTabId} />
          ) : (
            <SidePanelTab key={instanceId} {...tab} />
          );
        })}
      </RightRailTabStrip>
      <ShortcutTooltip label={fullscreenLabel}>
        <Button
          variant="ghost"
          size="icon-sm"
          aria-label={fullscreenLabel}
          aria-pressed={isFullscreen}
          className="icon-button"
          onClick={() => setFullscreen(!isFullscreen)}
        >
          <Icon icon={isFullscreen ? Minimize2 : Maximize2} />
        </Button>
      </ShortcutTooltip>
    </header>
  );
}
