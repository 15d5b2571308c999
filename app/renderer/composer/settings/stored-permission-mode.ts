/*
 * Keeps the permission mode in localStorage as a small JSON record, and checks it against the
 * known modes when it is read back.
 */
import { PERMISSION_MODES, type PermissionMode } from '../../../shared/permission-mode';
import {
  parseStoredRecord,
  readStored,
  windowStorage,
  writeStored,
} from '../../services/navigation/window-storage';

/** How much agents may do in new chats: what the user chose last. */
const KEY = 'vostrel.modelSelection.v1';

/**
 * A value that is missing or not in the list, such as undefined from an absent record, becomes
 * 'full_access'.
 */
export const knownPermissionMode = (value: unknown): PermissionMode =>
  PERMISSION_MODES.find((mode) => mode === value) ?? 'full_access';

export const readStoredPermissionMode = (): PermissionMode =>
  knownPermissionMode(
    parseStoredRecord(readStored(windowStorage('localStorage'), KEY))?.permissionMode,
  );

export const storePermissionMode = (permissionMode: PermissionMode): void =>
  writeStored(windowStorage('localStorage'), KEY, JSON.stringify({ permissionMode }));
