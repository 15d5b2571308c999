import { join } from 'node:path';
import { messageOf } from '../../../../../base/common/message-of';
import { quoteForShell } from '../../../../../base/common/quote-for-shell';
import {
  GitUnanswered,
  getBranchName,
  getProjectFolderOfWorktree,
  hasGitEntry,
  isChatWorktree,
  returnOnGitError,
  runGit,
  runGitListCommand,
} from '../../../../../base/node/git';
import { listSubmodules } from './inner-repository';
import { nameCommits } from './name-commits';

/**
 * Returns a warning about a nested repository that was committed without its files, or an empty text. This can only
 * happen if someone commits with git itself.
 */
async function describeNestedRepository(root: string): Promise<string> {
  const output = await runGit(['submodule', 'status'], root).then(() => '', messageOf);
  const [, path] = /no submodule mapping found in \.gitmodules for path '(.+)'/.exec(output) ?? [];
  if (!path) return '';
  return `“${path}” is a Git repository of its own and was committed without its files, so nobody else has them. To mend it, run git rm --cached ${quoteForShell(path)}, move ${path}/.git elsewhere and commit again.`;
}

/**
 * Returns the end of a sentence that names the user's own commits in a submodule, if the chat's commits are based on
 * them.
 */
async function nameOwnCommits(root: string, path: string, commit: string): Promise<string> {
  if (!isChatWorktree(root)) return '';
  const own = await runGit(['rev-parse', 'HEAD'], join(getProjectFolderOfWorktree(root), path));
  const common = await runGit(['merge-base', commit, own], join(root, path));
  const list = ['log', '-z', '--format=%s', common, '--not', '--remotes'];
  const subjects = await runGitListCommand(list, join(root, path));
  const named = nameCommits(subjects.map((subject) => ({ subject })));
  return named && `, with your ${named}`;
}

/**
 * Returns a warning about files that other people can't fetch after a merge, because they are in a nested repository or
 * in a submodule's unpushed commits. The text is empty if there are none.
 */
export const tellWhatOthersLack = (root: string): Promise<string> =>
  findWhatOthersLack(root).catch((error) => {
    if (!(error instanceof GitUnanswered)) throw error;
    return 'Git took too long to say whether others get all submodules.';
  });

async function findWhatOthersLack(root: string): Promise<string> {
  const notes = [await describeNestedRepository(root)];
  for (const path of await listSubmodules(root)) {
    const folder = join(root, path);
    if (!hasGitEntry(folder)) continue;
    const commit = await runGit(['rev-parse', '--verify', `HEAD:${path}`], root).catch(
      returnOnGitError(''),
    );
    const missing = ['rev-list', '--max-count=1', commit, '--not', '--remotes'];
    if (!commit || !(await runGit(missing, folder).catch(returnOnGitError('')))) continue;
    const branch = await runGit(['symbolic-ref', 'HEAD'], root).then(getBranchName, () => 'main');
    const push = `git -C ${quoteForShell(folder)} push origin ${commit}:refs/heads/${branch}`;
    const own = await nameOwnCommits(root, path, commit).catch(returnOnGitError(''));
    notes.push(
      `The submodule “${path}” is at a commit that only this computer has, so nobody else can fetch it. To push it${own}, run ${push}`,
    );
  }
  return notes.filter(Boolean).join('\n');
}
