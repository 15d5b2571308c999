/** The modes that determine what agents may do without asking the user. */
export const PERMISSION_MODES = ['ask_first', 'project_access', 'full_access'] as const;

export type PermissionMode = (typeof PERMISSION_MODES)[number];
