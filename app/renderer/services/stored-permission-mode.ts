import { PERMISSION_MODES, type PermissionMode } from '../../shared/permission-mode';
import {
  parseStoredRecord,
  readStored,
  windowStorage,
  writeStored,
} from './navigation/window-storage';

/** How much agents may do in new chats: what the user chose last. */
const KEY = 'vostrel.modelSelection.v1';

interface StoredModes {
  permissionMode?: unknown;
  /** Of projects that the user does not trust as he does the others. */
  ofProjects?: Readonly<Record<string, unknown>>;
}

const readModes = (): StoredModes =>
  parseStoredRecord(readStored(windowStorage('localStorage'), KEY)) ?? {};

const storeModes = (modes: StoredModes) =>
  writeStored(windowStorage('localStorage'), KEY, JSON.stringify(modes));

export const knownPermissionMode = (value: unknown): PermissionMode =>
  PERMISSION_MODES.find((mode) => mode === value) ?? 'full_access';

export function readStoredPermissionMode(projectId: string | null): PermissionMode {
  const { permissionMode, ofProjects } = readModes();
  return knownPermissionMode(ofProjects?.[projectId ?? ''] ?? permissionMode);
}

/** What is chosen in a project that has a mode of its own is nobody else's. */
export function storePermissionMode(permissionMode: PermissionMode, projectId: string | null) {
  const modes = readModes();
  if (projectId && modes.ofProjects?.[projectId]) storeProjectMode(projectId, permissionMode);
  else storeModes({ ...modes, permissionMode });
}

/** Gives a project a mode of its own. */
export function storeProjectMode(projectId: string, permissionMode: PermissionMode): void {
  const modes = readModes();
  storeModes({ ...modes, ofProjects: { ...modes.ofProjects, [projectId]: permissionMode } });
}
