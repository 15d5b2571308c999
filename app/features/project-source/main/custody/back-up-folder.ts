import { realpath } from 'node:fs/promises';
import { withProjectGitLock } from '../../../../../base/node/git';
import type { GitIdentity } from '../publishing/commit';
import {
  type InitializedCheckout,
  UserHistoryError,
} from '../publishing/initialize-managed-checkout';
import {
  CHECKPOINT_REF,
  ensureCheckpointRepository,
} from '../workspace/checkpoints/checkpoint-repository';
import {
  type CheckpointRequest,
  type CheckpointResult,
  createCheckpoint,
} from '../workspace/checkpoints/create-checkpoint';
import type { BackupFailure } from './backup-failures';
import {
  type ForgeCustodyClient,
  type ForgeWriteToken,
  isTokenValidForPush,
  isWriteToken,
} from './forge-custody-client';
import { isDisconnectedFromVostrelGit } from './managed-checkout';
import { pushCheckpoint } from './push-checkpoint';

export interface BackupInput {
  projectId: string;
  projectPath: string;
  identity: GitIdentity;
  /** Returns a map from the IDs of chats to their worktrees, which are backed up after the project folder. */
  findChats?: () => Promise<ReadonlyMap<string, string>>;
  /** Returns false once the backup must stop, because access to the project folder has changed. */
  isCurrent?: () => boolean;
}

/** A folder of a project, and the ref under which its checkpoints are stored. */
export interface SavedFolder {
  path: string;
  ref: string;
}

export interface CheckoutToInitialize {
  projectId: string;
  /** The path with all symbolic links resolved. */
  projectPath: string;
  /** The path of the repository that contains the project's checkpoints. */
  checkpointRepository: string;
  checkpointSha: string;
  pushBaseUrl: string;
  certificate: string | null;
}

export interface BackupServices {
  client: Pick<ForgeCustodyClient, 'refreshCapability' | 'mintWrite'>;
  checkpointRepositoryPath: (accountId: string, projectId: string) => Promise<string>;
  /**
   * Connects the project folder with Vostrel Git. The caller must hold the folder's git lock, and release it before
   * calling `sendMain`.
   */
  initializeCheckout?: (
    checkout: CheckoutToInitialize,
  ) => Promise<Pick<InitializedCheckout, 'sendMain'>>;
  checkpoint?: (request: CheckpointRequest) => Promise<CheckpointResult>;
  push?: typeof pushCheckpoint;
  now: () => number;
  wait: (ms: number) => Promise<unknown>;
}

/** The services for backing up all folders of a project. */
export interface ProjectBackupServices extends BackupServices {
  offer: Promise<{ enabled: boolean }>;
}

/** Ends a backup early. `failure` is null if the backup is no longer wanted. */
export class BackupAborted extends Error {
  constructor(
    readonly failure: BackupFailure | null,
    cause?: unknown,
  ) {
    super(failure ? `The backup failed: ${failure}.` : 'The backup was canceled.', { cause });
  }
}

export interface Backup {
  /** The commit that was sent, or null if the host already had this state. */
  sha: string | null;
  tree: string;
  /** The number of files that the backup doesn't contain, such as files with secrets. */
  excluded: number;
  /** Files and folders that couldn't be read. The backup keeps their last saved version. */
  unreadable: string[];
}

const TOKEN_WAITS_MS = [5000, 10_000];

const rethrowAs =
  (failure: BackupFailure) =>
  (cause: unknown): never => {
    throw new BackupAborted(failure, cause);
  };

const checkpointInStore = async (request: CheckpointRequest) => {
  await ensureCheckpointRepository(request.repositoryPath);
  return createCheckpoint(request);
};

/**
 * Creates a checkpoint of a folder, and sends it to Vostrel Git unless it is already there. Stops as soon as
 * `canContinue` returns false, for example because another account has signed in.
 */
