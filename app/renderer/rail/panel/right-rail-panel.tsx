import {
  type CSSProperties,
  memo,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
  useSyncExternalStore,
} from 'react';
import { classNames, PanelSkeleton } from '../../kit';
import { type FocusPlace, placeOf, returnFocusTo } from '../../kit/focus-place';
import { useUntilLeft } from '../../kit/left-page';
import type { PanelTabs } from '../panel-tabs';
import type { RightRailTabDefinition } from '../right-rail-tabs';
import { PANEL_WIDTH_PROPERTY, PanelGrip } from './panel-grip';
import { PanelHeader } from './panel-header';
import { ToolFrame, type ToolInputs } from './tool-frame';
import { ToolPicker } from './tool-picker';
import './right-rail-panel.css';

interface RightRailPanelProps {
  panelTabs: PanelTabs;
  /** The tools that the chat on screen offers. */
  tabs: readonly RightRailTabDefinition[];
  /** The chat's project is still looked for: nothing can be said of its files. */
  isLoading: boolean;
  inputs: ToolInputs;
}

/** The panel beside the chat, with its tools in tabs. */
export const RightRailPanel = memo(function RightRailPanel({
  panelTabs,
  tabs,
  isLoading,
  inputs,
}: RightRailPanelProps) {
  const { rail: owner } = panelTabs;
  const view = useUntilLeft(useSyncExternalStore(owner.subscribe, owner.getView));
  const { scopeKey, rail, isFullscreen, openings } = view;
  const { dispatch, setAllCollapsed } = owner;
  const { tabInstances, activeInstanceId, allCollapsed, panelWidth } = rail;
  const slot = useRef<HTMLDivElement>(null);

  const shown = tabInstances.flatMap((instance) => {
    const tool = tabs.find(({ id }) => id === instance.tabId);
    return tool ? [{ ...instance, tool }] : [];
  });
  const active = shown.find(({ instanceId }) => instanceId === activeInstanceId);
  const [wantsTool, setWantsTool] = useState(false);
  const isPicking = !active || wantsTool;

  // Whatever else is to be seen ends the choice of a tool.
  const place = `${scopeKey} ${activeInstanceId} ${allCollapsed} ${openings}`;
  const [lastPlace, setLastPlace] = useState(place);
  if (place !== lastPlace) {
    setLastPlace(place);
    setWantsTool(false);
  }
  // A tool is not begun before somebody wants to see it; then it stays as they left it.
  const [begun, setBegun] = useState<string | null>(null);
  if (!allCollapsed && active && begun !== active.instanceId) setBegun(active.instanceId);

  const lost = isLoading
    ? []
    : tabInstances.filter(({ tabId }) => !tabs.some((t) => t.id === tabId));
  const lostIds = lost.map(({ instanceId }) => instanceId).join(' ');
  useEffect(() => {
    for (const instanceId of lostIds.split(' ').filter(Boolean)) {
      dispatch({ type: 'closeInstance', instanceId });
    }
  }, [lostIds, dispatch]);

  useEffect(() => {
    const fitWindow = () =>
      dispatch({ type: 'setPanelWidth', widthPx: owner.current.rail.panelWidth });
    fitWindow();
    window.addEventListener('resize', fitWindow);
    return () => window.removeEventListener('resize', fitWindow);
  }, [owner, dispatch]);

  const wayBack = useRef<FocusPlace>(null);
  useLayoutEffect(() => {
    const focused = document.activeElement;
    if (!allCollapsed) wayBack.current = placeOf(focused);
    else if (wayBack.current && slot.current?.contains(focused)) returnFocusTo(wayBack.current);
  }, [allCollapsed]);

  // The button that opens the choice goes with it, and so does the tool that is chosen.
  const hasChosen = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only then is there another tab
  useLayoutEffect(() => {
    if (!hasChosen.current) return;
    hasChosen.current = false;
    if (document.activeElement !== document.body) return;
    const tab = slot.current?.querySelector<HTMLElement>('[role="tab"][aria-selected="true"]');
    tab?.focus({ preventScroll: true });
  }, [isPicking, activeInstanceId]);

  const closePicker = () => {
    setWantsTool(false);
    if (shown.length === 0) setAllCollapsed(true);
  };
  const select = (instanceId: string) => {
    setWantsTool(false);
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
        <PanelGrip
          slot={slot}
          width={panelWidth}
          onResize={(widthPx) => dispatch({ type: 'setPanelWidth', widthPx })}
        />
        <PanelHeader
          tabs={panelTabs}
          shown={shown}
          activeInstanceId={isPicking ? null : active.instanceId}
          isFullscreen={isFullscreen}
          onPickTool={() => {
            hasChosen.current = true;
            setWantsTool(true);
          }}
          onClosePicker={closePicker}
          onSelect={select}
        />
        {isPicking && (
          <ToolPicker
            tools={tabs.filter(({ description }) => description)}
            onChoose={({ id }) => {
              // A page begins with its address.
              hasChosen.current = id !== 'browser';
              void panelTabs.create(id);
            }}
          />
        )}
        {active && begun === active.instanceId && (
          <div className="right-rail-panel__body" hidden={isPicking}>
            {isLoading ? (
              <PanelSkeleton label={`Loading ${active.tool.label}`} />
            ) : (
              <ToolFrame
                key={active.instanceId}
                tool={active.tool}
                inputs={{
                  ...inputs,
                  isPanelActive: inputs.isPanelActive && !allCollapsed && !isPicking,
                }}
              />
            )}
          </div>
        )}
      </aside>
    </div>
  );
});
