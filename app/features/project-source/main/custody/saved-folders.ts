import type { ManagedCustodyState } from '../../contract/custody';
import {
  CHECKPOINT_REF,
  getChatCheckpointRef,
} from '../workspace/checkpoints/checkpoint-repository';
import {
  BackupAborted,
  type BackupInput,
  backUpFolder,
  type ProjectBackupServices,
  type SavedFolder,
} from './back-up-folder';
import { affectsEveryFolder, type BackupFailure, SHOWN_FAILURES } from './backup-failures';

interface KnownFolder extends SavedFolder {
  failure: BackupFailure | null;
  /** The git tree of the last checkpoint that the host has accepted. */
  pushedTree?: string;
  excluded: number;
  unreadable: string[];
}

interface BackupRound {
  input: BackupInput;
  accountId: string;
  isWanted: () => boolean;
  services: ProjectBackupServices;
}

/** The ID of the backup commit pushed for each folder, or null if nothing was pushed. */
type SentCommits = (string | null)[];

const failureOf = (error: unknown): BackupFailure | null =>
  error instanceof BackupAborted ? error.failure : 'unexpected';

/** The backed-up folders of one project: the project folder, and the worktrees of its chats. */
export class SavedFolders {
  private readonly known = new Map<string, KnownFolder>();
  private areChatsKnown = true;

  async save(round: BackupRound): Promise<SentCommits | null> {
    const { projectPath, findChats } = round.input;
    const sentCommits: SentCommits = [];
    try {
      sentCommits.push(await this.saveOne({ path: projectPath, ref: CHECKPOINT_REF }, round));
      this.areChatsKnown = false;
      const chats = (await findChats?.()) ?? new Map<string, string>();
      this.areChatsKnown = true;
      const folders = [...chats].map(([id, path]) => ({ path, ref: getChatCheckpointRef(id) }));
      this.forgetOthers(folders);
      for (const folder of folders) sentCommits.push(await this.saveOne(folder, round));
    } catch (error) {
      const failure = failureOf(error);
      if (!failure || !SHOWN_FAILURES[failure]) return null;
      if (!this.areChatsKnown)
        console.error('[custody] the chats to back up could not be listed:', error);
    }
    return sentCommits;
  }

  describe(at: number): ManagedCustodyState {
    const folders = [...this.known.values()];
    const failures = folders.map(({ failure }) => failure).filter((failure) => failure !== null);
    if (!this.areChatsKnown) failures.push('mint-unavailable');
    const shownFailures = failures
      .map((failure) => SHOWN_FAILURES[failure])
      .filter((shown) => shown !== null);
    // If Vostrel will retry one of the failed backups, shows that failure, so that the user knows about the new
    // attempt.
    const shownFailure = shownFailures.find(({ willRetry }) => willRetry) ?? shownFailures[0];
    if (shownFailure) return { kind: 'failed', ...shownFailure };

    const unreadable = [...new Set(folders.flatMap((folder) => folder.unreadable))];
    // The worktrees exclude the same files as the project folder, so a sum would count these files several times.
    const excluded = Math.max(...folders.map((folder) => folder.excluded));
    return { kind: 'backed-up', at, excluded, ...(unreadable.length > 0 && { unreadable }) };
  }

  /** Forgets failed backups of folders that no longer need to be backed up. */
  private forgetOthers(folders: readonly SavedFolder[]): void {
    const currentRefs = new Set([CHECKPOINT_REF, ...folders.map(({ ref }) => ref)]);
    for (const [ref, { failure }] of this.known) {
      if (failure && !currentRefs.has(ref)) this.known.delete(ref);
    }
  }

  /**
   * Backs up one folder, and remembers the result. Throws only if the next folders would fail as well, for example
   * because the git host can't be reached.
   */
  private async saveOne(
    folder: SavedFolder,
    { input, accountId, isWanted, services }: BackupRound,
  ): Promise<string | null> {
    const pushedTree = this.known.get(folder.ref)?.pushedTree;
    try {
      const { sha, tree, excluded, unreadable } = await backUpFolder(
        input,
        folder,
        accountId,
        isWanted,
        (currentTree) => currentTree === pushedTree,
        services,
      );
      if (unreadable.length > 0) {
        console.warn('[custody] these files could not be read for a backup:', unreadable);
      }
      this.known.set(folder.ref, {
        ...folder,
        failure: null,
        pushedTree: tree,
        excluded,
        unreadable,
      });
      return sha;
    } catch (error) {
      const failure = failureOf(error);
      if (failure && SHOWN_FAILURES[failure]) {
        console.error(`[custody] ${folder.path} could not be backed up:`, error);
      }
      this.known.set(folder.ref, { ...folder, failure, excluded: 0, unreadable: [] });
      if (!failure || affectsEveryFolder(failure)) throw error;
      return null;
    }
  }
}
