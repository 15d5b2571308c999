import { GIT_HOOK_TIMEOUT_MS, listWithGit, runGit } from '../../../../../base/node/git';
import { fetchPinnedGitBranch } from '../custody/pinned-fetch';
import type { PinnedRemote } from '../custody/pinned-remote';
import { readHead } from '../workspace/worktrees/take-over-state';
import { findLostSubmodule, foldersOf, leavingFormerSubmodules } from './former-submodules';
import { keepingPrivateFiles } from './keep-private-files';

/** Brings a checkout to a commit that follows its own. */
type MoveForward = (root: string, commit: string) => Promise<unknown>;

/** Git forgets a new file that is staged, and in no commit, when a file is to come where its folder is. */
async function assertStagedFilesStay(root: string, commit: string): Promise<void> {
  const flags = ['--name-only', '--no-renames', '--diff-filter=A', '-z', 'HEAD'];
  const staged = await listWithGit(['diff-index', '--cached', ...flags, '--'], root);
  if (staged.length === 0) return;
  const coming = new Set(await listWithGit(['diff-tree', '-r', ...flags, commit, '--'], root));
  const lost = staged.find((name) => foldersOf(name).some((folder) => coming.has(folder)));
  if (lost) throw new Error(`${lost} would be lost.`);
}

/** As git does it, which refuses rather than touch a file that has changes. */
export const fastForward: MoveForward = async (root, commit) => {
  await assertStagedFilesStay(root, commit);
  const lost = await findLostSubmodule(root, commit);
  if (lost) throw new Error(`${lost} would be lost.`);
  // Quiet: the list of what comes can be longer than what may be read.
  const flags = ['--quiet', '--ff-only', '--no-edit', '--no-overwrite-ignore'];
  return runGit(['merge', ...flags, commit], root, { timeoutMs: GIT_HOOK_TIMEOUT_MS });
};

/**
 * Fetches the branch that is checked out from exactly this address, and brings the checkout forward to
 * it; nothing is ever merged here. The caller holds the checkout's lock.
 */
export async function followBranch(
  root: string,
  remote: PinnedRemote,
  branch: string,
  moveForward = fastForward,
): Promise<void> {
  const before = await readHead(root);
  const fetched = await fetchPinnedGitBranch(root, remote, branch);
  const commit = await runGit(['rev-parse', '--verify', `${fetched}^{commit}`], root);
  const now = await readHead(root);
  if (now.branch !== before.branch || now.commit !== before.commit) {
    throw new Error(
      'The checkout changed while fetching. Inspect Git status before pulling again.',
    );
  }
  await keepingPrivateFiles(root, commit, () =>
    leavingFormerSubmodules(root, commit, () => moveForward(root, commit)),
  );
}
