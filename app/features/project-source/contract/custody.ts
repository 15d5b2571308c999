import { createEventChannel, createRequestChannel } from '../../../shared/channels/channel';
import type { IpcResult } from '../../../shared/ipc-result';

/**
 * Where a project's code is stored. “forge” stands for Vostrel Git, and “prompt-gh” means that the user has to sign in
 * to GitHub first.
 */
export type CustodyRoute = 'local' | 'github' | 'prompt-gh' | 'forge';

export type SourceStorageProvider = 'vostrel' | 'github';

export interface CustodyProbeOptions {
  /** Whether the user has declined a backup of this project. */
  declined?: boolean;
  /** The git host that was chosen for this project. If it is missing, the account's default is used. */
  sourceProvider?: SourceStorageProvider;
}

export interface CustodyProbeAnswer {
  route: CustodyRoute;
  ghAccount: string | null;
  /** The full name of the GitHub repository that the folder already belongs to. */
  existingGitHubRepo: string | null;
  /** Whether the checked-out branch has at least one commit. */
  pushEligible: boolean;
  /** A suggested name for a new repository on GitHub. */
  suggestedName: string;
  requiresGitInit: boolean;
  gitInitializedByVostrel: boolean;
}

export type CustodyFailureReason =
  'checkpoint' | 'mint' | 'push' | 'too-large' | 'diverged' | 'offline';

/** The state of a project's backup. Times are in milliseconds since 1970. */
export type ManagedCustodyState =
  | { kind: 'idle' }
  | { kind: 'working'; lastBackedUpAt?: number }
  | {
      kind: 'backed-up';
      at: number;
      /** The number of files that the backup doesn't contain, such as files with secrets. */
      excluded: number;
      /** Files and folders that can't be read. The backup keeps their last saved version. */
      unreadable?: string[];
    }
  | {
      kind: 'failed';
      reason: CustodyFailureReason;
      /** Whether a retry may succeed without the user doing anything. The window then retries automatically. */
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
  /** The chat that is currently shown. Its worktree is backed up even if its agent hasn't changed anything. */
  conversationId?: string | null;
}

/** Channels through which the window requests backups of projects, and learns whether they have succeeded. */
export const custodyChannels = {
  custodyProbe: createRequestChannel<
    [path: string, options?: CustodyProbeOptions],
    IpcResult<CustodyProbeAnswer>
  >('project:custody-probe', 2),
  /** Backs a project up, and returns once the backup has ended. The outcome is reported by `custodyStateChanged`. */
  custodyRequestBackup: createRequestChannel<[request: BackupRequest], { success: boolean }>(
    'custody:request-backup',
    1,
  ),
  custodyGetState: createRequestChannel<[projectId: string], ManagedCustodyState>(
    'custody:get-state',
    1,
  ),
  custodyStateChanged: createEventChannel<CustodyStateChange>('custody:state-changed'),
};
