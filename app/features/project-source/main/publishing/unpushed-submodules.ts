import { join } from 'node:path';
import { quoteForShell } from '../../../../../base/common/quote-for-shell';
import { hasGitEntry, runGit } from '../../../../../base/node/git';
import { listSubmodules } from './inner-repository';

/**
 * What a merge would bring to others without their being able to fetch it: commits of submodules that
 * their own origin does not have. A sentence for the user, who may or may not push there; empty where
 * there are none.
 */
export async function tellOfUnpushedSubmodules(root: string): Promise<string> {
  const notes: string[] = [];
  for (const path of await listSubmodules(root)) {
    const folder = join(root, path);
    if (!hasGitEntry(folder)) continue;
    const commit = await runGit(['rev-parse', '--verify', `HEAD:${path}`], root).catch(() => '');
    const missing = ['rev-list', '--max-count=1', commit, '--not', '--remotes'];
    if (!commit || !(await runGit(missing, folder).catch(() => ''))) continue;
    const branch = await runGit(['symbolic-ref', '--short', 'HEAD'], root).catch(() => 'main');
    const push = `git -C ${quoteForShell(folder)} push origin ${commit}:refs/heads/${branch}`;
    notes.push(
      `The submodule “${path}” is at a commit that only this computer has, so nobody else can fetch it. To push it, run ${push}`,
    );
  }
  return notes.join('\n');
}
