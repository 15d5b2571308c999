/*
 * Puts a chat's page and its side panel in one row and passes the panel what it needs through
 * context. The panel's state and the file tabs come from two external stores, and both values are
 * held still while the page closes. From them the component works out which tabs are available and
 * whether the panel is open or fills the screen, which in turn drives the motion hook, the class
 * names and two effects. Both effects write back through `rail.setFullscreen`, so the store stays
 * the owner of that state.
 */
import { type ReactNode, useEffect, useMemo, useRef, useSyncExternalStore } from 'react';
import { classNames, toast } from '../../kit';
import { useFreezeValueWhilePageCloses } from '../../kit/left-page';
import { OPEN_SURFACE } from '../../kit/open-surface';
import { PreviewLinkHandler } from '../../services/links/preview-links';
import type { ProjectSurface } from '../../services/placement/project-surface';
import {
  type BackgroundTasksAndAgents,
  BackgroundWorkProvider,
} from '../background/background-work';
import type { TaskStore } from '../board/task-store';
import { TaskStoreProvider } from '../board/task-store-context';
import { getVisibleFileTabs } from '../files/file-tabs';
import { FileTabsProvider } from '../files/file-tabs-context';
import type { FileTabsOwner } from '../files/file-tabs-owner';
import type { PanelTabs } from '../panel-tabs';
import { PanelTabsProvider } from '../panel-tabs-context';
import { type Publishing, PublishingProvider } from '../publishing/publishing-context';
import { getAvailableTabs, rightRailTabRegistry } from '../right-rail-tabs';
import { RightRailPanel } from './right-rail-panel';
import type { ToolInputs } from './tool-frame';
import { useRightRailMotion } from './use-right-rail-motion';
import './chat-page-layout.css';

/**
 * How long the store still counts as full screen after the panel was closed in that state.
 */
const EXIT_FULLSCREEN_DELAY_MS = 250;

export interface ChatPageLayoutProps {
  tabs: PanelTabs;
  files: FileTabsOwner;
  background: BackgroundTasksAndAgents;
  taskStore: TaskStore;
  publishing: Publishing;
  status: ProjectSurface['status'];
  /** Whether the chat's project is still loading. Until then, its files are unknown. */
  isLoading: boolean;
  inputs: ToolInputs;
  /** The page of the chat. */
  children: ReactNode;
}

/** The chat and the side panel next to it. */
export function ChatPageLayout({
  tabs: panelTabs,
  files,
  background,
  taskStore,
  publishing,
  status,
  isLoading,
  inputs,
  children,
}: ChatPageLayoutProps) {
  const { rail } = panelTabs;
  // The store's functions are passed on without their object, so they must work without `this`.
  // The freeze wraps the result, not the subscription, so the hook still runs in each render.
  const view = useFreezeValueWhilePageCloses(useSyncExternalStore(rail.subscribe, rail.getView));
  const fileTabs = useFreezeValueWhilePageCloses(
    useSyncExternalStore(files.subscribe, files.getState),
  );
  // Reduced to a boolean so that opening a second file doesn't compute the list of tabs below
  // again.
  const hasFileTabs = getVisibleFileTabs(fileTabs).length > 0;
  const { projectId, projectPath, remoteConversationId } = inputs;
  const { isOwner } = publishing;
  // Depends on the single fields instead of `inputs`, so a new object with equal values keeps the
  // same list. A field that is added to the call must be added to the dependencies too.
  const tabs = useMemo(
    () =>
      getAvailableTabs(rightRailTabRegistry, {
        status,
        projectId,
        projectPath,
        remoteConversationId,
        hasFileTabs,
        isOwner,
      }),
    [status, projectId, projectPath, remoteConversationId, hasFileTabs, isOwner],
  );
  const isOpen = !view.rail.allCollapsed;
  // The store can still say full screen while the panel is collapsed, so both conditions count
  // here. With `isFullscreen` true and `allCollapsed` true, this is false and
  // `isClosedInFullscreen` is true.
  const isFullscreen = view.isFullscreen && isOpen;
  const row = useRef<HTMLDivElement>(null);
  useRightRailMotion(row, { scopeKey: view.scopeKey, isOpen, isFullscreen });

  const isClosedInFullscreen = view.isFullscreen && !isOpen;
  useEffect(() => {
    if (!isClosedInFullscreen) return;
    // If the user opens the panel again after 100 ms, the cleanup cancels the timer and the panel
    // is back in full screen. After 250 ms, it opens at its normal size.
    const timer = setTimeout(() => rail.setFullscreen(false), EXIT_FULLSCREEN_DELAY_MS);
    return () => clearTimeout(timer);
  }, [rail, isClosedInFullscreen]);

  // The key listener sits on the whole document, so a panel that isn't active must not react to
  // Escape.
  const isSeen = isFullscreen && inputs.isPanelActive;
  useEffect(() => {
    if (!isSeen) return;
    const exitOnEscape = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented) return;
      // Doesn't leave full screen while a menu or dialog is open, because Escape closes that first.
      if (document.querySelector(OPEN_SURFACE)) return;
      // Marks the key as handled, for other listeners that check `defaultPrevented` as this one
      // does.
      event.preventDefault();
      rail.setFullscreen(false);
    };
    document.addEventListener('keydown', exitOnEscape);
    return () => document.removeEventListener('keydown', exitOnEscape);
  }, [rail, isSeen]);

  // The `data-fullscreen-surface` attribute holds the active tab only in full screen. `||
  // undefined` removes it otherwise, because React would write `false` as text. A chat without a
  // conversation ID uses the panel's `scopeKey` for its links.
  return (
    <div
      ref={row}
      className={classNames(
        'chat-page__row',
        isOpen && 'has-open-panel',
        isFullscreen && 'is-panel-fullscreen',
      )}
      data-fullscreen-surface={(isFullscreen && view.rail.activeTab) || undefined}
    >
      {children}
      <PanelTabsProvider value={panelTabs}>
        <FileTabsProvider value={files}>
          <BackgroundWorkProvider value={background}>
            <TaskStoreProvider value={taskStore}>
              <PublishingProvider value={publishing}>
                {/* Links in a project's documents can open its pages, even next to a new chat. */}
                <PreviewLinkHandler
                  conversationId={inputs.conversationId ?? view.scopeKey}
                  isChatOnOtherComputer={Boolean(remoteConversationId)}
                  openPage={panelTabs.openPage}
                  onError={(message) => toast.error(message)}
                >
                  <RightRailPanel
                    panelTabs={panelTabs}
                    tabs={tabs}
                    isLoading={isLoading}
                    inputs={inputs}
                  />
                </PreviewLinkHandler>
              </PublishingProvider>
            </TaskStoreProvider>
          </BackgroundWorkProvider>
        </FileTabsProvider>
      </PanelTabsProvider>
    </div>
  );
}
