import {
  Activity,
  type CSSProperties,
  memo,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import { classNames, PanelSkeleton } from '../../kit';
import {
  createFocusRestorePoint,
  type FocusRestorePoint,
  returnFocusTo,
} from '../../kit/focus-place';
import { useFreezeValueWhilePageCloses } from '../../kit/left-page';
import type { PanelTabs } from '../panel-tabs';
import type { RightRailTabDefinition } from '../right-rail-tabs';
import { PanelHeader } from './panel-header';
import { PANEL_WIDTH_PROPERTY, PanelResizeHandle } from './panel-resize-handle';
import { RightRailTabContent, type ToolInputs } from './tool-frame';
import { ToolPicker } from './tool-picker';
import './right-rail-panel.css';

interface RightRailPanelProps {
  panelTabs: PanelTabs;
  /** The tabs that are available for the chat on screen. */
  tabs: readonly RightRailTabDefinition[];
  /** Whether the chat's project is still loading. Until then, its files are unknown. */
  isLoading: boolean;
  inputs: ToolInputs;
}

/** The side panel, which shows its tools in tabs. */
export const RightRailPanel = memo(function RightRailPanel({
  panelTabs,
  tabs,
  isLoading,
  inputs,
}: RightRailPanelProps) {
  const { rail: owner } = panelTabs;
  const view = useFreezeValueWhilePageCloses(useSyncExternalStore(owner.subscribe, owner.getView));
  const { rail, isFullscreen, isPickerOpen } = view;
  const { dispatch, setAllCollapsed, setPickerOpen } = owner;
  const { tabInstances, activeInstanceId, allCollapsed, panelWidth } = rail;
  const slot = useRef<HTMLDivElement>(null);

  const shownTabs = tabInstances.flatMap((instance) => {
    const tool = tabs.find(({ id }) => id === instance.tabId);
    return tool ? [{ ...instance, tool }] : [];
  });
  const active = shownTabs.find(({ instanceId }) => instanceId === activeInstanceId);
  const isPicking = !active || isPickerOpen;

  // The tabs that have been on screen. The active one stays rendered when the panel closes, so that it keeps its state.
  // The others are removed from the document, unless their tools have `keepsState`.
  const [openedIds, setOpenedIds] = useState<readonly string[]>([]);
  if (!allCollapsed && active && !openedIds.includes(active.instanceId))
    setOpenedIds([...openedIds, active.instanceId]);
  const renderedTabs = shownTabs.filter(
    (tab) => openedIds.includes(tab.instanceId) && (tab === active || tab.tool.keepsState),
  );

  const unavailable = isLoading
    ? []
    : tabInstances.filter(({ tabId }) => !tabs.some((t) => t.id === tabId));
  const unavailableIds = unavailable.map(({ instanceId }) => instanceId).join(' ');
  useEffect(() => {
    for (const instanceId of unavailableIds.split(' ').filter(Boolean)) {
      dispatch({ type: 'closeInstance', instanceId });
    }
  }, [unavailableIds, dispatch]);

  useEffect(() => {
    const fitWindow = () =>
      dispatch({ type: 'setPanelWidth', widthPx: owner.current.rail.panelWidth });
    fitWindow();
    window.addEventListener('resize', fitWindow);
    return () => window.removeEventListener('resize', fitWindow);
  }, [owner, dispatch]);

  const focusBeforeOpening = useRef<FocusRestorePoint>(null);
  useLayoutEffect(() => {
    const focused = document.activeElement;
    if (!allCollapsed) focusBeforeOpening.current = createFocusRestorePoint(focused);
    else if (focusBeforeOpening.current && slot.current?.contains(focused))
      returnFocusTo(focusBeforeOpening.current);
  }, [allCollapsed]);

  // Whether to move the focus into the panel, because the button that the user has clicked disappears.
  const needsFocus = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the selected tab only changes with these values
  useLayoutEffect(() => {
    if (!needsFocus.current) return;
    needsFocus.current = false;
    if (document.activeElement !== document.body) return;
    const tab = slot.current?.querySelector<HTMLElement>('[role="tab"][aria-selected="true"]');
    tab?.focus({ preventScroll: true });
  }, [isPicking, activeInstanceId]);

  const closePicker = () => {
    setPickerOpen(false);
    if (shownTabs.length === 0) setAllCollapsed(true);
  };
  const select = (instanceId: string) => {
    setPickerOpen(false);
    dispatch({ type: 'selectInstance', instanceId });
  };

  return (
    <div
      ref={slot}
      className={classNames('right-rail__slot', !allCollapsed && 'is-open')}
      data-close-tab-scope="side-panel"
      aria-hidden={allCollapsed}
      inert={allCollapsed}
      style={{ [PANEL_WIDTH_PROPERTY]: `${panelWidth}px` } as CSSProperties}
    >
      <aside
        className="right-rail-panel"
        aria-label={isPicking ? 'Side panel options' : active.tool.label}
      >
        <PanelResizeHandle
          slot={slot}
          width={panelWidth}
          onResize={(widthPx) => dispatch({ type: 'setPanelWidth', widthPx })}
        />
        <PanelHeader
          tabs={panelTabs}
          shownTools={shownTabs}
          activeInstanceId={isPicking ? null : active.instanceId}
          isFullscreen={isFullscreen}
          onOpenToolPicker={() => {
            needsFocus.current = true;
            setPickerOpen(true);
          }}
          onCloseToolPicker={closePicker}
          onSelect={select}
        />
        {isPicking && (
          <ToolPicker
            tools={tabs.filter(({ description }) => description)}
            onChoose={({ id }) => {
              needsFocus.current = id !== 'browser';
              void panelTabs.create(id);
            }}
          />
        )}
        {renderedTabs.map(({ instanceId, tool }) => (
          // While another tool is shown, React keeps the state of this one, but ends its effects. It therefore can't
          // load data or react to keys.
          <Activity
            key={instanceId}
            mode={instanceId === active?.instanceId ? 'visible' : 'hidden'}
          >
            <div className="right-rail-panel__body" hidden={isPicking}>
              {isLoading ? (
                <PanelSkeleton label={`Loading ${tool.label}`} />
              ) : (
                <RightRailTabContent
                  tool={tool}
                  inputs={{
                    ...inputs,
                    isPanelActive: inputs.isPanelActive && !allCollapsed && !isPicking,
                  }}
                />
              )}
            </div>
          </Activity>
        ))}
      </aside>
    </div>
  );
});
