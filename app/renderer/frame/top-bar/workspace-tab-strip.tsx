/*
 * Renders one tab per open project, plus a button that opens a dialog for picking another project.
 * The tabs themselves are controlled by the parent: selecting, closing, creating and reordering
 * are only reported through callbacks, and the strip changes when new props arrive. The sole local
 * state is whether the dialog is open.
 */
import { Folder, FolderOpen, Plus, X } from 'lucide-react';
import { useState } from 'react';
import {
  Button,
  Icon,
  iconSizes,
  OverflowTooltip,
  RightRailTabStrip,
  ShortcutTooltip,
} from '../../kit';
import { getDistinctProjectName, type Project } from '../../services/cloud/projects/project';
import { OpenProjectInNewTabDialog } from './project-tab-picker';

export interface WorkspaceTabStripProps {
  /**
   * A tab without a project is shown with its own `label`; otherwise the name is derived from the
   * project.
   */
  workspaceTabs: readonly { id: string; label: string; project: Project | null }[];
  /**
   * If this is null, no tab is marked as selected.
   */
  activeWorkspaceTabId: string | null;
  onSelectWorkspaceTab(id: string): void;
  onCloseWorkspaceTab(id: string): void;
  onCreateWorkspaceTab(project: Project): void;
  /** Called with all IDs in their new order. */
  onReorderWorkspaceTabs(ids: string[]): void;
}

/** The tabs of the open projects, at the top of the window. */
export function WorkspaceTabStrip({
  workspaceTabs,
  activeWorkspaceTabId,
  onSelectWorkspaceTab,
  onCloseWorkspaceTab,
  onCreateWorkspaceTab,
  onReorderWorkspaceTabs,
}: WorkspaceTabStripProps) {
  // Reset only by the dialog's `onClose`. Choosing a project calls `onCreateWorkspaceTab` and
  // doesn't touch this value.
  const [isPicking, setIsPicking] = useState(false);
  // Has one entry per tab, including null for tabs without a project. Each label is computed
  // against the whole list, so opening or closing one tab can affect the label of another.
  const projects = workspaceTabs.map(({ project }) => project);
  return (
    <div className="workspace-tabs" data-close-tab-scope="workspace">
      <RightRailTabStrip
        ariaLabel="Open workspace tabs"
        scrollControlsPosition="end"
        activeInstanceId={activeWorkspaceTabId}
        onReorderInstances={onReorderWorkspaceTabs}
        trailing={
          <ShortcutTooltip label="Open a new tab">
            <Button
              variant="ghost"
              size="icon-sm"
              aria-label="Open a new tab"
              className="icon-button"
              aria-haspopup="dialog"
              onClick={() => setIsPicking(true)}
            >
              <Icon icon={Plus} size={iconSizes.sm} />
            </Button>
          </ShortcutTooltip>
        }
      >
        {workspaceTabs.map(({ id, label: name, project }) => {
          const label = project ? getDistinctProjectName(project, projects) : name;
          const isActive = id === activeWorkspaceTabId;
          return (
            <button
              key={id}
              type="button"
              role="tab"
              aria-selected={isActive}
              aria-keyshortcuts="Delete"
              data-side-panel-tab-instance-id={id}
              onClick={() => onSelectWorkspaceTab(id)}
              onKeyDown={({ key }) => {
                // The close icon is hidden from assistive technology and can't be focused, so this
                // key is the keyboard's way to close a tab.
                if (key === 'Delete') onCloseWorkspaceTab(id);
              }}
            >
              <Icon icon={isActive ? FolderOpen : Folder} />
              <OverflowTooltip label={label} className="workspace-tabs__label">
                {label}
              </OverflowTooltip>
              {/* Only for the mouse, because a tab can't contain another focusable element. The Delete key does the
                  same. */}
              <span
                aria-hidden="true"
                title={`Close ${label}`}
                className="right-rail-panel__tab-close"
                onClick={(event) => {
                  // The icon lies inside the tab's button. Without this, the click would bubble up
                  // and also select the tab that is being closed.
                  event.stopPropagation();
                  onCloseWorkspaceTab(id);
                }}
              >
                <Icon icon={X} size={12} />
              </span>
            </button>
          );
        })}
      </RightRailTabStrip>
      <OpenProjectInNewTabDialog
        open={isPicking}
        onClose={() => setIsPicking(false)}
        onChoose={onCreateWorkspaceTab}
      />
    </div>
  );
}
