/** The condition under which the project's app counts as ready. The timeout defaults to 30 seconds. */
export type PreviewReadinessCheck =
  | {
      type: 'http';
      /** The URL that must respond before the app counts as ready. Defaults to the app's `expectedUrl`. */
      url?: string;
      /** Defaults to any status from 200 to 299. */
      expectStatus?: number[];
      timeoutMs?: number;
    }
  | {
      type: 'port';
      port: number;
      /** Defaults to 127.0.0.1. */
      host?: string;
      timeoutMs?: number;
    };

/** The user's approval of one shell command in one folder. Only the main process creates it. */
export interface PreviewShellApproval {
  version: number;
  approvedAt: string;
  fingerprint: string;
  shellType: 'sh' | 'cmd';
  approvedBy: 'main';
}

/** The preview configuration: how to start the development server of a project. */
export interface PreviewConfig {
  version: number;
  /** The working directory of the command: an absolute path inside the project. */
  cwd: string;
  /** The absolute path of the program, or an empty string if a shell command is used instead. */
  command: string;
  args: string[];
  env?: Record<string, string>;
  /** The address of the running app, which must be on this computer. */
  expectedUrl: string;
  readinessCheck: PreviewReadinessCheck;
  shell?: { enabled: boolean; command: string; approval?: PreviewShellApproval };
}

type PreviewPhase = 'unconfigured' | 'starting' | 'running' | 'stopped' | 'failed';

/** The error if the server didn't become ready in time. The last line of the server's log then contains the reason. */
export const PREVIEW_TIMEOUT = 'Preview readiness timed out.';
/** The error if a server that was started outside Vostrel has ended or no longer responds. */
export const PREVIEW_DETACHED = 'Attached preview is no longer ready.';
/** The text with which the error message begins if the preview server exited before it was ready. */
export const PREVIEW_ENDED_EARLY = 'Preview exited before becoming ready';
/** A line in the log that means that the server wasn't started, because its packages couldn't be installed. */
export const PREVIEW_INSTALL_FAILED = 'The app’s packages could not be installed.';
/** The error if another program uses the server's port. */
export const PREVIEW_PORT_CONFLICT = 'Preview port conflict.';
/** Don't reword this error, because it is compared with the errors in saved preview states. */
export const PREVIEW_CHAT_CONFLICT = 'Preview port conflict with another chat.';

export const isPortConflict = (lastError: string | null | undefined): boolean =>
  lastError === PREVIEW_PORT_CONFLICT || lastError === PREVIEW_CHAT_CONFLICT;

/** The state of a workspace's development server. */
export interface PreviewRuntimeRecord {
  phase: PreviewPhase;
  /** The URL of the running app. Its port may differ from the configured one, for example if that port was in use. */
  expectedUrl: string | null;
  lastError: string | null;
  lastExitCode: number | null;
  /** Whether the starting server has accepted a request for its page, but is taking unusually long to answer it. */
  isBuildingPage?: boolean;
  /** The latest lines of the server's output, without secrets. */
  logsTail: string[];
  updatedAt: string;
}

export interface PreviewStateChange {
  workspaceId: string;
  previewRuntime: PreviewRuntimeRecord;
}

export interface PreviewConfigUpdate {
  workspaceId: string;
  config: PreviewConfig;
  /** Proves that the user has approved the shell command. Only required for a new or changed command. */
  shellApprovalToken?: string;
}

export interface ShellApprovalRequest {
  workspaceId: string;
  cwd: string;
  command: string;
}

export interface ShellApprovalGrant {
  approvalToken: string;
  expiresAt: string;
}
