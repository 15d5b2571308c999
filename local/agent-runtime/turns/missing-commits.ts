/*
 * Compares the worktree's HEAD with the local main branch and its counterpart from origin, and
 * words a note about whichever has more missing commits. The ref list and HEAD's tree are read in
 * parallel, then the refs are counted. If nothing is missing or a git command fails, the
 * description is empty and the caller gets no error.
 */
import { runGit } from '../../../base/node/git';
import { getGitPath } from '../tools/runtime-git-path';
import type { CheckoutDescription } from './checkout-state';

/** The time limit for each git command, because the user is waiting for an answer. */
const PATIENCE_MS = 3000;

const FIELDS = '%(refname:short) %(objectname:short) %(tree)';

/** Returns a note for the model if the main branch has commits that are missing in the chat's worktree. */
export async function describeNewerCommitsOnMainBranch(
  folder: string,
  mainBranch: string,
): Promise<CheckoutDescription> {
  const git = (...args: string[]) =>
    runGit(args, folder, { gitPath: getGitPath(), timeoutMs: PATIENCE_MS });
  // for-each-ref prints only refs that exist, so a repository without origin still gets a result
  // for its local branch.
  const refNames = [`refs/heads/${mainBranch}`, `refs/remotes/origin/${mainBranch}`];
  try {
    const [refList, ownTree] = await Promise.all([
      git('for-each-ref', `--format=${FIELDS}`, ...refNames),
      git('rev-parse', 'HEAD^{tree}'),
    ]);
    const countMissingCommits = async (ref: string) => {
      const [name = '', commit = '', tree] = ref.split(' ');
      // Equal tree hashes mean identical files, so nothing is missing even if the commits differ,
      // for example after a squash merge.
      if (tree === ownTree) return { name, commit, count: 0 };
      const count = await git('rev-list', '--count', '--no-merges', `HEAD..${commit}`);
      return { name, commit, count: Number(count) };
    };
    const refs = refList.split('\n').filter(Boolean);
    const branches = await Promise.all(refs.map(countMissingCommits));
    const [newestBranch] = branches.sort((a, b) => b.count - a.count);
    if (!newestBranch?.count) return {};
    const { name, commit, count } = newestBranch;
    const commits = count === 1 ? '1 newer commit' : `${count} newer commits`;
    return {
      'Newer work': `${name} has ${commits} that this worktree lacks, up to ${commit}. If the task needs these commits or a missing file, first run git merge ${name}, which keeps uncommitted changes`,
    };
  } catch {
    return {};
  }
}
