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
  isWriteToken,
  livesLongEnough,
} from './forge-custody-client';
import { hasLostItsPlace } from './managed-checkout';
import { pushCheckpoint } from './push-checkpoint';

export interface BackupInput {
  projectId: string;
  projectPath: string;
  identity: GitIdentity;
  /** The worktrees to save after the project's own folder, by the ids of their chats. */
  findChats?: () => Promise<ReadonlyMap<string, string>>;
  /** False once nobody may want this backup any more. */
  isCurrent?: () => boolean;
}

/** A folder of a project, and the name under which its states are kept. */
export interface SavedFolder {
  path: string;
  ref: string;
}

export interface CheckoutToInitialize {
  projectId: string;
  /** Without links. */
  projectPath: string;
  /** The repository of the project's checkpoints. */
  checkpointRepository: string;
  checkpointSha: string;
  pushBaseUrl: string;
  certificate: string | null;
}

export interface BackupServices {
  client: Pick<ForgeCustodyClient, 'refreshCapability' | 'mintWrite'>;
  checkpointRepositoryPath: (accountId: string, projectId: string) => Promise<string>;
  /** Makes the project a checkout of Vostrel Git; the caller holds its git lock, but not to send its main. */
  initializeCheckout?: (
    checkout: CheckoutToInitialize,
  ) => Promise<Pick<InitializedCheckout, 'sendMain'>>;
  checkpoint?: (request: CheckpointRequest) => Promise<CheckpointResult>;
  push?: typeof pushCheckpoint;
  now: () => number;
  wait: (ms: number) => Promise<unknown>;
}

/** What the folders of one backup share. */
export interface RoundServices extends BackupServices {
  /** Whether Vostrel Git is offered: the answer comes while the first folder is looked at. */
  offer: Promise<{ enabled: boolean }>;
}

/** Ends a backup early; without a failure because nobody wants it any more. */
export class BackupEnd extends Error {
  constructor(
    readonly failure: BackupFailure | null,
    cause?: unknown,
  ) {
    super(`The backup ended early: ${failure ?? 'it is no longer wanted'}.`, { cause });
  }
}

export interface Backup {
  /** Null when the host had this state already. */
  sha: string | null;
  tree: string;
  /** The files that were left out. */
  excluded: number;
  /** What could not be read, and stays as it was last saved. */
  unreadable: string[];
}

const MINT_WAITS_MS = [5000, 10_000];

const failAs =
  (failure: BackupFailure) =>
  (cause: unknown): never => {
    throw new BackupEnd(failure, cause);
  };

const checkpointInStore = async (request: CheckpointRequest) => {
  await ensureCheckpointRepository(request.repositoryPath);
  return createCheckpoint(request);
};

/**
 * Records the state of one folder and sends it to Vostrel Git, if the host does not have it already.
 * `isWanted` is asked before each step that others see: an account never sends another one's files.
 */
export async function runBackup(
  { projectId, identity }: BackupInput,
  { path, ref }: SavedFolder,
  accountId: string,
  isWanted: () => boolean,
  isThereAlready: (tree: string) => boolean,
  services: RoundServices,
): Promise<Backup> {
  const { client, checkpoint = checkpointInStore, push = pushCheckpoint, now, wait } = services;
  const check = () => {
    if (!isWanted()) throw new BackupEnd(null);
  };
  const checked = async <Answer>(step: () => Promise<Answer>): Promise<Answer> => {
    check();
    const answer = await step();
    check();
    return answer;
  };
  const mint = async (waits: readonly number[], forceRefresh = false): Promise<ForgeWriteToken> => {
    const answer = await checked(() => client.mintWrite(projectId, forceRefresh));
    if (isWriteToken(answer)) {
      return livesLongEnough(answer, now()) ? answer : failAs('short-lived-token')(null);
    }
    const [pause, ...later] = waits;
    if (answer.kind !== 'unavailable' || !pause) throw new BackupEnd(`mint-${answer.kind}`);
    await wait(pause);
    return mint(later, forceRefresh);
  };

  const folder = await realpath(path).catch(failAs('checkpoint'));
  const repositoryPath = await services
    .checkpointRepositoryPath(accountId, projectId)
    .catch(failAs('checkpoint'));
  const { commit, tree, excluded, conflicted, pruneError } = await checkpoint({
    projectPath: folder,
    repositoryPath,
    identity,
    ref,
  }).catch(failAs('checkpoint'));
  const isProject = ref === CHECKPOINT_REF;
  // What a chat works on is saved as it stands: it never becomes the project's history.
  if (pruneError || (conflicted && isProject)) {
    // The log names what the user has to look at.
    throw new BackupEnd('incomplete-checkpoint', pruneError ?? { conflicted });
  }
  const unreadable = excluded.flatMap(({ path, reason }) => (reason === 'unreadable' ? path : []));
  const saved = { tree, excluded: excluded.length - unreadable.length, unreadable };
  if (isThereAlready(tree) && !(isProject && (await hasLostItsPlace(folder)))) {
    return { sha: null, ...saved };
  }

  const { enabled } = await checked(() => services.offer);
  if (!enabled) throw new BackupEnd('mint-disabled');
  const token = await mint(MINT_WAITS_MS);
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
  // It moves branches, which a chat's worktree has of its own.
  if (isProject) {
    const setUp = async () => {
      const initialized = await withProjectGitLock(folder, initialize);
      check();
      // Chats and the user go on meanwhile.
      await initialized?.sendMain();
    };
    await setUp().catch((error) => {
      if (error instanceof BackupEnd) throw error;
      failAs(error instanceof UserHistoryError ? 'history-of-user' : 'setup')(error);
    });
  }

  const send = ({ token, pushBaseUrl, certificate }: ForgeWriteToken) => {
    check();
    return push({ repositoryPath, projectId, pushBaseUrl, certificate, token, sha: commit, ref });
  };
  let outcome = await send(token);
  if (outcome.status === 'unauthorized') outcome = await send(await mint([], true));
  if (outcome.status !== 'pushed') throw new BackupEnd(`push-${outcome.status}`);
  return { sha: outcome.sha, ...saved };
}
