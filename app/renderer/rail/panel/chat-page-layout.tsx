import { type ReactNode, useEffect, useMemo, useRef, useSyncExternalStore } from 'react';
import { classNames, toast } from '../../kit';
import { useUntilLeft } from '../../kit/left-page';
import { OPEN_SURFACE } from '../../kit/open-surface';
import { PreviewLinks } from '../../services/links/preview-links';
import type { ProjectSurface } from '../../services/placement/project-surface';
import { type BackgroundWork, BackgroundWorkProvider } from '../background/background-work';
import type { TaskStore } from '../board/task-store';
import { TaskStoreProvider } from '../board/task-store-context';
import { shownFileTabs } from '../files/file-tabs';
import { FileTabsProvider } from '../files/file-tabs-context';
import type { FileTabsOwner } from '../files/file-tabs-owner';
import type { PanelTabs } from '../panel-tabs';
import { PanelTabsProvider } from '../panel-tabs-context';
import { type Publishing, PublishingProvider } from '../publishing/publishing-context';
import { offeredTabs, rightRailTabRegistry } from '../right-rail-tabs';
import { RightRailPanel } from './right-rail-panel';
import type { ToolInputs } from './tool-frame';
import { useRightRailMotion } from './use-right-rail-motion';
import './chat-page-layout.css';

/** A chat may be on its way to another one whose panel is closed, or open. */
const CLOSED_MS = 250;

export interface ChatPageLayoutProps {
  tabs: PanelTabs;
  files: FileTabsOwner;
  background: BackgroundWork;
  taskStore: TaskStore;
  publishing: Publishing;
  status: ProjectSurface['status'];
  /** The chat's project is still looked for: nothing can be said of its files. */
  isLoading: boolean;
  inputs: ToolInputs;
  /** The chat page. */
  children: ReactNode;
}

/** The chat, and the panel beside it. */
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
  const view = useUntilLeft(useSyncExternalStore(rail.subscribe, rail.getView));
  const fileTabs = useUntilLeft(useSyncExternalStore(files.subscribe, files.getState));
  const hasFileTabs = shownFileTabs(fileTabs).length > 0;
  const { projectId, projectPath, remoteConversationId } = inputs;
  const { isOwner } = publishing;
  const tabs = useMemo(
    () =>
      offeredTabs(rightRailTabRegistry, {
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
  const isFullscreen = view.isFullscreen && isOpen;
  const row = useRef<HTMLDivElement>(null);
  useRightRailMotion(row, { scopeKey: view.scopeKey, isOpen, isFullscreen });

  const isLeftOver = view.isFullscreen && !isOpen;
  useEffect(() => {
    if (!isLeftOver) return;
    const timer = setTimeout(() => rail.setFullscreen(false), CLOSED_MS);
    return () => clearTimeout(timer);
  }, [rail, isLeftOver]);

  const isSeen = isFullscreen && inputs.isPanelActive;
  useEffect(() => {
    if (!isSeen) return;
    const leave = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || event.defaultPrevented) return;
      // A menu or a dialog is closed first.
      if (document.querySelector(OPEN_SURFACE)) return;
      event.preventDefault();
      rail.setFullscreen(false);
    };
    document.addEventListener('keydown', leave);
    return () => document.removeEventListener('keydown', leave);
  }, [rail, isSeen]);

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
                {/* Documents of a project lead to its pages also beside a new chat. */}
                <PreviewLinks
                  conversationId={inputs.conversationId ?? view.scopeKey}
                  isElsewhere={Boolean(remoteConversationId)}
                  openPage={panelTabs.openPage}
                  onError={(message) => toast.error(message)}
                >
                  <RightRailPanel
                    panelTabs={panelTabs}
                    tabs={tabs}
                    isLoading={isLoading}
                    inputs={inputs}
                  />
                </PreviewLinks>
              </PublishingProvider>
            </TaskStoreProvider>
          </BackgroundWorkProvider>
        </FileTabsProvider>
      </PanelTabsProvider>
    </div>
  );
}
