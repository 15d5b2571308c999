/*
 * Describes the menu of a project as data, for both places that the `menu` parameter names. The
 * caller's functions do the work, while the conditions here combine the project's own permissions
 * with state from outside: sharing, downloads and a missing folder. The actions hold the inputs
 * they were created with, so they must be created again when that state changes.
 */
import {
  AppWindow,
  Archive,
  Download,
  FolderOpen,
  FolderSymlink,
  LogOut,
  Trash2,
  UserPlus,
} from 'lucide-react';
import { SharingUnavailableHint } from '../../projects/sharing/sharing-unavailable-hint';
import type { Project } from '../../services/cloud/projects/project';
import { getLabelsForOperatingSystem } from '../../services/platform/system-terms';
import type { SidebarAction } from '../sidebar-action';
import { getSharingHint, type SharingState, shareActionDisabledReason } from './sharing-hint';

export interface ProjectActionInputs {
  sharing: SharingState;
  /** Whether the project folder is missing on disk. This refers to the project whose menu is open. */
  isFolderMissing: boolean;
  /** The IDs of the projects whose files are being downloaded to this computer. */
  checkoutSetups: ReadonlySet<string>;
  isCheckoutBusy: boolean;
  openAsTab(project: Project): void;
  share(project: Project): void;
  retrySharingCheck(project: Project): void;
  download(project: Project): void;
  linkFolder(project: Project): void;
  openFolder(project: Project): Promise<void>;
  archiveProjectChats(project: Project): Promise<void>;
  removeProject(project: Project): Promise<void>;
  leaveProject(project: Project): Promise<void>;
}

/**
 * Any role except “member” counts as owning, even a missing one. This decides between “Remove” and
 * “Leave project”, so a project gets exactly one of them.
 */
const isOwn = ({ access_role }: Project) => access_role !== 'member';

export function createProjectActions(
  inputs: ProjectActionInputs,
  menu: 'header' | 'selector',
): SidebarAction<Project>[] {
  const { sharing, checkoutSetups, isCheckoutBusy, isFolderMissing } = inputs;
  // One download blocks downloading and linking for all projects. While project A downloads, its
  // entry shows the progress label and a spinner, and that of project B is just disabled.
  const isFolderBusy = isCheckoutBusy || checkoutSetups.size > 0;
  return [
    { id: 'tab', label: 'Open as new tab', icon: AppWindow, run: inputs.openAsTab },
    {
      id: 'share',
      label: 'Share',
      icon: UserPlus,
      isBusy: () => sharing.isChecking,
      disabledReason: (project) => shareActionDisabledReason(project, sharing),
      aside(project) {
        // `menu` affects nothing but this hint. The retry button gets a function only if the hint
        // allows a retry.
        const hint = getSharingHint(project, sharing, menu);
        return (
          hint && (
            <SharingUnavailableHint
              reason={hint.reason}
              checking={sharing.isChecking}
              onRetry={hint.canRetry ? () => inputs.retrySharingCheck(project) : undefined}
            />
          )
        );
      },
      run: inputs.share,
    },
    {
      id: 'download',
      label: ({ id }) => (checkoutSetups.has(id) ? 'Downloading project...' : 'Download project'),
      icon: Download,
      // Compared with `true`, so the entry stays hidden while the permission is unknown.
      isOffered: ({ can_download_project }) => can_download_project === true,
      isBusy: ({ id }) => checkoutSetups.has(id),
      isDisabled: () => isFolderBusy,
      run: inputs.download,
    },
    {
      id: 'link',
      label: 'Link existing folder',
      icon: FolderSymlink,
      // A missing folder is reason enough to offer linking, even if the project itself doesn't
      // allow it.
      isOffered: (project) => project.can_link_existing_folder === true || isFolderMissing,
      isDisabled: () => isFolderBusy,
      run: inputs.linkFolder,
    },
    {
      id: 'folder',
      label: getLabelsForOperatingSystem().openFolder,
      icon: FolderOpen,
      // Stays visible but disabled for a project without a path, unlike the entry in a chat's
      // menu, which is left out.
      isDisabled: ({ path }) => !path,
      run: inputs.openFolder,
    },
    { id: 'archive', label: 'Archive chats', icon: Archive, run: inputs.archiveProjectChats },
    {
      id: 'remove',
      label: 'Remove',
      icon: Trash2,
      isDangerous: true,
      isOffered: isOwn,
      run: inputs.removeProject,
    },
    {
      id: 'leave',
      label: 'Leave project',
      icon: LogOut,
      isDangerous: true,
      isOffered: (project) => !isOwn(project),
      run: inputs.leaveProject,
    },
  ];
}
