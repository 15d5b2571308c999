/** How the project's app is probed before it counts as ready; 30 s unless told otherwise. */
export type PreviewReadinessCheck =
  | {
      type: 'http';
      /** The expected address unless told otherwise. */
      url?: string;
      /** Any from 200 to 299 unless told otherwise. */
      expectStatus?: number[];
      timeoutMs?: number;
    }
  | {
      type: 'port';
      port: number;
      /** 127.0.0.1 unless told otherwise. */
      host?: string;
      timeoutMs?: number;
    };

/** The user's consent to one shell command in one folder. Only the main process gives it. */
export interface PreviewShellApproval {
  version: number;
  approvedAt: string;
  fingerprint: string;
  shellType: 'sh' | 'cmd';
  approvedBy: 'main';
}

/** How the dev server of a project is started: its recipe. */
export interface PreviewConfig {
  version: number;
  /** Absolute, inside the project. */
  cwd: string;
  /** An absolute path; empty where a shell command takes its place. */
  command: string;
  args: string[];
  env?: Record<string, string>;
  /** Where the running app shows; on this computer. */
  expectedUrl: string;
  readinessCheck: PreviewReadinessCheck;
  shell?: { enabled: boolean; command: string; approval?: PreviewShellApproval };
}

type PreviewPhase = 'unconfigured' | 'starting' | 'running' | 'stopped' | 'failed';

/**
 * Why a start failed whose server never answered as it should. The last line of its log says what was in
 * the way.
 */
export const PREVIEW_TIMEOUT = 'Preview readiness timed out.';
/** How the reason begins where the server has ended instead. */
export const PREVIEW_ENDED_EARLY = 'Preview exited before becoming ready';
/** The server has found its port taken. */
export const PREVIEW_PORT_CONFLICT = 'Preview port conflict.';
/** The same, by the preview of another chat. Where the page runs, its API or the like has found no port. */
export const PREVIEW_CHAT_CONFLICT = 'Preview port conflict with another chat.';

export const isPortConflict = (lastError: string | null | undefined): boolean =>
  lastError === PREVIEW_PORT_CONFLICT || lastError === PREVIEW_CHAT_CONFLICT;

/** What becomes of a workspace's dev server. */
export interface PreviewRuntimeRecord {
  phase: PreviewPhase;
  /** Where the server really answers, which need not be where its recipe expects it. */
  expectedUrl: string | null;
  lastError: string | null;
  lastExitCode: number | null;
  /** The newest lines that it printed, without secrets. */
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
  /** Needed for a shell command that the user has not approved yet. */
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
