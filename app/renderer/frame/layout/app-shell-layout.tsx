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
} from './sidebar-geometry';

const WIDTH_PROPERTY = '--app-sidebar-width';
/** One press of an arrow key on the sidebar's edge. */
const KEY_STEP = 16;

export interface ShellContext {
  collapsed: boolean;
  collapseDisabled: boolean;
  toggleCollapsed(): void;
}

type Slot = (shell: ShellContext) => ReactNode;

/** For what lies deep in the page: the rest of it is not drawn anew when the sidebar folds away. */
export const ShellState = createContext<ShellContext | null>(null);

/** Tells styles the system that the window stands on. */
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

function useCollapsed(isAlwaysVisible: boolean): ShellContext {
  const [isFolded, setCollapsed] = useState(readSidebarCollapsed);
  const collapsed = isFolded && !isAlwaysVisible;
  const losesFocus = useRef(false);
  const toggleCollapsed = () => {
    if (isAlwaysVisible) return;
    losesFocus.current = Boolean(document.activeElement?.closest(`.sidebar, ${CONTROLS}`));
    setCollapsed(!collapsed);
    writeSidebarCollapsed(!collapsed);
  };
  // The controls move to another bar: whoever pressed one by keyboard goes on there.
  // biome-ignore lint/correctness/useExhaustiveDependencies: after each change
  useLayoutEffect(() => {
    if (losesFocus.current) {
      document.querySelector<HTMLElement>(`${CONTROLS} button`)?.focus({ preventScroll: true });
    }
    losesFocus.current = false;
  }, [collapsed]);
  useAppShortcuts({ b: toggleCollapsed }, { yieldsToEditor: true });
  return { collapsed, collapseDisabled: isAlwaysVisible, toggleCollapsed };
}

/** The sidebar's edge, which the user drags. */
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
    // The page is drawn anew only once, at the end.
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

/** Keeps its own width: when the user lets go of its edge, nothing else is drawn anew. */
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

/** The window's sidebar and main column; the user drags the edge between them. */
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
  /** A row over the page; there is none when it yields nothing. */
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
        <ShellState value={shell}>{children}</ShellState>
      </div>
    </div>
  );
}
