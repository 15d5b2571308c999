import { PERMISSION_MODES, type PermissionMode } from '../../runtime-link';

export function readPermissionMode(value: unknown): PermissionMode | null {
  return PERMISSION_MODES.find((mode) => mode === value) ?? null;
}

/** What a tool call can read or change. This determines whether it needs the user's permission. */
export type ToolCallAccessLevel =
  /** The tool call only reads data and changes nothing. */
  | 'look'
  /** The tool call reads pages on which the user may be signed in, or the output of the user's server. */
  | 'look_signed_in'
  /** The tool call can change only the project and the application's built-in browser. */
  | 'project'
  | 'anywhere'
  /** The tool itself asks the user for permission. */
  | 'asks_itself';

export const isReadOnlyAccessLevel = (accessLevel: ToolCallAccessLevel): boolean =>
  accessLevel === 'look' || accessLevel === 'look_signed_in';

export function needsPermission(
  mode: PermissionMode,
  accessLevel: ToolCallAccessLevel,
  isForGuest = false,
): boolean {
  // At these access levels, a call needs permission only if it is made for a collaborator, because it could, for
  // example, read pages on which the host is signed in.
  if (accessLevel === 'asks_itself' || accessLevel === 'look_signed_in') return isForGuest;
  if (accessLevel === 'look' || mode === 'full_access') return false;
  return mode === 'ask_first' || accessLevel === 'anywhere';
}

const READING_TOOLS = new Set([
  'browser_status',
  'browser_snapshot',
  'browser_tab_list',
  'browser_wait_for',
  'preview_status',
]);

const INTERACTING_TOOLS = new Set([
  'browser_click',
  'browser_fill',
  'browser_press',
  'browser_select_option',
]);

const interactsWithWebsite = (name: string, { url }: Record<string, unknown>): boolean =>
  INTERACTING_TOOLS.has(name) || Boolean(url);

export function getDesktopToolAccessLevel(
  toolName: string,
  capabilityType: string,
  input: Record<string, unknown> = {},
  isLocalPage = false,
): ToolCallAccessLevel {
  if (READING_TOOLS.has(toolName)) return 'look_signed_in';
  // These tools can run any program on this computer, so their effects aren't limited to the project.
  if (toolName === 'preview_configure' || toolName === 'preview_run') return 'anywhere';
  switch (capabilityType) {
    case 'google_drive':
    case 'env-values':
      return 'asks_itself';
    case 'browser':
      return interactsWithWebsite(toolName, input) && !isLocalPage ? 'anywhere' : 'project';
    case 'preview':
      return 'project';
    default:
      return 'anywhere';
  }
}