export async function backUpFolder(
  { projectId, identity }: BackupInput,
  { path, ref }: SavedFolder,
  accountId: string,
  canContinue: () => boolean,
  isAlreadyOnHost: (tree: string) => boolean,
  services: ProjectBackupServices,
): Promise<Backup> {
  const { client, checkpoint = checkpointInStore, push = pushCheckpoint, now, wait } = services;
  const check = () => {
    if (!canContinue()) throw new BackupAborted(null);
  };
  const checked = async <Answer>(step: () => Promise<Answer>): Promise<Answer> => {
    check();
    const answer = await step();
    check();
    return answer;
  };
  /** Requests a token for the push. If the service isn't available, tries again after each of the given delays. */
  const requestToken = async (
    waitsMs: readonly number[],
    forceRefresh = false,
  ): Promise<ForgeWriteToken> => {
    const answer = await checked(() => client.mintWrite(projectId, forceRefresh));
    if (isWriteToken(answer)) {
      if (isTokenValidForPush(answer, now())) return answer;
      throw new BackupAborted('short-lived-token', null);
    }
    const [nextWaitMs, ...laterWaitsMs] = waitsMs;
    if (answer.kind !== 'unavailable' || !nextWaitMs) {
      throw new BackupAborted(`mint-${answer.kind}`);
    }
    await wait(nextWaitMs);
    return requestToken(laterWaitsMs, forceRefresh);
  };

  const folder = await realpath(path).catch(rethrowAs('checkpoint'));
  const repositoryPath = await services
    .checkpointRepositoryPath(accountId, projectId)
    .catch(rethrowAs('checkpoint'));
  const { commit, tree, excluded, conflicted, pruneError } = await checkpoint({
    projectPath: folder,
    repositoryPath,
    identity,
    ref,
  }).catch(rethrowAs('checkpoint'));
  const isProjectFolder = ref === CHECKPOINT_REF;
  // Conflicts in a chat's checkpoint are acceptable, because the checkpoint never becomes part of the project's
  // history. Conflicts in the project folder count as a failure.
  if (pruneError || (conflicted && isProjectFolder)) {
    // Pass the cause to the log, so that the user can find the files that block the backup.
    throw new BackupAborted('incomplete-checkpoint', pruneError ?? { conflicted });
  }
  const unreadable = excluded.flatMap(({ path, reason }) => (reason === 'unreadable' ? path : []));
  const saved = { tree, excluded: excluded.length - unreadable.length, unreadable };
  if (isAlreadyOnHost(tree)) {
    // The project may have been removed and opened again. Its new repository on the host is then empty, so the
    // checkpoint has to be sent again.
    const hasLostRepository = isProjectFolder && (await isDisconnectedFromVostrelGit(folder));
    if (!hasLostRepository) return { sha: null, ...saved };
  }

  const { enabled } = await checked(() => services.offer);
  if (!enabled) throw new BackupAborted('mint-disabled');
  const token = await requestToken(TOKEN_WAITS_MS);
  const { pushBaseUrl, certificate } = token;
  const initialize = async () => {
    check();
    return services.initializeCheckout?.({
      projectId,
      projectPath: folder,
      checkpointRepository: repositoryPath,
      checkpointSha: commit,
      pushBaseUrl,
      certificate,
    });
  };
  // Connects the project folder with Vostrel Git. This may create or move the project's main branch. A chat's worktree
  // isn't connected, because it uses another branch.
  if (isProjectFolder) {
    try {
      const initialized = await withProjectGitLock(folder, initialize);
      check();
      // Push the main branch only after releasing the lock, so that neither chats nor the user have to wait.
      await initialized?.sendMain();
    } catch (error) {
      if (error instanceof BackupAborted) throw error;
      const failure = error instanceof UserHistoryError ? 'history-of-user' : 'setup';
      throw new BackupAborted(failure, error);
    }
  }

  const send = ({ token, pushBaseUrl, certificate }: ForgeWriteToken) => {
    check();
    return push({ repositoryPath, projectId, pushBaseUrl, certificate, token, sha: commit, ref });
  };
  let outcome = await send(token);
  if (outcome.status === 'unauthorized') {
    const newToken = await requestToken([], true);
    outcome = await send(newToken);
  }
  if (outcome.status !== 'pushed') throw new BackupAborted(`push-${outcome.status}`);
  return { sha: outcome.sha, ...saved };
}
