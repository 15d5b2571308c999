/*
 * Commits the files of a sandbox on a generated branch, pushes the commit, and returns the
 * revision that describes it. All steps run within `exclusive` for the workspace, and private
 * paths are excluded before anything is staged.
 */
import { excludeSensitivePathsFromGit } from '../../app/features/runtime-handoff/main/private-files/sensitive-paths';
import { assertClean } from '../../app/features/runtime-handoff/main/source/checkout-checks';
import { exclusive } from '../../app/features/runtime-handoff/main/source/handoff-lock';
import { isCloudGeneratedBranchName } from '../../app/features/runtime-handoff/main/source/revision';
import {
  type HandoffWorkspace,
  readBranchName,
} from '../../app/features/runtime-handoff/main/source/workspace';
import type { HandoffRevision } from '../../app/shared/runtime-handoff';

const IDENTITY = { name: 'Cloud', email: 'cloud@vostrel.invalid' };

/**
 * Saves and pushes the work of a chat that was started in the cloud. Such a chat has no branch yet, so this creates
 * one.
 */
export const saveAndPush = (
  workspace: HandoffWorkspace,
  branch: string,
): Promise<HandoffRevision> =>
  exclusive(workspace, async () => {
    const { git, read, host } = workspace;
    if (!isCloudGeneratedBranchName(branch)) throw new Error('Invalid handoff branch.');
    // `-C` creates the branch, or resets it to the current commit. A second save is already on the
    // branch and skips this.
    if ((await readBranchName(workspace)) !== branch)
      await git(['switch', '--quiet', '-C', branch]);
    await excludeSensitivePathsFromGit(workspace);
    await git(['add', '--all', '--', '.']);
    const by = ['-c', `user.name=${IDENTITY.name}`, '-c', `user.email=${IDENTITY.email}`];
    const message = 'Save work before moving between local and cloud';
    // `--allow-empty` lets a save without changes succeed too, and gives a new repository its
    // first commit.
    await git([...by, 'commit', '--quiet', '--allow-empty', '-m', message]);
    await assertClean(workspace);
    const sha = await read('rev-parse', 'HEAD');
    // Pushes the commit by its hash, so the remote branch points to exactly the returned `sha`.
    await git(['push', '--no-verify', '--', host.url, `${sha}:refs/heads/${branch}`]);
    return {
      repository: host.repository,
      branch,
      sha,
      author_name: IDENTITY.name,
      author_email: IDENTITY.email,
    };
  });
