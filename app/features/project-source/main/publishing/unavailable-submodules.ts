import { join } from 'node:path';
import { getErrorMessage } from '../../../../../base/common/message-of';
import { quoteForShell } from '../../../../../base/common/quote-for-shell';
import {
  GitUnanswered,
  getBranchName,
  getProjectFolderOfWorktree,
  hasGitEntry,
  isChatWorktree,
  returnOnGitError,
  runGit,
  runGitAndSplitOutputAtNul,
} from '../../../../../base/node/git';
import { formatCommitSubjects } from './commit-subjects';
import { listSubmodules } from './nested-repositories';

/**
 * Returns a warning about a nested repository that was committed without its files, or an empty string if there is
 * none. Vostrel refuses such commits, but users and agents can create them with git itself.
 */
async function describeNestedRepository(root: string): Promise<string> {
  const output = await runGit(['submodule', 'status'], root).then(() => '', getErrorMessage);
  const path = /no submodule mapping found in \.gitmodules for path '(.+)'/.exec(output)?.[1];
  if (!path) return '';
  return `“${path}” is a separate Git repository and was committed without its files, so others can’t get them. To add the files, run git rm --cached ${quoteForShell(path)}, move ${path}/.git elsewhere and commit again.`;
}

/**
 * Returns a phrase that names the user's own commits in a submodule, or an empty string if there are none. These
 * commits would be pushed together with the chat's commits.
 */
async function listOwnCommits(root: string, path: string, commit: string): Promise<string> {
  if (!isChatWorktree(root)) return '';
  const usersSubmodule = join(getProjectFolderOfWorktree(root), path);
  const usersCommit = await runGit(['rev-parse', 'HEAD'], usersSubmodule);
  const commonCommit = await runGit(['merge-base', commit, usersCommit], join(root, path));
  const list = ['log', '-z', '--format=%s', commonCommit, '--not', '--remotes'];
  const subjects = await runGitAndSplitOutputAtNul(list, join(root, path));
  const quotedSubjects = formatCommitSubjects(subjects.map((subject) => ({ subject })));
  return quotedSubjects && `, including your ${quotedSubjects}`;
}

/**
 * Returns a warning about files that other people can't fetch after a merge, because they are in a nested repository or
 * in a submodule's unpushed commits. The text is empty if there are none.
 */
export const describeUnavailableSubmodules = (root: string): Promise<string> =>
  findUnavailableFiles(root).catch((error) => {
    if (!(error instanceof GitUnanswered)) throw error;
    return 'Git took too long to check the submodules. If a submodule has new commits, push them, so that others can get them.';
  });

/** Returns a warning if the project uses an unpushed commit of the submodule, and an empty string otherwise. */
async function describeUnpushedSubmodule(root: string, path: string): Promise<string> {
  const folder = join(root, path);
  if (!hasGitEntry(folder)) return '';
  const readCommit = runGit(['rev-parse', '--verify', `HEAD:${path}`], root);
  const commit = await readCommit.catch(returnOnGitError(''));
  if (!commit) return '';
  const listUnpushed = ['rev-list', '--max-count=1', commit, '--not', '--remotes'];
  const unpushedCommit = await runGit(listUnpushed, folder).catch(returnOnGitError(''));
  if (!unpushedCommit) return '';

  // Suggests a branch name for the submodule: the name of the project's current branch, or `main` if no branch is
  // checked out.
  const branch = await runGit(['symbolic-ref', 'HEAD'], root).then(getBranchName, () => 'main');
  const command = `git -C ${quoteForShell(folder)} push origin ${commit}:refs/heads/${branch}`;
  const ownCommitsPhrase = await listOwnCommits(root, path, commit).catch(returnOnGitError(''));
  return `The submodule “${path}” uses a commit that isn’t pushed yet, so others can’t get it. To push it${ownCommitsPhrase}, run ${command}`;
}

async function findUnavailableFiles(root: string): Promise<string> {
  const warnings = [await describeNestedRepository(root)];
  for (const path of await listSubmodules(root)) {
    warnings.push(await describeUnpushedSubmodule(root, path));
  }
  return warnings.filter(Boolean).join('\n');
}
