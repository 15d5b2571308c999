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
  answerOf,
  type CheckpointGit,
  describeGitFailure,
  runCheckpointGit,
} from './checkpoint-git';
import { COMPRESSED_ATTRIBUTES } from './compressed-files';

/** The newest checkpoint of the project's own folder; each one's parent is the one before. */
export const CHECKPOINT_REF = 'refs/vostrel/checkpoints';

const OF_CHATS = 'refs/vostrel/chats/';

/** The checkpoint of the worktree in which a chat works. It stays when the chat goes. */
export const checkpointRefOfChat = (conversationId: string): string => OF_CHATS + conversationId;

/** Elsewhere nobody finds what a power cut has left of them. */
export const canLoseCheckpoints = process.platform !== 'win32';

const looked = new Set<string>();

/** What a power cut has damaged is made anew, as the successor of what the host has. */
async function removeDamaged(repository: string): Promise<void> {
  if (looked.has(repository)) return;
  looked.add(repository);
  const parts = ['objects', 'refs', 'HEAD'].map((name) => join(repository, name));
  const [damaged] = await findEmptyFiles(...parts);
  if (!damaged) return;
  console.warn(`[custody] ${damaged} is empty: the checkpoints are begun anew.`);
  await rm(repository, { recursive: true, force: true });
}

/** Makes the private repository of a project's checkpoints where there is none yet. */
export async function ensureCheckpointRepository(
  repository: string,
  git: CheckpointGit = runCheckpointGit,
): Promise<void> {
  const isMade = () => pathExists(join(repository, 'HEAD'));
  await removeDamaged(repository);
  if (await isMade()) return;
  const parent = dirname(repository);
  await ensurePrivateDirectory(parent);
  // Made aside: whatever ends this, there is a whole repository or none.
  const aside = `${repository}.new-${process.pid}`;
  // Nothing of the user's own template belongs there, and it may lack a folder.
  const init = ['-c', 'init.defaultBranch=main', 'init', '--quiet', '--bare', '--template='];
  try {
    await answerOf(
      git(['--git-dir', aside, ...init], parent),
      'Could not create the checkpoint repository.',
    );
    await chmod(aside, 0o700);
    // What a filter would keep elsewhere, as large files often are, belongs to the backup.
    await mkdir(join(aside, 'info'));
    const attributes = ['* -filter\n', ...COMPRESSED_ATTRIBUTES].join('');
    await writePrivateFileAtomically(join(aside, 'info/attributes'), attributes);
    await rename(aside, repository);
    await flushFolder(parent);
  } catch (error) {
    await rm(aside, { recursive: true, force: true });
    // Another process may have been faster.
    if (!(await isMade())) throw error;
  }
}

/** Null before the first checkpoint. */
export async function readCheckpointTip(
  repository: string,
  project: string,
  ref: string,
  git: CheckpointGit,
): Promise<string | null> {
  const written = await readRefFile(repository, ref);
  if (written) return written;
  const read = ['--git-dir', repository, 'rev-parse', '--verify', '--quiet', ref];
  const result = await git(read, project);
  if (result.code === 0) return result.stdout.trim();
  if (result.code === 1 && !result.spawnError) return null;
  const why = `Could not read the checkpoint history (git exited ${result.code}).`;
  throw new Error(describeGitFailure(result, why));
}

/**
 * The first commit of a new project, which Vostrel has made: the checkpoints go on from there, as the
 * project's own history does. Null where there is none.
 */
export async function takeOverBaseline(
  repository: string,
  project: string,
  git: CheckpointGit,
): Promise<string | null> {
  const baseline = (await git(['config', '--get', BASELINE_KEY], project)).stdout.trim();
  if (!baseline) return null;
  const fetch = ['--git-dir', repository, 'fetch', '--quiet', '--no-tags', project];
  const { code } = await git([...fetch, `${baseline}:${CHECKPOINT_REF}`], project);
  return code === 0 ? baseline : null;
}
