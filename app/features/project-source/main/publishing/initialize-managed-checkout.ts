import { link, mkdtemp, readFile, realpath, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { isSensitiveEvenIfCommitted } from '../../../../../base/common/sensitive-project-path';
import { SharedFlights } from '../../../../../base/common/single-flight';
import { canonicalPathKey } from '../../../../../base/node/canonical-path';
import {
  assertNoUncommittedWorkLost,
  ensureProjectGitRepository,
  findSettingValue,
  GIT_HOOK_TIMEOUT_MS,
  GIT_LIST_MAX_OUTPUT_BYTES,
  type GitRunOptions,
  gitFolderOf,
  hasGitEntry,
  isConfirmedByGit,
  isolatedFromInheritedRepository,
  readCurrentBranch,
  resolvedGitPath,
  returnOnGitError,
  runGit,
  withoutGitHooks,
  withProjectGitLock,
} from '../../../../../base/node/git';
import { ensureStarterBaseline } from '../starters/starter-baseline';
import type { GitIdentity } from './commit';
import { removeLegacyManagedHooks } from './legacy-hooks';
import {
  configureManagedRemote,
  followRemote,
  formerUrl,
  type ManagedGitConnection,
  readCheckoutSettings,
} from './managed-remote';

interface ManagedCheckout {
  root: string;
  projectId: string;
  /** The repository that contains the project's checkpoints. */
  checkpointRepository: string;
  checkpointSha: string;
  connection: ManagedGitConnection;
  gitPath?: string;
}

/** The error for a project whose commits are the user's own, so that Vostrel must not add any. */
export class UserHistoryError extends Error {
  override readonly name = 'UserHistoryError';

  constructor() {
    super('This project already has user-owned Git history and was left unchanged.');
  }
}

const MAIN = 'refs/heads/main';
/** Options that leave submodules out, whatever the user's settings say, because they have remotes of their own. */
const WITHOUT_SUBMODULES = ['--quiet', '--no-recurse-submodules'];
/** Turns off compression for a fetch from the same computer, because it takes minutes for photos and videos. */
const WITHOUT_COMPRESSION = '--upload-pack=git -c core.compression=0 upload-pack';
const KEEP_PACK = ['-c', 'fetch.unpackLimit=1'];
const SETUP_IDENTITY: GitIdentity = { name: 'Vostrel', email: 'setup@vostrel.invalid' };
const VOSTREL_AS_AUTHOR = Object.entries(SETUP_IDENTITY).flatMap(([part, value]) => [
  '-c',
  `user.${part}=${value}`,
]);

type Git = (args: readonly string[], options?: GitRunOptions) => Promise<string>;

const gitOrEmpty = (git: Git, ...args: string[]) => git(args).catch(returnOnGitError(''));
const isAncestor = (git: Git, one: string, other: string) =>
  isConfirmedByGit(git(['merge-base', '--is-ancestor', one, other]));
const headOf = (git: Git) => gitOrEmpty(git, 'rev-parse', '--verify', '--quiet', 'HEAD^{commit}');

/**
 * Moves the main branch to another commit, without changing the folder's files. Updates the index first: if this is
 * interrupted, the next commit still contains what is in the folder.
 */
async function moveMain(git: Git, commit: string, before: string): Promise<void> {
  // `--reset` keeps what the index knows about the files, so that git needn't read them all again.
  await git(['read-tree', '--reset', commit]).catch(() => git(['read-tree', commit]));
  try {
    // Fails if the branch was moved in the meantime.
    await git(['update-ref', MAIN, commit, before]);
  } catch (error) {
    if (before) await git(['reset', '--mixed', '--quiet']);
    throw error;
  }
  if (!before) await git(['symbolic-ref', 'HEAD', MAIN]);
  await git(['update-index', '-q', '--refresh']).catch(() => {});
}

/** Returns whether a branch contains only commits of this setup, including earlier attempts. */
async function hasOnlySetupCommits(git: Git, head: string, checkpoint: string): Promise<boolean> {
  const baseline = await gitOrEmpty(git, 'config', '--get', 'vostrel.starterBaseline');
  const known = [checkpoint, ...(baseline ? [baseline] : [])];
  const authors = await git(['log', '--format=%ae', head, '--not', ...known]);
  return authors.split('\n').every((author) => !author || author === SETUP_IDENTITY.email);
}

const treeOf = (git: Git, commit: string) => git(['rev-parse', `${commit}^{tree}`]);

/**
 * Returns the checkpoint, or a new commit without the files that the user's global ignore rules name. Backups include
 * these files, but the user has never committed them.
 */
async function removeIgnoredFiles(git: Git, head: string, checkpoint: string): Promise<string> {
  // A first commit with the same files was made without ignored ones. This saves the check, which takes long.
  if (head && (await treeOf(git, head)) === (await treeOf(git, checkpoint))) return checkpoint;
  const unlimited = { preserveOutput: true, maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES };
  const input = await git(['ls-tree', '-r', '-z', '--name-only', checkpoint], unlimited);
  const check = git(['check-ignore', '-z', '--stdin'], { ...unlimited, input });
  const ignored = await check.catch(returnOnGitError(''));
  if (!ignored) return checkpoint;
  const folder = await mkdtemp(join(tmpdir(), 'first-main-'));
  try {
    const env = { ...isolatedFromInheritedRepository(), GIT_INDEX_FILE: join(folder, 'index') };
    await git(['read-tree', checkpoint], { env });
    await git(['update-index', '--force-remove', '-z', '--stdin'], { env, input: ignored });
    const tree = await git(['write-tree'], { env });
    const message = await git(['log', '-1', '--format=%s', checkpoint]);
    const parents = head ? ['-p', head] : [];
    return await git([...VOSTREL_AS_AUTHOR, 'commit-tree', tree, ...parents, '-m', message]);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** Returns the commit for the main branch that contains both its own history and the checkpoint. */
async function joinCheckpoint(git: Git, head: string, checkpoint: string): Promise<string> {
  const hasItsFiles = (await treeOf(git, head)) === (await treeOf(git, checkpoint));
  if (await isAncestor(git, head, checkpoint)) return hasItsFiles ? head : checkpoint;
  if (await isAncestor(git, checkpoint, head)) return head;
  if ((await gitOrEmpty(git, 'config', '--get', 'vostrel.setupCheckpoint')) === head) {
    if (await hasOnlySetupCommits(git, head, checkpoint)) return checkpoint;
    if (hasItsFiles) return head;
  }
  const parents = ['-p', head, '-p', checkpoint];
  const message = 'Reconcile managed setup retry';
  return git([
    ...VOSTREL_AS_AUTHOR,
    'commit-tree',
    `${checkpoint}^{tree}`,
    ...parents,
    '-m',
    message,
  ]);
}

/**
 * Checks out the main branch, and creates it if it doesn't exist. Returns false if no branch is checked out, or if the
 * main branch is at another commit.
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

/**
 * Copies only the checkpoint's commit if a chat has made a first commit of the same files in the meantime. Git then
 * needn't fetch their content again.
 */
async function copyCheckpointCommit(git: Git, head: string, store: string, checkpoint: string) {
  const read = ['--git-dir', store, 'cat-file', 'commit', checkpoint];
  const input = await git(read, { preserveOutput: true });
  const isFirstCommitOfSameFiles = input.startsWith(`tree ${await treeOf(git, head)}\nauthor `);
  if (isFirstCommitOfSameFiles)
    await git(['hash-object', '-w', '-t', 'commit', '--stdin'], { input });
}

async function setUpMain(
  git: Git,
  head: string,
  { root, checkpointRepository, checkpointSha }: ManagedCheckout,
): Promise<string> {
  if (head) await copyCheckpointCommit(git, head, checkpointRepository, checkpointSha);
  // Without garbage collection, because an agent may be waiting for its files.
  const fetch = [
    ...KEEP_PACK,
    'fetch',
    ...WITHOUT_SUBMODULES,
    '--no-tags',
    '--no-auto-gc',
    WITHOUT_COMPRESSION,
  ];
  await git([...fetch, checkpointRepository, checkpointSha], { timeoutMs: GIT_HOOK_TIMEOUT_MS });
  if ((await git(['rev-parse', 'FETCH_HEAD'])) !== checkpointSha) {
    throw new Error('Managed Git setup could not verify the initial checkpoint.');
  }
  const checkpoint = await removeIgnoredFiles(git, head, checkpointSha);
  const main = head ? await joinCheckpoint(git, head, checkpoint) : checkpoint;
  // The checkpoint's index describes the same files. This fails if the checkout already has an index, which is never
  // replaced.
  const index = join(gitFolderOf(root) ?? '', 'index');
  if (!head) await link(join(checkpointRepository, 'index'), index).catch(() => {});
  if (main !== head) await moveMain(git, main, head);
  await git(['config', 'vostrel.setupCheckpoint', main]);
  return main;
}

async function readHostMain(git: Git, url: string): Promise<string | null> {
  const lines = await git(['ls-remote', '--heads', url, MAIN]);
  if (!lines) return null;
  const [, commit] = /^([0-9a-f]{40})\trefs\/heads\/main$/.exec(lines) ?? [];
  if (!commit) throw new Error('Managed Git returned an invalid main branch.');
  return commit;
}

/** Merges what another computer has pushed, and returns the main branch's new commit. */
async function mergeHostMain(
  root: string,
  git: Git,
  main: string,
  remote: string,
  url: string,
): Promise<string> {
  const hostMain = await readHostMain(git, url);
  if (!hostMain || hostMain === main || (await isAncestor(git, hostMain, main))) return main;
  const target = `+${MAIN}:refs/remotes/${remote}/main`;
  await git(['fetch', ...WITHOUT_SUBMODULES, '--no-tags', url, target], {
    timeoutMs: GIT_HOOK_TIMEOUT_MS,
  });
  await assertNoUncommittedWorkLost(root, hostMain);
  const isRelated = await isConfirmedByGit(git(['merge-base', hostMain, main]));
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
 * Returns whether commits that the remote lacks contain files with secrets. Such a history isn't pushed; checkpoints
 * are still sent, because they leave these files out.
 */
async function holdsSecrets(git: Git, commit: string, remote: string): Promise<boolean> {
  const list = ['log', '--format=', '--name-only', '--root', '-c', '-z', '--diff-filter=d'];
  const paths = await git([...list, commit, '--not', `--remotes=${remote}`], {
    maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES,
    preserveOutput: true,
  });
  return paths.split('\0').some((path) => isSensitiveEvenIfCommitted(path.trim()));
}

async function pushMain(
  git: Git,
  main: string,
  remote: string,
  { root, projectId, connection: { remoteUrl } }: ManagedCheckout,
): Promise<void> {
  // This push contains the whole project, so it gets more time.
  await git(['push', ...WITHOUT_SUBMODULES, remote, `${main}:${MAIN}`], {
    timeoutMs: GIT_HOOK_TIMEOUT_MS,
  });
  if ((await readHostMain(git, remoteUrl)) !== main) {
    throw new Error(`Managed repository ${projectId} did not confirm its initial main branch.`);
  }
  await withProjectGitLock(root, () => followRemote(git, remote, 'main'));
}

/**
 * Pushes the main branch to the new repository that a project gets when it is removed and opened again. If that fails,
 * the backup continues, and the next one tries again.
 */
async function sendMainAgain(git: Git, remote: string, checkout: ManagedCheckout): Promise<void> {
  const main = await gitOrEmpty(git, 'rev-parse', '--verify', '--quiet', MAIN);
  if (!main) return;
  try {
    if (await readHostMain(git, checkout.connection.remoteUrl)) {
      await withProjectGitLock(checkout.root, () => followRemote(git, remote, 'main'));
    } else if (!(await holdsSecrets(git, main, remote))) {
      await pushMain(git, main, remote, checkout);
    }
  } catch (error) {
    console.warn(`Git can't pull in ${checkout.root} yet:`, error);
  }
}

interface Setup {
  /** The commit that was checked out before, or an empty text. */
  head: string;
  remote: string;
  /** The commit to push to the host's main branch, or null if there is nothing to push. */
  main: string | null;
  /** Whether the main branch has lost its upstream, so that the user's own `git pull` would fail. */
  isCutOff?: boolean;
}

/** The checkouts whose setup is complete, with the text of their settings. They are checked again when that changes. */
const completed = new Map<string, { facts: string; setup: Setup }>();

async function setUp(checkout: ManagedCheckout, root: string, git: Git): Promise<Setup> {
  const { connection, gitPath } = checkout;
  await ensureStarterBaseline(root);
  const hasRepository = hasGitEntry(root);
  const readText = () => readFile(join(root, '.git/config'), 'utf8').catch(() => '');
  const text = await readText();
  const facts = JSON.stringify([text, connection]);
  const known = completed.get(root);
  const written = await readCurrentBranch(root);
  if (written && known?.facts === facts) return { ...known.setup, head: written.commit };
  const [settings, head] = hasRepository
    ? await Promise.all([readCheckoutSettings(root, gitPath), written?.commit ?? headOf(git)])
    : [[], ''];
  const setting = (name: string) => findSettingValue(settings, name);
  const isManaged = setting('vostrel.managed') === 'true';
  // Vostrel may only continue its own first commit, or a project that it already manages.
  if (head && !isManaged && head !== setting('vostrel.starterbaseline')) {
    throw new UserHistoryError();
  }
  if (head && setting('vostrel.initialized') === 'true') {
    const remote = await configureManagedRemote(root, connection, gitPath, settings);
    await removeLegacyManagedHooks(root, gitPath, settings);
    const isNext = formerUrl(settings, connection.remoteUrl) !== null;
    const isCutOff = remote === 'origin' && (isNext || !setting('branch.main.remote'));
    const setup = { head, remote, main: null, isCutOff };
    if (text && !isCutOff && (await readText()) === text) completed.set(root, { facts, setup });
    return setup;
  }

  await ensureProjectGitRepository(root, gitPath);
  if ((await realpath(await git(['rev-parse', '--show-toplevel']))) !== root) {
    throw new Error('Managed Git setup requires the project root.');
  }
  const remote = await configureManagedRemote(root, connection, gitPath);
  await removeLegacyManagedHooks(root, gitPath);
  const canSetUp = await switchToMain(git, head);
  return { head, remote, main: canSetUp ? await setUpMain(git, head, checkout) : null };
}

const setups = new SharedFlights<Setup | null>();

/** Waits until a new project's main branch is set up, so that other branches can begin there. */
export async function whenMainIsSetUp(root: string): Promise<void> {
  const key = canonicalPathKey(root);
  if (setups.isUnderWay(key)) await setups.run(key, async () => null).catch(() => {});
}

const sendings = new SharedFlights<void>();

/** Waits until a new project's main branch was pushed, so that publishing can continue from there. */
export async function whenMainIsSent(root: string): Promise<void> {
  const key = canonicalPathKey(root);
  if (sendings.isUnderWay(key)) await sendings.run(key, async () => {}).catch(() => {});
}

export interface InitializedCheckout {
  /** The commit that is checked out, if there is one. */
  commit: string | null;
  /** Pushes the main branch. Call it without holding a lock, because it takes long in a large project. */
  sendMain: () => Promise<void>;
}

/**
 * Turns a project into a checkout of Vostrel Git, whose main branch begins with the first checkpoint. Later calls only
 * update the connection. The caller must hold the project's git lock.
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
  return withoutGitHooks(async () => {
    const setup = await setups.run(key, () => setUp(checkout, root, git));
    const { head = '', remote = '', isCutOff } = setup ?? {};
    const { remoteUrl } = checkout.connection;
    const main = setup?.main && (await mergeHostMain(root, git, setup.main, remote, remoteUrl));
    const send = async () => {
      if (isCutOff) await sendMainAgain(git, remote, checkout);
      if (!main || (await holdsSecrets(git, main, remote))) return;
      await pushMain(git, main, remote, checkout);
      await withProjectGitLock(root, async () => {
        await git(['config', 'vostrel.initialized', 'true']);
        await gitOrEmpty(git, 'config', '--unset-all', 'vostrel.setupCheckpoint');
      });
    };
    const sendMain = () => sendings.run(key, () => withoutGitHooks(send));
    return { commit: main || head || null, sendMain };
  });
}
