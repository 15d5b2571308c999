import { PERMISSION_MODES, type PermissionMode } from '../../shared/permission-mode';
import {
  getWindowStorage,
  parseStoredRecord,
  readStoredText,
  writeStoredText,
} from './navigation/window-storage';

const KEY = 'vostrel.modelSelection.v1';

interface StoredModes {
  permissionMode?: unknown;
  /**
   * The permission modes of projects that have one of their own, by project ID. All other projects use
   * `permissionMode`.
   */
  ofProjects?: Readonly<Record<string, unknown>>;
}

const readModes = (): StoredModes =>
  parseStoredRecord(readStoredText(getWindowStorage('localStorage'), KEY)) ?? {};

const storeModes = (modes: StoredModes) =>
  writeStoredText(getWindowStorage('localStorage'), KEY, JSON.stringify(modes));

export const parsePermissionMode = (value: unknown): PermissionMode =>
  PERMISSION_MODES.find((mode) => mode === value) ?? 'full_access';

export function readStoredPermissionMode(projectId: string | null): PermissionMode {
  const { permissionMode, ofProjects } = readModes();
  return parsePermissionMode(ofProjects?.[projectId ?? ''] ?? permissionMode);
}

/** If the project has a permission mode of its own, changes that. Otherwise, changes the default mode. */
export function storePermissionMode(permissionMode: PermissionMode, projectId: string | null) {
  const modes = readModes();
  if (projectId && modes.ofProjects?.[projectId])
    storeProjectPermissionMode(projectId, permissionMode);
  else storeModes({ ...modes, permissionMode });
}

/** Gives a project a permission mode of its own. */
export function storeProjectPermissionMode(
  projectId: string,
  permissionMode: PermissionMode,
): void {
  const modes = readModes();
  storeModes({ ...modes, ofProjects: { ...modes.ofProjects, [projectId]: permissionMode } });
}
