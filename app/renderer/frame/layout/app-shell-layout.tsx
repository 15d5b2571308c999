import {
  type CSSProperties,
  createContext,
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { usePanelResize } from '../../kit';
import { usePlatform } from '../../services/platform/platform-provider';
import { useAppShortcuts } from '../use-app-shortcuts';
import './app-shell-layout.css';
import {
  clampSidebarWidth,
  readSidebarCollapsed,
  readSidebarWidth,
  SIDEBAR_WIDTH,
  writeSidebarCollapsed,
  writeSidebarWidth,
} from './sidebar-storage';

const WIDTH_PROPERTY = '--app-sidebar-width';
/** The pixels by which an arrow key resizes the sidebar. */
const KEY_STEP = 16;

export interface SidebarVisibility {
  collapsed: boolean;
  collapseDisabled: boolean;
  toggleCollapsed(): void;
}

type Slot = (shell: SidebarVisibility) => ReactNode;

/**
 * Provides the sidebar's state to deeply nested components, so that the rest of the page isn't rendered again when it
 * changes.
 */
export const SidebarVisibilityContext = createContext<SidebarVisibility | null>(null);

/** Sets the attribute `data-platform`, which tells style sheets whether the operating system is macOS. */
function usePlatformMark(): void {
  const platform = usePlatform();
  useLayoutEffect(() => {
    const { dataset } = document.documentElement;
    const before = dataset.platform;
    dataset.platform = platform.isMac() ? 'mac' : 'other';
    return () => {
      if (before === undefined) delete dataset.platform;
      else dataset.platform = before;
    };
  }, [platform]);
}

const CONTROLS = '.chrome-controls';

/** Manages whether the sidebar is collapsed. While `isAlwaysVisible` is true, the user can't collapse it. */
function useCollapsed(isAlwaysVisible: boolean): SidebarVisibility {
  const [isStoredCollapsed, setCollapsed] = useState(readSidebarCollapsed);
  const collapsed = isStoredCollapsed && !isAlwaysVisible;
  const shouldRestoreFocus = useRef(false);
  const toggleCollapsed = () => {
    if (isAlwaysVisible) return;
    shouldRestoreFocus.current = Boolean(document.activeElement?.closest(`.sidebar, ${CONTROLS}`));
    setCollapsed(!collapsed);
    writeSidebarCollapsed(!collapsed);
  };
  // Collapsing the sidebar moves its buttons to another bar. If one of them had the focus, restores the focus there.
  // biome-ignore lint/correctness/useExhaustiveDependencies: must run whenever the sidebar is collapsed or expanded
  useLayoutEffect(() => {
    if (shouldRestoreFocus.current) {
      document.querySelector<HTMLElement>(`${CONTROLS} button`)?.focus({ preventScroll: true });
    }
    shouldRestoreFocus.current = false;
  }, [collapsed]);
  useAppShortcuts({ b: toggleCollapsed }, { yieldsToEditor: true });
  return { collapsed, collapseDisabled: isAlwaysVisible, toggleCollapsed };
}

/** The handle for resizing the sidebar. */
function SidebarGrip({
  sidebar,
  width,
  hidden,
  onResize,
}: {
  sidebar: RefObject<HTMLElement | null>;
  width: number;
  hidden: boolean;
  onResize(width: number): void;
}) {
  const { isResizing, onPointerDown } = usePanelResize({
    ...SIDEBAR_WIDTH,
    width,
    side: 'left',
    onResize,
    // Updates only the style while the user is dragging. The component is rendered when the user releases the handle.
    onResizePreview: (next) => sidebar.current?.style.setProperty(WIDTH_PROPERTY, `${next}px`),
  });
  const resizeByKey = ({ key }: KeyboardEvent) => {
    const direction = { ArrowLeft: -1, ArrowRight: 1 }[key];
    if (direction) onResize(clampSidebarWidth(width + direction * KEY_STEP));
  };
  return (
    <button
      type="button"
      aria-label="Resize sidebar"
      title="Resize sidebar"
      className="sidebar__grip"
      hidden={hidden}
      data-resizing={isResizing}
      onPointerDown={onPointerDown}
      onKeyDown={resizeByKey}
    />
  );
}

/** The sidebar. It stores its own width, so that only this component is rendered again when the user resizes it. */
function Sidebar({
  collapsed,
  header,
  children,
}: {
  collapsed: boolean;
  header: ReactNode;
  children: ReactNode;
}) {
  const element = useRef<HTMLElement>(null);
  const [width, setWidth] = useState(readSidebarWidth);
  useEffect(() => writeSidebarWidth(width), [width]);
  return (
    <>
      <aside
        ref={element}
        aria-label="Sidebar"
        className="sidebar"
        data-collapsed={collapsed}
        aria-hidden={collapsed}
        inert={collapsed}
        style={{ [WIDTH_PROPERTY]: `${width}px` } as CSSProperties}
      >
        <header className="sidebar__header window-drag-region">{header}</header>
        <div className="sidebar__body">{children}</div>
      </aside>
      <SidebarGrip sidebar={element} width={width} hidden={collapsed} onResize={setWidth} />
    </>
  );
}

/** Arranges the window's sidebar and main column. */
export function AppShellLayout({
  sidebarAlwaysVisible = false,
  sidebarHeader,
  sidebar,
  topBar,
  children,
}: {
  sidebarAlwaysVisible?: boolean;
  sidebarHeader: Slot;
  sidebar: ReactNode;
  /** Renders the bar above the page. If it returns nothing, there is no bar. */
  topBar: Slot;
  children: ReactNode;
}) {
  usePlatformMark();
  const shell = useCollapsed(sidebarAlwaysVisible);
  const { collapsed } = shell;
  const topBarRow = topBar(shell);

  return (
    <div className="app-shell">
      <Sidebar collapsed={collapsed} header={sidebarHeader(shell)}>
        {sidebar}
      </Sidebar>
      <div className="app-main">
        {topBarRow && <div className="topbar window-drag-region">{topBarRow}</div>}
        <SidebarVisibilityContext value={shell}>{children}</SidebarVisibilityContext>
      </div>
    </div>
  );
}
