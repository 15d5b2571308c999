import {
  type GitRunOptions,
  getBranchName,
  returnOnGitError,
  runGit,
} from '../../../../../base/node/git';
import { parseGitHubRepositoryFullName } from '../../../../../base/node/github-repository-name';
import { readCheckoutStateForCommit } from './publish-state';

/** What publishing pushes to GitHub: the commit, and the branch that receives it. */
export interface GithubPublishState {
  repositoryFullName: string;
  /** The branch's name on GitHub. */
  branch: string;
  expectedSha: string;
  localBranch: string;
  remoteName: string;
  remoteUrl: string;
}

/** The error for a workspace that can't be published in its current state. */
export class PublishPreparationError extends Error {
  override readonly name = 'PublishPreparationError';

  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

interface StateOptions extends Pick<GitRunOptions, 'gitPath'> {
  allowUnpushed?: boolean;
  /** The remote to which the branch is pushed under its own name, even if the branch has another upstream. */
  preferredRemote?: string;
  /** Whether to ignore uncommitted changes inside submodules. */
  withoutSubmoduleFiles?: boolean;
  /** Whether the checkout may have uncommitted changes, which are then not pushed. */
  allowsUncommittedChanges?: boolean;
}

/** The names of main branches. Projects are deployed from them. */
export const TRUNKS = ['main', 'master'];
const FULL_NAME = /^[\w-]+\/[\w.-]+$/;

type Git = (...args: string[]) => Promise<string>;
const gitOrEmpty = (git: Git, ...args: string[]) => git(...args).catch(returnOnGitError(''));

/** Throws if the checkout has conflicts or uncommitted changes, because these would be missing from the deployment. */
export async function assertCleanWorkspace(
  root: string,
  gitPath?: string,
  withoutSubmoduleFiles = false,
): Promise<void> {
  const conflicts = await runGit(['diff', '--name-only', '--diff-filter=U'], root, { gitPath });
  if (conflicts) throw new Error('File conflicts must be resolved before publishing.');
  const { hasChanges } = await readCheckoutStateForCommit(root, { gitPath, withoutSubmoduleFiles });
  if (hasChanges) {
    throw new Error(
      'Workspace files changed while preparing the deployment. Click Publish again to save and upload them.',
    );
  }
}

/**
 * Returns the remote and the branch to which the local branch is pushed. If the local branch has no upstream, the
 * result depends on `allowUnpushed`: if it is set, chooses `origin` or the only remote, and otherwise throws an error.
 */
export async function findPushTarget(git: Git, localBranch: string, options: StateOptions) {
  if (options.preferredRemote) return { remote: options.preferredRemote, branch: localBranch };
  const readBranchSetting = (name: string) =>
    gitOrEmpty(git, 'config', '--get', `branch.${localBranch}.${name}`);
  const upstreamRemote = await readBranchSetting('remote');
  const upstreamRef = await readBranchSetting('merge');
  const upstreamBranch = /^refs\/heads\/(.+)$/.exec(upstreamRef)?.[1];
  if (upstreamRemote && upstreamBranch) return { remote: upstreamRemote, branch: upstreamBranch };

  const remotes = (await git('remote')).split('\n').filter(Boolean);
  if (!options.allowUnpushed) {
    throw new PublishPreparationError(
      remotes.length > 0 ? 'GITHUB_PUSH_REQUIRED' : 'GITHUB_REMOTE_REQUIRED',
      'Publishing requires a tracked GitHub branch. Click Publish to prepare it.',
    );
  }
  if (remotes.includes('origin')) return { remote: 'origin', branch: localBranch };
  const [firstRemote] = remotes;
  if (firstRemote && remotes.length === 1) return { remote: firstRemote, branch: localBranch };
  throw new Error(
    'Choose a GitHub remote named origin or configure this branch’s upstream before publishing.',
  );
}

/** Throws unless the branch's upstream is at this commit. The error says which side is missing commits. */
async function assertPushed(git: Git, head: string): Promise<void> {
  const upstreamCommit = await git('rev-parse', '@{u}');
  if (head === upstreamCommit) return;
  const counts = await gitOrEmpty(git, 'rev-list', '--left-right', '--count', '@{u}...HEAD');
  const [behind = 0, ahead = 0] = counts.split(/\s+/).map((text) => Number(text) || 0);
  if (ahead > 0 && behind === 0) {
    throw new PublishPreparationError(
      'GITHUB_PUSH_REQUIRED',
      'The local branch changed after upload. Click Publish again to upload the latest commit.',
    );
  }
  if (behind > 0 && ahead === 0) {
    throw new Error('Local branch is behind its upstream. Update it before publishing.');
  }
  throw new Error(
    'Local HEAD does not match the tracked upstream commit. Update and push before publishing.',
  );
}

/**
 * Returns the commit to publish, and the branch on GitHub to which it is pushed. Fails if the checkout has uncommitted
 * changes, unless the options allow them.
 */
export async function resolveGithubPublishState(
  root: string,
  options: StateOptions = {},
): Promise<GithubPublishState> {
  const { allowUnpushed, gitPath } = options;
  const git: Git = (...args) => runGit(args, root, { gitPath });
  const isInsideWorkTree = await git('rev-parse', '--is-inside-work-tree');
  if (isInsideWorkTree !== 'true') {
    throw new Error('Publishing requires a Git workspace. Initialize Git and try again.');
  }
  const localBranch = getBranchName(await gitOrEmpty(git, 'symbolic-ref', '--quiet', 'HEAD'));
  if (!localBranch || localBranch === 'HEAD') {
    throw new Error('Check out a local branch before publishing.');
  }
  const { remote, branch } = await findPushTarget(git, localBranch, options);
  if (!TRUNKS.includes(localBranch) && branch !== localBranch) {
    throw new PublishPreparationError(
      'WORKTREE_UPSTREAM_MISMATCH',
      'The worktree branch tracks a differently named remote branch. Push it to a matching GitHub branch before publishing.',
    );
  }
  const remoteUrl = await gitOrEmpty(git, 'remote', 'get-url', remote);
  const repositoryFullName = parseGitHubRepositoryFullName(remoteUrl);
  if (!repositoryFullName || !FULL_NAME.test(repositoryFullName)) {
    throw new Error('Publishing requires a GitHub remote for the tracked upstream branch.');
  }
  if (!options.allowsUncommittedChanges) {
    await assertCleanWorkspace(root, gitPath, options.withoutSubmoduleFiles);
  }
  const expectedSha = await git('rev-parse', 'HEAD');
  if (!allowUnpushed) await assertPushed(git, expectedSha);
  return { repositoryFullName, branch, expectedSha, localBranch, remoteName: remote, remoteUrl };
}
