/*
 * Draws the Files tool: a row of tabs, buttons for the active file, and a viewer chosen by the
 * kind of its tab. The state comes from useFileTabs, and clicks go back to the owner, which
 * publishes a new state that renders the tool again. Copy and Download act on the viewer through a
 * shared ref, so they work on the content that is on screen. If no tab is visible, a message takes
 * the place of the whole tool.
 */
import { Check, Copy, Download, X } from 'lucide-react';
import { type Ref, useEffect, useMemo, useRef } from 'react';
import { classNames, EmptyState, Icon, IconButton } from '../../kit';
import type { RightRailBodyProps } from '../../screen-interfaces';
import { joinPath } from '../../services/links/project-path';
import { usePlatform } from '../../services/platform/platform-provider';
import { CodeFilePanel, type CodeFilePanelHandle } from '../../transcript/files/code-file-panel';
import { FilePreview } from '../documents/file-preview';
import { MarkdownDocumentViewer } from '../documents/markdown-document-viewer';
import { getAttachedFile, getProjectFile } from '../documents/opened-file';
import { WireframePreviewPane } from '../documents/wireframe-preview-pane';
import { type FileTab, fileTabLabel } from './file-tab';
import { activeFileTab, type FilePlace, getVisibleFileTabs } from './file-tabs';
import { useFileTabs } from './file-tabs-context';
import './files-tab-body.css';

interface FileContentProps {
  tab: FileTab;
  place: FilePlace | null;
  isShown: boolean;
  /**
   * Receives the handle through which the header copies and downloads the content. A wireframe
   * doesn't set it.
   */
  ref: Ref<CodeFilePanelHandle>;
}

/**
 * Used while the place is null, so that both fields can be read without a check.
 */
const NOWHERE = { projectPath: null, remoteConversationId: null };

/** Shows the content of an open file in the viewer for its type. */
function FileContent({ tab, place, isShown, ref }: FileContentProps) {
  const platform = usePlatform();
  const { projectPath, remoteConversationId } = place ?? NOWHERE;
  // Only a preview can come from an attachment. For the other kinds this is null, which makes the
  // file below a project file.
  const source = tab.kind === 'preview' ? tab.source : null;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the source of a tab never changes
  const file = useMemo(
    () =>
      source?.type === 'attachment'
        ? getAttachedFile(platform, tab.path, source)
        : getProjectFile(platform, { projectPath, remoteConversationId }, tab.path),
    [platform, projectPath, remoteConversationId, tab.path],
  );
  // The Markdown viewer and the preview get the file object from above. The code panel gets the
  // path and folder instead and loads the file itself, again when the refresh token changes.
  switch (tab.kind) {
    case 'markdown':
      return <MarkdownDocumentViewer {...tab} file={file} ref={ref} />;
    case 'file':
      return (
        <CodeFilePanel
          path={tab.path}
          projectPath={projectPath}
          remoteConversationId={remoteConversationId}
          refreshToken={tab.refreshToken}
          target={tab.target}
          ref={ref}
        />
      );
    case 'preview':
      return <FilePreview tab={tab} file={file} ref={ref} />;
    case 'wireframe':
      // The wireframe pane is the one viewer that is told whether the panel is on screen. It gets
      // no ref, which is why the header shows neither Copy nor Download for it.
      return <WireframePreviewPane tab={tab} projectPath={projectPath} isShown={isShown} />;
  }
}

interface FileTabItemProps {
  tab: FileTab;
  tooltip: string;
  isActive: boolean;
  /** Whether this is the only tab. It is then shown as a title, which can be neither selected nor closed. */
  isOnly: boolean;
  onChoose(): void;
  onClose(): void;
}

function FileTabItem({ tab, tooltip, isActive, isOnly, onChoose, onClose }: FileTabItemProps) {
  const label = fileTabLabel(tab);
  const item = useRef<HTMLElement>(null);
  // A link can activate a tab that is scrolled out of the row. The value "nearest" moves the row
  // as little as possible and not at all if the tab is already visible. A lone tab doesn't set the
  // ref, so nothing happens for it.
  useEffect(() => {
    if (isActive) item.current?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }, [isActive]);
  if (isOnly) {
    return (
      <span className="file-tab file-tab--only" title={tooltip}>
        {label}
      </span>
    );
  }
  return (
    <span ref={item} className={classNames('file-tab', isActive && 'is-active')}>
      <button
        type="button"
        className="file-tab__name"
        title={tooltip}
        aria-current={isActive}
        onClick={onChoose}
      >
        {label}
      </button>
      <button
        type="button"
        className="file-tab__close"
        title="Close"
        aria-label={`Close ${label}`}
        onClick={onClose}
      >
        <Icon icon={X} size={12} />
      </button>
    </span>
  );
}

/** The “Files” tool of the side panel. It has a tab for each file that was opened from the chat. */
export function FilesTabBody({
  projectPath,
  remoteConversationId,
  isPanelActive,
}: RightRailBodyProps) {
  const { owner, state, place } = useFileTabs();
  const content = useRef<CodeFilePanelHandle>(null);
  const tabs = getVisibleFileTabs(state);
  const active = activeFileTab(state);
  // The active tab falls back to the first visible one, so null means that this chat has no
  // visible tabs. The hooks must stay above this return, because React needs them to run in the
  // same order on each render.
  if (!active) {
    return projectPath || remoteConversationId ? (
      <EmptyState
        kind="files"
        title="No files open yet"
        description="File and document links in the chat will open here."
      />
    ) : (
      <p className="right-rail__empty">
        No active project. Open a project from the sidebar to read its files.
      </p>
    );
  }
  const isCopied = state.copiedTabId === active.id;
  // The check mark appears only after copying has finished. If copying fails, markCopied is
  // skipped and the click handler drops the error. The ID is that of the tab active at the click,
  // even if the user selects another one before copying ends.
  const copy = async () => {
    await content.current?.copy();
    owner.markCopied(active.id);
  };
  // A project file gets its full path: a.ts in /p becomes /p/a.ts. An attachment has another scope
  // and keeps its own path, since it doesn't lie in the project folder.
  const getFullPath = ({ scope, path }: FileTab) =>
    place?.projectPath && scope === place.scopeKey ? joinPath(place.projectPath, path) : path;
  // The active tab can be compared by identity because both helpers return the objects held in the
  // state. The key of FileContent is the tab ID, so another tab gets a new viewer and nothing such
  // as a scroll position is carried over. The memoized file relies on this too, since it ignores
  // changes of the source.
  return (
    <div className="file-viewer">
      <header className="file-viewer__header">
        {/* biome-ignore lint/a11y/useSemanticElements: a fieldset is only meant for forms */}
        <div role="group" aria-label="Open files" className="file-viewer__tabs">
          {tabs.map((tab) => (
            <FileTabItem
              key={tab.id}
              tab={tab}
              tooltip={getFullPath(tab)}
              isActive={tab === active}
              isOnly={tabs.length === 1}
              onChoose={() => owner.select(tab.id)}
              onClose={() => owner.close(tab.id)}
            />
          ))}
        </div>
        {active.kind === 'markdown' && (
          <IconButton
            icon={isCopied ? Check : Copy}
            title="Copy"
            onClick={() => void copy().catch(() => {})}
          />
        )}
        {active.kind !== 'wireframe' && (
          <IconButton
            icon={Download}
            title="Download"
            onClick={() => void content.current?.download()}
          />
        )}
      </header>
      <div className="file-viewer__content">
        <FileContent
          key={active.id}
          tab={active}
          place={place}
          isShown={isPanelActive}
          ref={content}
        />
      </div>
    </div>
  );
}
