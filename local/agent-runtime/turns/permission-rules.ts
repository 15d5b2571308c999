import { PERMISSION_MODES, type PermissionMode } from '../../runtime-link';

export function readPermissionMode(value: unknown): PermissionMode | null {
  return PERMISSION_MODES.find((mode) => mode === value) ?? null;
}

/**
 * How far a tool call reaches: it only looks, it looks at pages on which the user may be signed in or at
 * what his server prints, it stays in the project or the application's own browser, it can change
 * anything on this computer or beyond, or it asks the user by itself.
 */
export type Reach = 'look' | 'look_signed_in' | 'project' | 'anywhere' | 'asks_itself';

export const isReadOnly = (reach: Reach): boolean => reach === 'look' || reach === 'look_signed_in';

export function needsPermission(mode: PermissionMode, reach: Reach, isForGuest = false): boolean {
  // What asks by itself does not say for whom, and what is the user's to see is nobody else's.
  if (reach === 'asks_itself' || reach === 'look_signed_in') return isForGuest;
  if (reach === 'look' || mode === 'full_access') return false;
  return mode === 'ask_first' || reach === 'anywhere';
}

const LOOKING_TOOLS = new Set([
  'browser_status',
  'browser_snapshot',
  'browser_tab_list',
  'browser_wait_for',
  // Its log has whatever the server prints of those who use it.
  'preview_status',
]);

const PRESSING_TOOLS = new Set([
  'browser_click',
  'browser_fill',
  'browser_press',
  'browser_select_option',
]);

/** What the host of a page reads, or what is done there in the user's name. */
const reachesHost = (name: string, { url }: Record<string, unknown>): boolean =>
  PRESSING_TOOLS.has(name) || Boolean(url);

/** Environment values and Drive files have approvals of their own on the desktop. */
export function getDesktopToolReach(
  name: string,
  capabilityType: string,
  input: Record<string, unknown> = {},
  isLocal = false,
): Reach {
  if (LOOKING_TOOLS.has(name)) return 'look_signed_in';
  // The one names a program of this computer, and the other runs it, with files that may have changed.
  if (name === 'preview_configure' || name === 'preview_run') return 'anywhere';
  switch (capabilityType) {
    case 'google_drive':
    case 'env-values':
      return 'asks_itself';
    case 'browser':
      return reachesHost(name, input) && !isLocal ? 'anywhere' : 'project';
    case 'preview':
      return 'project';
    default:
      return 'anywhere';
  }
}
