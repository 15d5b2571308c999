import { event, request } from '../../../shared/channels/channel';
import type { IpcResult } from '../../../shared/ipc-result';

/** Where a project's code is kept; "prompt-gh" while the user has to sign in to GitHub first. */
export type CustodyRoute = 'local' | 'github' | 'prompt-gh' | 'forge';

export type SourceStorageProvider = 'vostrel' | 'github';

export interface CustodyProbeOptions {
  /** The user wants no backup of this project. */
  declined?: boolean;
  /** The project's own; absent: the account's choice. */
  sourceProvider?: SourceStorageProvider;
}

export interface CustodyProbeAnswer {
  route: CustodyRoute;
  ghAccount: string | null;
  /** The full name of the repository on GitHub that the folder already belongs to. */
  existingGitHubRepo: string | null;
  /** A branch with a commit is checked out. */
  pushEligible: boolean;
  /** For a repository on GitHub. */
  suggestedName: string;
  requiresGitInit: boolean;
  gitInitializedByVostrel: boolean;
}

export type CustodyFailureReason =
  'checkpoint' | 'mint' | 'push' | 'too-large' | 'diverged' | 'offline';

/** How a project's backup stands. Times are milliseconds since 1970. */
export type ManagedCustodyState =
  | { kind: 'idle' }
  | { kind: 'working'; lastBackedUpAt?: number }
  | {
      kind: 'backed-up';
      at: number;
      /** The files that were left out. */
      excluded: number;
      /** The files and folders that can't be read: they stay as they were last saved. */
      unreadable?: string[];
    }
  | {
      kind: 'failed';
      reason: CustodyFailureReason;
      /** To ask again later can help; the window does so. */
      willRetry: boolean;
      lastBackedUpAt?: number;
    };

export interface CustodyStateChange {
  projectId: string;
  state: ManagedCustodyState;
}

export interface BackupRequest {
  projectId: string;
  projectPath: string;
  /** The chat on screen: its worktree is saved also when its agent has changed nothing. */
  conversationId?: string | null;
}

/** Backups of the work in projects. */
export const custodyChannels = {
  custodyProbe: request<
    [path: string, options?: CustodyProbeOptions],
    IpcResult<CustodyProbeAnswer>
  >('project:custody-probe', 2),
  /** Answers once the backup has ended; how it went is told as a state. */
  custodyRequestBackup: request<[request: BackupRequest], { success: boolean }>(
    'custody:request-backup',
    1,
  ),
  custodyGetState: request<[projectId: string], ManagedCustodyState>('custody:get-state', 1),
  custodyStateChanged: event<CustodyStateChange>('custody:state-changed'),
};
