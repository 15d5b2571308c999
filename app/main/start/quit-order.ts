import type { SERVICES } from './start-order';

/** What ends before the process does, in this order. */
export const QUIT_ORDER: readonly (keyof typeof SERVICES)[] = [
  'keptTexts',
  'wakeRecovery',
  'openPermissionPrompts',
  'fileWatch',
  'gitDiffs',
  'gitFileActions',
  'gitWorktrees',
  'gitActions',
  'projectShell',
  'projectWatch',
  'googleDriveRequests',
  'providerSignInRequests',
  'credentialRequests',
  'signIn',
  'sessionRequests',
  'browserWorkspaceRequests',
  'projectAccess',
  'projectCheckouts',
  'mainBackendRequests',
  'filePreview',
  'wireframePreviews',
  'gitContext',
  'browserWorkspaces',
  'backendLifecycle',
];
