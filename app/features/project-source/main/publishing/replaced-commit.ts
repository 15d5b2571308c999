import { succeeds } from '../../../../../base/common/succeeds';
import { runGit } from '../../../../../base/node/git';

/**
 * The commit that a remote has of a checked-out branch, once an amend or a rebase has put another in its
 * place here. What others have pushed was never this branch's own.
 */
export async function findReplacedCommit(
  root: string,
  branch: string,
  sent: string,
): Promise<string | undefined> {
  if (!sent || (await succeeds(runGit(['merge-base', '--is-ancestor', sent, 'HEAD'], root))))
    return;
  const earlier = ['reflog', 'show', '--format=%H', `refs/heads/${branch}`];
  const commits = await runGit(earlier, root).catch(() => '');
  return commits.split('\n').find((commit) => commit === sent);
}
