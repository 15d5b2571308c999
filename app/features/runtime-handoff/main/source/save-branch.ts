import { isCommitId } from '../../../../../base/common/commit-id';
import { getBranchName } from '../../../../../base/node/git';
import type { HandoffRevision } from '../../../../shared/runtime-handoff';
import {
  excludeSensitivePathsFromGit,
  untrackSensitivePaths,
} from '../private-files/sensitive-paths';
import { assertNoUnfinishedGitOperation, clearIndexVisibilityFlags } from './checkout-checks';
import { throwHandoffError } from './handoff-error';
import { exclusive } from './handoff-lock';
import { isValidAuthor, validHandoffBranch } from './revision';
import type { CommitIdentity } from './source-host';
import { getCheckoutChecksForGitHost } from './source-rules';
import { type HandoffWorkspace, readBranchName, readHeadCommit } from './workspace';

interface SaveOptions {
  /** The branch into which a pull request would merge the work. */
  base?: string | null;
  /** The author of commits if no name and email address are configured in git. */
  identity?: CommitIdentity;
  /** Throws if the handoff must not continue. Called before each step that can't be undone. */
  assertCurrent?: () => void;
}

const MESSAGE = 'Save work before moving between local and cloud';

const refOf = (branch: string) => `refs/heads/${branch}`;

async function readBase({ ask }: HandoffWorkspace, branch: string): Promise<string> {
  const noted = await ask('config', '--local', '--get', 'vostrel.baseBranch');
  const ofOrigin = () => ask('symbolic-ref', 'refs/remotes/origin/HEAD');
  return noted || (await ofOrigin()).replace(/^refs\/remotes\/origin\//, '') || branch;
}

async function readAuthor(
  { ask, host }: HandoffWorkspace,
  identity = host.identity,
): Promise<CommitIdentity> {
  const name = (await ask('config', 'user.name')) || identity?.name;
  const email = (await ask('config', 'user.email')) || identity?.email;
  if (name && email && isValidAuthor(name, email)) return { name, email };
  return throwHandoffError('A valid Git author is required.');
}

/** Returns the commits that the host has for these branches. */
async function readRemote(
  { read, host }: HandoffWorkspace,
  ...branches: string[]
): Promise<Map<string, string>> {
  const answer = await read('ls-remote', '--refs', host.url, ...branches.map(refOf));
  const commitsByBranch = new Map<string, string>();
  for (const line of answer.split('\n').filter(Boolean)) {
    const [sha, ref, ...more] = line.split(/\s+/);
    const branch = branches.find((name) => refOf(name) === ref);
    if (!isCommitId(sha) || !branch || more.length > 0) {
      throwHandoffError(
        'The remote branch could not be verified. Retry; local commits are retained.',
      );
    }
    commitsByBranch.set(branch, sha);
  }
  return commitsByBranch;
}

/** Pushes the base branch if the host doesn't have it, because pull requests need it there. */
async function publishBase(
  workspace: HandoffWorkspace,
  base: string,
  commit: string,
  assertOnBranch: () => Promise<void>,
): Promise<void> {
  const { read, git, host } = workspace;
  const sha = await read('rev-parse', '--verify', `${refOf(base)}^{commit}`);
  await git(['merge-base', '--is-ancestor', sha, commit]);
  await getCheckoutChecksForGitHost(workspace).assertCommit(workspace, sha);
  await assertOnBranch();
  // With this lease, the push can only create the branch. It can't replace a branch that others have pushed.
  const lease = `--force-with-lease=${refOf(base)}:`;
  await git(['push', lease, '--no-follow-tags', '--', host.url, `${sha}:${refOf(base)}`]);
  if ((await readRemote(workspace, base)).get(base) !== sha) {
    throwHandoffError('The remote did not confirm the PR base. Retry; local commits are retained.');
  }
}

async function commitAndPush(
  workspace: HandoffWorkspace,
  { base: wanted, identity, assertCurrent = () => {} }: SaveOptions,
): Promise<HandoffRevision> {
  const { git, read, host } = workspace;
  const rules = getCheckoutChecksForGitHost(workspace);
  const branch = getBranchName(await read('symbolic-ref', '--quiet', 'HEAD'));
  const base = wanted || (await readBase(workspace, branch));
  if (!validHandoffBranch(branch) || !validHandoffBranch(base)) {
    throwHandoffError('Select a valid source branch and PR base before moving this chat.');
  }
  await assertNoUnfinishedGitOperation(workspace);
  const author = await readAuthor(workspace, identity);
  const assertOnBranch = async () => {
    if ((await readBranchName(workspace)) !== branch) {
      throwHandoffError('The branch changed during handoff. Retry; local commits are retained.');
    }
    assertCurrent();
  };

  await assertOnBranch();
  await git(['add', '--all', '--', '.']);
  // Removes files with secrets once more, because new ones may have been created in the meantime.
  await untrackSensitivePaths(workspace);
  const isUnborn = !(await readHeadCommit(workspace));
  const hasChanges =
    isUnborn || (await git(['diff', '--cached', '--name-only', '-z', 'HEAD', '--'])) !== '';
  if (hasChanges) {
    await assertOnBranch();
    const by = ['-c', `user.name=${author.name}`, '-c', `user.email=${author.email}`];
    const empty = isUnborn ? ['--allow-empty'] : [];
    await git([...by, 'commit', '--quiet', ...empty, '-m', MESSAGE]);
  }
  await rules.assertClean(workspace);
  const sha = await read('rev-parse', 'HEAD');
  await rules.assertCommit(workspace, sha);

  const hasOtherBase = base !== branch;
  const remote =
    !hasChanges || hasOtherBase
      ? await readRemote(workspace, branch, ...(hasOtherBase ? [base] : []))
      : new Map<string, string>();
  if (hasOtherBase && !remote.has(base)) await publishBase(workspace, base, sha, assertOnBranch);
  await assertOnBranch();
  let confirmed = remote.get(branch);
  if (confirmed !== sha) {
    await git(['push', '--no-follow-tags', '--', host.url, `${sha}:${refOf(branch)}`]);
    confirmed = (await readRemote(workspace, branch)).get(branch);
  }
  await assertOnBranch();
  if (confirmed !== sha || (await read('rev-parse', 'HEAD')) !== sha) {
    throwHandoffError(
      'The remote did not confirm the exact handoff commit. Retry; local commits are retained.',
    );
  }
  await rules.assertClean(workspace);
  return {
    repository: host.repository,
    branch,
    base_branch: base,
    sha,
    author_name: author.name,
    author_email: author.email,
  };
}

/**
 * Commits all changes on the current branch except the user's secrets, and pushes them. Returns when the host has
 * confirmed this commit. Never replaces anything on the host.
 */
export async function saveCurrentBranchAndPush(
  workspace: HandoffWorkspace,
  options: SaveOptions = {},
): Promise<HandoffRevision> {
  if (!workspace.host.token) throwHandoffError('Connect GitHub before saving this project.');
  return exclusive(workspace, async () => {
    await clearIndexVisibilityFlags(workspace);
    await excludeSensitivePathsFromGit(workspace);
    await getCheckoutChecksForGitHost(workspace).assertMovable(workspace);
    return commitAndPush(workspace, options);
  });
}
