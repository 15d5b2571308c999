/*
 * Renders the search button and the "New project" button, whose click opens a panel with two ways
 * to add a project. Whether the panel is open is state of the action list, while the entries get a
 * close function and call it themselves before they run an action. The entries are exported
 * separately and take their first label and their role from the caller, so another menu can show
 * them as well.
 */
import { FolderInput, FolderPlus, Search } from 'lucide-react';
import { useState } from 'react';
import { Icon, PickerItem, PickerPanel } from '../kit';
import { getLabelsForOperatingSystem } from '../services/platform/system-terms';

export interface AddProjectActions {
  onStartNewProject(): void;
  onOpenExistingFolder(): void;
}

/** The two menu entries that add a project: a new one, or an existing folder. */
export function AddProjectItems({
  onStartNewProject,
  onOpenExistingFolder,
  startLabel,
  role,
  onClose,
}: AddProjectActions & { startLabel: string; role?: string; onClose(): void }) {
  // Builds a click handler for an entry. The menu is closed before the action starts, so it closes
  // even if the action throws.
  const closeAndRun = (action: () => void) => () => {
    onClose();
    action();
  };
  return (
    <>
      <PickerItem
        role={role}
        icon={<Icon icon={FolderPlus} />}
        onClick={closeAndRun(onStartNewProject)}
      >
        {startLabel}
      </PickerItem>
      <PickerItem
        role={role}
        icon={<Icon icon={FolderInput} />}
        onClick={closeAndRun(onOpenExistingFolder)}
      >
        Open existing folder
      </PickerItem>
    </>
  );
}

/** The sidebar's buttons for searching chats and adding a project. */
export function SidebarActionList({
  onOpenSearch,
  ...beginnings
}: AddProjectActions & { onOpenSearch(): void }) {
  // The button element is held in state instead of a ref object: setting it renders again, and the
  // panel then gets the element it is placed against. It is null during the first render.
  const [row, setRow] = useState<HTMLElement | null>(null);
  const [isOpen, setIsOpen] = useState(false);
  const close = () => setIsOpen(false);
  return (
    <>
      <button type="button" title="Search chats" className="u-nav-row" onClick={onOpenSearch}>
        <Icon icon={Search} />
        <span className="u-nav-row__text">Search</span>
        <kbd>{getLabelsForOperatingSystem().shortcut('G')}</kbd>
      </button>
      <button
        ref={setRow}
        type="button"
        title="New project"
        aria-haspopup="menu"
        aria-expanded={isOpen}
        className="u-nav-row"
        onClick={() => setIsOpen(!isOpen)}
      >
        <Icon icon={FolderPlus} />
        <span className="u-nav-row__text">New project</span>
      </button>
      <PickerPanel
        open={isOpen}
        onClose={close}
        referenceElement={row}
        placement="bottom-start"
        ariaLabel="New project"
      >
        <AddProjectItems {...beginnings} startLabel="Start new project" onClose={close} />
      </PickerPanel>
    </>
  );
}
