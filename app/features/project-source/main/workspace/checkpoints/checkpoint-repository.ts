import { chmod, mkdir, rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { flushFolder } from '../../../../../../base/node/atomic-file';
import { findEmptyFiles, readRefFile } from '../../../../../../base/node/git';
import { pathExists } from '../../../../../../base/node/path-exists';
import {
  ensurePrivateDirectory,
  writePrivateFileAtomically,
} from '../../../../../../base/node/private-file';
import { BASELINE_KEY } from '../../starters/starter-baseline';
import {
  type CheckpointGit,
  describeGitFailure,
  getGitOutput,
  runGitForCheckpoint,
} from './checkpoint-git';
import { COMPRESSED_ATTRIBUTES } from './compressed-files';

/** The ref of the project folder's newest checkpoint. The parent of each checkpoint is the previous one. */
export const CHECKPOINT_REF = 'refs/vostrel/checkpoints';

const CHAT_REF_PREFIX = 'refs/vostrel/chats/';

/** Returns the ref for checkpoints of a chat's worktree. It remains after the chat has been deleted. */
export const getChatCheckpointRef = (conversationId: string): string =>
  CHAT_REF_PREFIX + conversationId;

export const canDetectDamagedCheckpoints = process.platform !== 'win32';

const checkedRepositories = new Set<string>();

/** Deletes a repository that was damaged by a power cut. The next checkpoint creates a new one. */
async function removeDamaged(repository: string): Promise<void> {
  if (checkedRepositories.has(repository)) return;
  checkedRepositories.add(repository);
  const parts = ['objects', 'refs', 'HEAD'].map((name) => join(repository, name));
  const [damaged] = await findEmptyFiles(...parts);
  if (!damaged) return;
  console.warn(`[custody] ${damaged} is empty, so new checkpoints start without a history.`);
  await rm(repository, { recursive: true, force: true });
}

/** Creates the private repository for a project's checkpoints if it doesn't exist yet. */
export async function ensureCheckpointRepository(
  repository: string,
  git: CheckpointGit = runGitForCheckpoint,
): Promise<void> {
  const isCreated = () => pathExists(join(repository, 'HEAD'));
  await removeDamaged(repository);
  if (await isCreated()) return;
  const parent = dirname(repository);
  await ensurePrivateDirectory(parent);
  // Creates the repository under a temporary name, so that an interruption can't leave an incomplete one.
  const temporaryPath = `${repository}.new-${process.pid}`;
  // Ignores the user's git template, which may add unwanted files or lack a required folder.
  const init = ['-c', 'init.defaultBranch=main', 'init', '--quiet', '--bare', '--template='];
  try {
    await getGitOutput(
      git(['--git-dir', temporaryPath, ...init], parent),
      'Could not create the checkpoint repository.',
    );
    await chmod(temporaryPath, 0o700);
    // Creates an attributes file that disables git filters such as Git LFS, because checkpoints need the original
    // contents of the files.
    await mkdir(join(temporaryPath, 'info'));
    const attributes = ['* -filter\n', ...COMPRESSED_ATTRIBUTES].join('');
    await writePrivateFileAtomically(join(temporaryPath, 'info/attributes'), attributes);
    await rename(temporaryPath, repository);
    await flushFolder(parent);
  } catch (error) {
    await rm(temporaryPath, { recursive: true, force: true });
    // Ignores the error if another process has created the repository in the meantime.
    if (!(await isCreated())) throw error;
  }
}

/** Returns the newest commit of the checkpoint history, or null if there is none yet. */
export async function readCheckpointTip(
  repository: string,
  project: string,
  ref: string,
  git: CheckpointGit,
): Promise<string | null> {
  const commit = await readRefFile(repository, ref);
  if (commit) return commit;
  const read = ['--git-dir', repository, 'rev-parse', '--verify', '--quiet', ref];
  const result = await git(read, project);
  if (result.code === 0) return result.stdout.trim();
  if (result.code === 1 && !result.spawnError) return null;
  const message = `Could not read the checkpoint history (git exited ${result.code}).`;
  throw new Error(describeGitFailure(result, message));
}

/**
 * Fetches the project's first commit if Vostrel has made it, so that the checkpoints continue from there. Returns null
 * if there is no such commit.
 */
export async function importFirstProjectCommit(
  checkpointRepository: string,
  project: string,
  git: CheckpointGit,
): Promise<string | null> {
  const { stdout } = await git(['config', '--get', BASELINE_KEY], project);
  const firstCommit = stdout.trim();
  if (!firstCommit) return null;
  const fetch = ['--git-dir', checkpointRepository, 'fetch', '--quiet', '--no-tags', project];
  const { code } = await git([...fetch, `${firstCommit}:${CHECKPOINT_REF}`], project);
  return code === 0 ? firstCommit : null;
}
