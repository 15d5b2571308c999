import { runGit } from '../../../../../../base/node/git';
import type { UnmergedWork } from '../../../contract/branches';
import { readGitPublishState } from '../../publishing/publish-state';
import { validateBranchName } from '../branch-names';
import { isMergedIntoBase } from '../merge-checks';
import { resolveBranchStartPoint } from './branches';

/** Returns the commits and uncommitted changes of a worktree that aren't in its base branch yet. */
export async function findUnmergedWork(
  folder: string,
  baseBranch: string,
  mergedHead?: string | null,
): Promise<UnmergedWork> {
  const baseName = await validateBranchName(folder, baseBranch, 'Base branch');
  const base = await resolveBranchStartPoint(folder, baseName);
  const { branch, changedFiles, localHeadSha: head } = await readGitPublishState(folder);
  const work = { branch, commitCount: 0, changedFileCount: changedFiles.length };
  if (!head) return work;
  const lastMergedCommit = mergedHead && /^[0-9a-f]{40,64}$/.test(mergedHead) ? mergedHead : null;
  const command = ['rev-list', '--count', head, `^${base}`];
  if (lastMergedCommit) command.push(`^${lastMergedCommit}`);
  const commitCount = Number(await runGit(command, folder));
  // Compare the changes as well as the commits, because a squash merge creates a new commit with the same changes.
  if (
    commitCount === 0 ||
    (await isMergedIntoBase(folder, { base, head, lastSquashMergedCommit: lastMergedCommit }))
  )
    return work;
  return { ...work, commitCount };
}
