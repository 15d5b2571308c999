import { PERMISSION_MODES, type PermissionMode } from '../../runtime-link';

export function readPermissionMode(value: unknown): PermissionMode | null {
  return PERMISSION_MODES.find((mode) => mode === value) ?? null;
}

/**
 * How far a tool call reaches: it only looks, it stays in the project or the application's own
 * browser, it can change anything on this computer or beyond, or it asks the user by itself.
 */
export type Reach = 'look' | 'project' | 'anywhere' | 'asks_itself';

export function mustAsk(mode: PermissionMode, reach: Reach, isForGuest = false): boolean {
  // What asks by itself does not say for whom.
  if (reach === 'asks_itself') return isForGuest;
  if (reach === 'look' || mode === 'full_access') return false;
  return mode === 'ask_first' || reach === 'anywhere';
}

const LOOKING_TOOLS = new Set([
  'browser_status',
  'browser_snapshot',
  'browser_tab_list',
  'browser_wait_for',
  'preview_status',
]);

/** Environment values and Drive files have approvals of their own on the desktop. */
export function reachOfDesktopTool(name: string, capabilityType: string): Reach {
  if (LOOKING_TOOLS.has(name)) return 'look';
  // It names a program of this computer and its arguments, which a preview then runs.
  if (name === 'preview_configure') return 'anywhere';
  switch (capabilityType) {
    case 'google_drive':
    case 'env-values':
      return 'asks_itself';
    case 'browser':
    case 'preview':
      return 'project';
    default:
      return 'anywhere';
  }
}
