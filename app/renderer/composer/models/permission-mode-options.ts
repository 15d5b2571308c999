/*
 * Defines the permission modes in the order in which the menu shows them, from asking before
 * changes to never asking. The selector also looks up its current value here and renders nothing
 * for a mode without an entry.
 */
import { FolderPen, Hand, LockOpen } from 'lucide-react';
import type { PermissionMode } from '../../../shared/permission-mode';
import type { IconGlyph } from '../../kit';

interface PermissionModeOption {
  value: PermissionMode;
  label: string;
  help: string;
  icon: IconGlyph;
}

export const permissionModeOptions: readonly PermissionModeOption[] = [
  {
    value: 'ask_first',
    label: 'Ask first',
    help: 'Read anywhere. Ask before changing files.',
    icon: Hand,
  },
  {
    value: 'project_access',
    label: 'Project access',
    help: 'Read anywhere. Change this project without asking.',
    icon: FolderPen,
  },
  {
    value: 'full_access',
    label: 'Full access',
    help: 'Read and change anywhere without asking.',
    icon: LockOpen,
  },
];
