/*
 * Draws the top bar's toggles for the side panel: one for its diff tab, present only while a
 * project surface exists or is loading, and one for the panel as a whole. Both buttons derive
 * their labels and pressed states from one view of the panel store. Clicks write back to that
 * store, so a button changes only when the store publishes a new view.
 */
import { FileDiff, PanelRight } from 'lucide-react';
import { useSyncExternalStore } from 'react';
import { Button, classNames, Icon, type IconGlyph, ShortcutTooltip } from '../../kit';
import { useFreezeValueWhilePageCloses } from '../../kit/left-page';
import {
  type BackgroundTasksAndAgents,
  useRunningTaskCount,
} from '../../rail/background/background-work';
import { sidePanelActivityLabel } from '../../rail/background/side-panel-activity-label';
import type { SidePanelStore } from '../../rail/state/rail-owner';
import type { ProjectSurface } from '../../services/placement/project-surface';

interface PanelToggleProps {
  icon: IconGlyph;
  label: string;
  /** Describes what is running in the side panel, if anything. */
  activity?: string;
  isPressed: boolean;
  /**
   * Whether the button is invisible and only reserves its space, because it isn't known yet whether the button is
   * needed.
   */
  isAwaited?: boolean;
  onClick(): void;
}

/**
 * The tooltip shows the activity in place of the label, but the accessible name keeps both, so a
 * screen reader still hears what the button does. An empty activity counts as none.
 */
const PanelToggle = ({
  icon,
  label,
  activity,
  isPressed,
  isAwaited,
  onClick,
}: PanelToggleProps) => (
  <ShortcutTooltip label={activity || label}>
    <Button
      variant="ghost"
      size="icon-sm"
      aria-label={activity ? `${label}. ${activity}` : label}
      data-activity={activity ? true : undefined}
      aria-pressed={isPressed}
      className={classNames('icon-button', isAwaited && 'is-awaited')}
      onClick={onClick}
    >
      <Icon icon={icon} />
    </Button>
  </ShortcutTooltip>
);

export function SidePanelControls({
  panelStore,
  backgroundWork,
  projectSurface,
}: {
  panelStore: SidePanelStore;
  backgroundWork: BackgroundTasksAndAgents;
  projectSurface: ProjectSurface;
}) {
  const view = useFreezeValueWhilePageCloses(
    useSyncExternalStore(panelStore.subscribe, panelStore.getView),
  );
  const { allCollapsed, activeTab } = view.rail;
  // The panel button passes this value to `setAllCollapsed` as it is: true collapses an open
  // panel, false expands a collapsed one.
  const isOpen = !allCollapsed;
  const runningTasks = useRunningTaskCount(backgroundWork);
  // Needs both conditions, because 'diff' can still be the active tab of a collapsed panel. In
  // that case this is false, and a click opens the tab instead of collapsing the panel.
  const isDiffOpen = isOpen && activeTab === 'diff';
  return (
    <>
      {(projectSurface.hasProjectSurface || projectSurface.status === 'loading') && (
        <PanelToggle
          icon={FileDiff}
          label={isDiffOpen ? 'Hide uncommitted changes' : 'Show uncommitted changes'}
          isPressed={isDiffOpen}
          isAwaited={!projectSurface.hasProjectSurface}
          onClick={() =>
            isDiffOpen ? panelStore.setAllCollapsed(true) : panelStore.openTab('diff')
          }
        />
      )}
      <PanelToggle
        icon={PanelRight}
        label={isOpen ? 'Hide side panel' : 'Open side panel'}
        activity={sidePanelActivityLabel(backgroundWork.delegated.activeCount, runningTasks)}
        isPressed={isOpen}
        onClick={() => panelStore.setAllCollapsed(isOpen)}
      />
    </>
  );
}
