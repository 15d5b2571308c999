import { link, mkdtemp, readFile, realpath, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { couldCommittedFileContainSecrets } from '../../../../../base/common/sensitive-project-path';
import { SharedFlights } from '../../../../../base/common/single-flight';
import { canonicalPathKey } from '../../../../../base/node/canonical-path';
import {
  assertNoUncommittedWorkWouldBeLost,
  ensureProjectGitRepository,
  findGitFolder,
  findSettingValue,
  GIT_HOOK_TIMEOUT_MS,
  GIT_LIST_MAX_OUTPUT_BYTES,
  type GitRunOptions,
  hasGitCommandSucceeded,
  hasGitEntry,
  isolatedFromInheritedRepository,
  readCurrentBranch,
  resolvedGitPath,
  returnOnGitError,
  runGit,
  runWithoutGitHooks,
  withProjectGitLock,
} from '../../../../../base/node/git';
import { ensureStarterBaseline } from '../starters/starter-baseline';
import type { GitIdentity } from './commit';
import { removeLegacyManagedHooks } from './legacy-hooks';
import {
  type CheckoutSetting,
  configureManagedRemote,
  getFormerRepositoryUrl,
  type ManagedGitConnection,
  readCheckoutSettings,
  setUpstreamIfMissing,
} from './managed-remote';

interface ManagedCheckout {
  root: string;
  projectId: string;
  /** The repository that contains the backups of the project. */
  checkpointRepository: string;
  checkpointSha: string;
  connection: ManagedGitConnection;
  gitPath?: string;
}

/** Thrown if the project contains the user's own commits, because Vostrel must not add commits to such a project. */
export class UserHistoryError extends Error {
  override readonly name = 'UserHistoryError';

  constructor() {
    super('This project already has user-owned Git history and was left unchanged.');
  }
}

const MAIN = 'refs/heads/main';
/**
 * Options that keep git from fetching or pushing submodules, whatever the user's settings say. Submodules have remotes
 * of their own.
 */
const WITHOUT_SUBMODULES = ['--quiet', '--no-recurse-submodules'];
/**
 * Turns off compression for a fetch from this computer. For photos and videos, compression takes minutes and saves
 * nothing.
 */
const WITHOUT_COMPRESSION = '--upload-pack=git -c core.compression=0 upload-pack';
const KEEP_PACK = ['-c', 'fetch.unpackLimit=1'];
const SETUP_IDENTITY: GitIdentity = { name: 'Vostrel', email: 'setup@vostrel.invalid' };
const VOSTREL_AS_AUTHOR = Object.entries(SETUP_IDENTITY).flatMap(([part, value]) => [
  '-c',
  `user.${part}=${value}`,
]);

type Git = (args: readonly string[], options?: GitRunOptions) => Promise<string>;

const gitOrEmpty = (git: Git, ...args: string[]) => git(args).catch(returnOnGitError(''));
const isAncestor = (git: Git, ancestor: string, commit: string) =>
  hasGitCommandSucceeded(git(['merge-base', '--is-ancestor', ancestor, commit]));
const headOf = (git: Git) => gitOrEmpty(git, 'rev-parse', '--verify', '--quiet', 'HEAD^{commit}');

/**
 * Updates the index first, and then the branch. If the application is closed between these two steps, the next commit
 * still contains the current files.
 */
async function moveMain(git: Git, commit: string, before: string): Promise<void> {
  // With `--reset`, the index keeps its information about unchanged files, so that git needn't read them again.
  await git(['read-tree', '--reset', commit]).catch(() => git(['read-tree', commit]));
  try {
    // This command fails if the branch was moved in the meantime.
    await git(['update-ref', MAIN, commit, before]);
  } catch (error) {
    if (before) await git(['reset', '--mixed', '--quiet']);
    throw error;
  }
  if (!before) await git(['symbolic-ref', 'HEAD', MAIN]);
  await git(['update-index', '-q', '--refresh']).catch(() => {});
}

/** Returns whether all commits of a branch were made by Vostrel's automatic setup, and none by the user. */
async function hasOnlySetupCommits(git: Git, head: string, checkpoint: string): Promise<boolean> {
  const baseline = await gitOrEmpty(git, 'config', '--get', 'vostrel.starterBaseline');
  const expectedCommits = [checkpoint, ...(baseline ? [baseline] : [])];
  const authors = await git(['log', '--format=%ae', head, '--not', ...expectedCommits]);
  return authors.split('\n').every((author) => !author || author === SETUP_IDENTITY.email);
}

const treeOf = (git: Git, commit: string) => git(['rev-parse', `${commit}^{tree}`]);

/**
 * Returns a copy of the checkpoint without the files that the user's global settings ignore, or the checkpoint itself
 * if it contains none. Backups include these files, but the main branch must not.
 */
async function removeIgnoredFiles(git: Git, head: string, checkpoint: string): Promise<string> {
  // The commit `head` contains no ignored files, so a checkpoint with the same files contains none either. This avoids
  // the slow check below.
  const hasSameFiles = head && (await treeOf(git, head)) === (await treeOf(git, checkpoint));
  if (hasSameFiles) return checkpoint;

  const listOptions = { preserveOutput: true, maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES };
  const files = await git(['ls-tree', '-r', '-z', '--name-only', checkpoint], listOptions);
  const checkIgnore = ['check-ignore', '-z', '--stdin'];
  const ignoredFiles = await git(checkIgnore, { ...listOptions, input: files }).catch(
    returnOnGitError(''),
  );
  if (!ignoredFiles) return checkpoint;

  // Uses a temporary index, because the user's own index must not change.
  const folder = await mkdtemp(join(tmpdir(), 'first-main-'));
  try {
    const env = { ...isolatedFromInheritedRepository(), GIT_INDEX_FILE: join(folder, 'index') };
    await git(['read-tree', checkpoint], { env });
    const removeFiles = ['update-index', '--force-remove', '-z', '--stdin'];
    await git(removeFiles, { env, input: ignoredFiles });
    const tree = await git(['write-tree'], { env });
    const message = await git(['log', '-1', '--format=%s', checkpoint]);
    const parents = head ? ['-p', head] : [];
    return await git([...VOSTREL_AS_AUTHOR, 'commit-tree', tree, ...parents, '-m', message]);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/**
 * Returns a commit that contains both the main branch's existing commits and the checkpoint, which is a backup of the
 * project's files.
 */
async function joinCheckpoint(git: Git, head: string, checkpoint: string): Promise<string> {
  const hasSameFiles = (await treeOf(git, head)) === (await treeOf(git, checkpoint));
  if (await isAncestor(git, head, checkpoint)) return hasSameFiles ? head : checkpoint;
  if (await isAncestor(git, checkpoint, head)) return head;

  // `head` may be a commit that an earlier, interrupted setup created. In that case, `checkpoint` replaces this commit,
  // unless the branch also contains commits by the user.
  const setupCommit = await gitOrEmpty(git, 'config', '--get', 'vostrel.setupCheckpoint');
  if (setupCommit === head) {
    const isReplaceable = await hasOnlySetupCommits(git, head, checkpoint);
    if (isReplaceable) return checkpoint;
    if (hasSameFiles) return head;
  }
  // Creates a merge commit of `head` and `checkpoint` that contains exactly the checkpoint's files.
  const tree = `${checkpoint}^{tree}`;
  const parents = ['-p', head, '-p', checkpoint];
  const message = ['-m', 'Reconcile managed setup retry'];
  return git([...VOSTREL_AS_AUTHOR, 'commit-tree', tree, ...parents, ...message]);
}

/**
 * Switches to the main branch, and creates it at `head` if it doesn't exist. Returns false if HEAD is detached, or if
 * the main branch already points to a different commit.
 */
async function switchToMain(git: Git, head: string): Promise<boolean> {
  const branch = await gitOrEmpty(git, 'symbolic-ref', '--quiet', 'HEAD');
  const main = await gitOrEmpty(git, 'rev-parse', '--verify', '--quiet', MAIN);
  if (!branch || (main && main !== head)) return false;
  if (!head || branch === MAIN) return true;
  if (!main) await git(['branch', 'main', head]);
  await git(['switch', '--quiet', '--no-overwrite-ignore', 'main']);
  return true;
}

async function copyCheckpointCommit(git: Git, head: string, store: string, checkpoint: string) {
  const read = ['--git-dir', store, 'cat-file', 'commit', checkpoint];
  const input = await git(read, { preserveOutput: true });
  const isFirstCommitOfSameFiles = input.startsWith(`tree ${await treeOf(git, head)}\nauthor `);
  if (isFirstCommitOfSameFiles)
    await git(['hash-object', '-w', '-t', 'commit', '--stdin'], { input });
}

/**
 * Creates the main branch from the project's first backup, or merges that backup into the existing history. Returns the
 * branch's newest commit. `head` is the commit that is checked out, or an empty string if there is none.
 */
async function setUpMain(
  git: Git,
  head: string,
  { root, checkpointRepository, checkpointSha }: ManagedCheckout,
): Promise<string> {
  if (head) await copyCheckpointCommit(git, head, checkpointRepository, checkpointSha);
  // Doesn't start git's garbage collection, because an agent may be waiting for the fetch.
  const fetch = [
    ...KEEP_PACK,
    'fetch',
    ...WITHOUT_SUBMODULES,
    '--no-tags',
    '--no-auto-gc',
    WITHOUT_COMPRESSION,
  ];
  await git([...fetch, checkpointRepository, checkpointSha], { timeoutMs: GIT_HOOK_TIMEOUT_MS });
  const fetchedCommit = await git(['rev-parse', 'FETCH_HEAD']);
  if (fetchedCommit !== checkpointSha) {
    throw new Error('Managed Git setup could not verify the initial checkpoint.');
  }
  const checkpoint = await removeIgnoredFiles(git, head, checkpointSha);
  const main = head ? await joinCheckpoint(git, head, checkpoint) : checkpoint;
  const index = join(findGitFolder(root) ?? '', 'index');
  // Uses the backup's index, so that git needn't read all files again.
  if (!head) await link(join(checkpointRepository, 'index'), index).catch(() => {});
  if (main !== head) await moveMain(git, main, head);
  await git(['config', 'vostrel.setupCheckpoint', main]);
  return main;
}

async function readHostMain(git: Git, url: string): Promise<string | null> {
  const remoteRef = await git(['ls-remote', '--heads', url, MAIN]);
  if (!remoteRef) return null;
  const commit = /^([0-9a-f]{40})\trefs\/heads\/main$/.exec(remoteRef)?.[1];
  if (!commit) throw new Error('Managed Git returned an invalid main branch.');
  return commit;
}

/** Merges commits that another computer has pushed to the main branch, and returns the branch's new commit. */
async function mergeHostMain(
  root: string,
  git: Git,
  main: string,
  remote: string,
  url: string,
): Promise<string> {
  const hostMain = await readHostMain(git, url);
  if (!hostMain || hostMain === main) return main;
  if (await isAncestor(git, hostMain, main)) return main;
  const target = `+${MAIN}:refs/remotes/${remote}/main`;
  await git(['fetch', ...WITHOUT_SUBMODULES, '--no-tags', url, target], {
    timeoutMs: GIT_HOOK_TIMEOUT_MS,
  });
  await assertNoUncommittedWorkWouldBeLost(root, hostMain);
  const isRelated = await hasGitCommandSucceeded(git(['merge-base', hostMain, main]));
  const flags = isRelated ? [] : ['--allow-unrelated-histories'];
  try {
    await git([
      ...VOSTREL_AS_AUTHOR,
      'merge',
      '--ff',
      '--no-edit',
      '--no-overwrite-ignore',
      ...flags,
      hostMain,
    ]);
  } catch (error) {
    await git(['merge', '--abort']).catch(() => {});
    throw error;
  }
  return headOf(git);
}

/**
 * Returns whether any commit that the remote lacks contains files with secrets. Such a history isn't pushed. Backups
 * continue, because they leave these files out.
 */
async function containsSecrets(git: Git, commit: string, remote: string): Promise<boolean> {
  const list = ['log', '--format=', '--name-only', '--root', '-c', '-z', '--diff-filter=d'];
  const paths = await git([...list, commit, '--not', `--remotes=${remote}`], {
    maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES,
    preserveOutput: true,
  });
  return paths.split('\0').some((path) => couldCommittedFileContainSecrets(path.trim()));
}

/** Pushes the main branch to the host, and sets its upstream after the host has confirmed the commit. */
async function pushMain(
  git: Git,
  main: string,
  remote: string,
  { root, projectId, connection: { remoteUrl } }: ManagedCheckout,
): Promise<void> {
  // This push contains the whole project, so it has a longer time limit.
  await git(['push', ...WITHOUT_SUBMODULES, remote, `${main}:${MAIN}`], {
    timeoutMs: GIT_HOOK_TIMEOUT_MS,
  });
  const hostMain = await readHostMain(git, remoteUrl);
  if (hostMain !== main) {
    throw new Error(`Managed repository ${projectId} did not confirm its initial main branch.`);
  }
  await withProjectGitLock(root, () => setUpstreamIfMissing(git, remote, 'main'));
}

/**
 * A project that is opened again after its removal gets a new, empty repository. Pushes the main branch to it. If that
 * fails, the next backup tries again.
 */
async function pushMainAgain(git: Git, remote: string, checkout: ManagedCheckout): Promise<void> {
  const main = await gitOrEmpty(git, 'rev-parse', '--verify', '--quiet', MAIN);
  if (!main) return;
  try {
    const hostMain = await readHostMain(git, checkout.connection.remoteUrl);
    if (hostMain) {
      await withProjectGitLock(checkout.root, () => setUpstreamIfMissing(git, remote, 'main'));
      return;
    }
    const hasSecrets = await containsSecrets(git, main, remote);
    if (!hasSecrets) await pushMain(git, main, remote, checkout);
  } catch (error) {
    console.warn(`The main branch of ${checkout.root} could not be synced yet:`, error);
  }
}

interface Setup {
  /** The commit that was checked out when the setup started, or an empty string if there was none. */
  head: string;
  remote: string;
  /** The commit to push to the remote's main branch, or null if there is nothing to push. */
  main: string | null;
  /** Whether the main branch has lost its upstream, so that the user's own `git pull` would fail. */
  isCutOff?: boolean;
}

const completedSetups = new Map<string, { settingsKey: string; setup: Setup }>();

const readConfigFile = (root: string) =>
  readFile(join(root, '.git/config'), 'utf8').catch(() => '');

/** Updates the git settings for Vostrel Git in a checkout that is already connected to it. */
async function updateConnection(
  { connection, gitPath }: ManagedCheckout,
  root: string,
  head: string,
  settings: readonly CheckoutSetting[],
): Promise<Setup> {
  const remote = await configureManagedRemote(root, connection, gitPath, settings);
  await removeLegacyManagedHooks(root, gitPath, settings);
  const hasNewRepository = getFormerRepositoryUrl(settings, connection.remoteUrl) !== null;
  const hasUpstream = Boolean(findSettingValue(settings, 'branch.main.remote'));
  const isCutOff = remote === 'origin' && (hasNewRepository || !hasUpstream);
  return { head, remote, main: null, isCutOff };
}

/** Connects a checkout for the first time, and creates its main branch. */
async function connectNewCheckout(
  checkout: ManagedCheckout,
  root: string,
  git: Git,
  head: string,
): Promise<Setup> {
  const { connection, gitPath } = checkout;
  await ensureProjectGitRepository(root, gitPath);
  const topLevel = await realpath(await git(['rev-parse', '--show-toplevel']));
  if (topLevel !== root) throw new Error('Managed Git setup requires the project root.');
  const remote = await configureManagedRemote(root, connection, gitPath);
  await removeLegacyManagedHooks(root, gitPath);
  // Doesn't set up the main branch if HEAD is detached, or if the main branch points to a different commit than HEAD.
  // The checkout is connected to Vostrel Git in any case.
  const canSetUp = await switchToMain(git, head);
  const main = canSetUp ? await setUpMain(git, head, checkout) : null;
  return { head, remote, main };
}

/**
 * Connects a checkout to Vostrel Git, or updates its connection. Returns the earlier result if neither the settings nor
 * the connection have changed.
 */
async function setUp(checkout: ManagedCheckout, root: string, git: Git): Promise<Setup> {
  await ensureStarterBaseline(root);
  const hasRepository = hasGitEntry(root);
  const configText = await readConfigFile(root);
  const settingsKey = JSON.stringify([configText, checkout.connection]);
  const currentBranch = await readCurrentBranch(root);
  const completed = completedSetups.get(root);
  if (currentBranch && completed?.settingsKey === settingsKey) {
    return { ...completed.setup, head: currentBranch.commit };
  }

  const [settings, head] = hasRepository
    ? await Promise.all([
        readCheckoutSettings(root, checkout.gitPath),
        currentBranch?.commit ?? headOf(git),
      ])
    : [[], ''];
  const setting = (name: string) => findSettingValue(settings, name);
  const isManaged = setting('vostrel.managed') === 'true';
  // As long as Vostrel hasn't set up this repository, any commit other than Vostrel's starter commit must be the
  // user's.
  if (head && !isManaged && head !== setting('vostrel.starterbaseline')) {
    throw new UserHistoryError();
  }
  const isInitialized = head && setting('vostrel.initialized') === 'true';
  if (!isInitialized) return connectNewCheckout(checkout, root, git, head);

  const setup = await updateConnection(checkout, root, head, settings);
  if (configText && !setup.isCutOff) {
    // Cache the result only if the settings are unchanged: `settingsKey` was computed from the old ones.
    const hasSameSettings = (await readConfigFile(root)) === configText;
    if (hasSameSettings) completedSetups.set(root, { settingsKey, setup });
  }
  return setup;
}

const setups = new SharedFlights<Setup | null>();

/** Waits until a new project's main branch exists, so that other branches can start from it. */
export async function waitForMainBranchSetup(root: string): Promise<void> {
  const key = canonicalPathKey(root);
  if (setups.isUnderWay(key)) await setups.run(key, async () => null).catch(() => {});
}

const mainBranchPushes = new SharedFlights<void>();

/**
 * Waits until an ongoing push of the project's main branch has ended. Pull requests and publishing need this branch on
 * Vostrel Git.
 */
export async function waitForOngoingMainBranchPush(projectFolder: string): Promise<void> {
  const key = canonicalPathKey(projectFolder);
  if (mainBranchPushes.isUnderWay(key))
    await mainBranchPushes.run(key, async () => {}).catch(() => {});
}

export interface InitializedCheckout {
  /** The commit that is checked out, if there is one. */
  commit: string | null;
  /** Pushes the main branch. Call it without holding a lock, because it takes long in a large project. */
  sendMain: () => Promise<void>;
}

/** Pushes a new main branch, and marks the setup as complete. */
async function sendNewMain(
  git: Git,
  main: string,
  remote: string,
  checkout: ManagedCheckout,
  root: string,
): Promise<void> {
  const hasSecrets = await containsSecrets(git, main, remote);
  if (hasSecrets) return;
  await pushMain(git, main, remote, checkout);
  await withProjectGitLock(root, async () => {
    await git(['config', 'vostrel.initialized', 'true']);
    await gitOrEmpty(git, 'config', '--unset-all', 'vostrel.setupCheckpoint');
  });
}

/**
 * Connects a project to its repository on Vostrel Git, and creates the project's main branch, which contains the first
 * backup. Later calls only update the connection. The caller must hold the project's git lock.
 */
export async function initializeManagedCheckout(
  checkout: ManagedCheckout,
): Promise<InitializedCheckout> {
  const root = await realpath(checkout.root);
  const git: Git = (args, options) =>
    runGit(args, root, {
      gitPath: checkout.gitPath ?? resolvedGitPath,
      ...options,
    });
  const key = canonicalPathKey(root);
  return runWithoutGitHooks(async () => {
    const setup = await setups.run(key, () => setUp(checkout, root, git));
    const { head = '', remote = '', isCutOff: hasLostUpstream } = setup ?? {};
    const { remoteUrl } = checkout.connection;
    const mergedMain = setup?.main
      ? await mergeHostMain(root, git, setup.main, remote, remoteUrl)
      : null;
    // The caller pushes later, without the project's git lock, because a push can take long.
    const send = async () => {
      if (hasLostUpstream) await pushMainAgain(git, remote, checkout);
      if (mergedMain) await sendNewMain(git, mergedMain, remote, checkout, root);
    };
    const sendMain = () => mainBranchPushes.run(key, () => runWithoutGitHooks(send));
    return { commit: mergedMain || head || null, sendMain };
  });
}
