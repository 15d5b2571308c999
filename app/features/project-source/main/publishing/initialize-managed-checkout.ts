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
  /** The repository of the project's checkpoints. */
  checkpointRepository: string;
  checkpointSha: string;
  connection: ManagedGitConnection;
  gitPath?: string;
}

/** The project's history is the user's: Vostrel adds nothing to it by itself. */
export class UserHistoryError extends Error {
  override readonly name = 'UserHistoryError';

  constructor() {
    super('This project already has user-owned Git history and was left unchanged.');
  }
}

const MAIN = 'refs/heads/main';
/** Whatever the user has set: submodules have homes of their own. */
const ALONE = ['--quiet', '--no-recurse-submodules'];
/** What stays on this computer need not be made smaller for the way: with photos and films that takes minutes. */
const FROM_DISK = '--upload-pack=git -c core.compression=0 upload-pack';
const AS_IT_COMES = ['-c', 'fetch.unpackLimit=1'];
const SETUP_IDENTITY: GitIdentity = { name: 'Vostrel', email: 'setup@vostrel.invalid' };
const AS_VOSTREL = Object.entries(SETUP_IDENTITY).flatMap(([part, value]) => [
  '-c',
  `user.${part}=${value}`,
]);

type Git = (args: readonly string[], options?: GitRunOptions) => Promise<string>;

const ask = (git: Git, ...args: string[]) => git(args).catch(returnOnGitError(''));
const isAncestor = (git: Git, one: string, other: string) =>
  isConfirmedByGit(git(['merge-base', '--is-ancestor', one, other]));
const headOf = (git: Git) => ask(git, 'rev-parse', '--verify', '--quiet', 'HEAD^{commit}');

/**
 * Moves main; the folder's files stay as they are. Git's list of files comes first: whatever ends
 * this in between, the next commit holds what is in the folder.
 */
async function moveMain(git: Git, commit: string, before: string): Promise<void> {
  // What it knows of the files stays, so that git need not read them all again.
  await git(['read-tree', '--reset', commit]).catch(() => git(['read-tree', commit]));
  try {
    // Fails when somebody else has moved it.
    await git(['update-ref', MAIN, commit, before]);
  } catch (error) {
    if (before) await git(['reset', '--mixed', '--quiet']);
    throw error;
  }
  if (!before) await git(['symbolic-ref', 'HEAD', MAIN]);
  await git(['update-index', '-q', '--refresh']).catch(() => {});
}

/** Whether a branch has nothing but what earlier tries of this setup have put there. */
async function isOwnWork(git: Git, head: string, checkpoint: string): Promise<boolean> {
  const baseline = await ask(git, 'config', '--get', 'vostrel.starterBaseline');
  const known = [checkpoint, ...(baseline ? [baseline] : [])];
  const authors = await git(['log', '--format=%ae', head, '--not', ...known]);
  return authors.split('\n').every((author) => !author || author === SETUP_IDENTITY.email);
}

const treeOf = (git: Git, commit: string) => git(['rev-parse', `${commit}^{tree}`]);

/**
 * Backups also have what the user ignores everywhere. He has never committed that: main gets a commit of its own
 * then, without it.
 */
async function withoutIgnored(git: Git, head: string, checkpoint: string): Promise<string> {
  // A first commit of the same files was made without it. Git would take long to find nothing there.
  if (head && (await treeOf(git, head)) === (await treeOf(git, checkpoint))) return checkpoint;
  const whole = { preserveOutput: true, maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES };
  const input = await git(['ls-tree', '-r', '-z', '--name-only', checkpoint], whole);
  const check = git(['check-ignore', '-z', '--stdin'], { ...whole, input });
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
    return await git([...AS_VOSTREL, 'commit-tree', tree, ...parents, '-m', message]);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** What main becomes, so that it holds both its own history and the checkpoint. */
async function joinCheckpoint(git: Git, head: string, checkpoint: string): Promise<string> {
  const hasItsFiles = (await treeOf(git, head)) === (await treeOf(git, checkpoint));
  if (await isAncestor(git, head, checkpoint)) return hasItsFiles ? head : checkpoint;
  if (await isAncestor(git, checkpoint, head)) return head;
  if ((await ask(git, 'config', '--get', 'vostrel.setupCheckpoint')) === head) {
    if (await isOwnWork(git, head, checkpoint)) return checkpoint;
    if (hasItsFiles) return head;
  }
  const parents = ['-p', head, '-p', checkpoint];
  const message = 'Reconcile managed setup retry';
  return git([...AS_VOSTREL, 'commit-tree', `${checkpoint}^{tree}`, ...parents, '-m', message]);
}

/** False where that would take the user away from another branch, or main away from its commits. */
async function isOnMain(git: Git, head: string): Promise<boolean> {
  const branch = await ask(git, 'symbolic-ref', '--quiet', 'HEAD');
  const main = await ask(git, 'rev-parse', '--verify', '--quiet', MAIN);
  if (!branch || (main && main !== head)) return false;
  if (!head || branch === MAIN) return true;
  if (!main) await git(['branch', 'main', head]);
  await git(['switch', '--quiet', '--no-overwrite-ignore', 'main']);
  return true;
}

/**
 * A chat may have made a first commit of the same files meanwhile. With the checkpoint's own commit the
 * project has all of it then, and git need not bring the content again.
 */
async function bringCommit(git: Git, head: string, store: string, checkpoint: string) {
  const read = ['--git-dir', store, 'cat-file', 'commit', checkpoint];
  const input = await git(read, { preserveOutput: true });
  const isAlone = input.startsWith(`tree ${await treeOf(git, head)}\nauthor `);
  if (isAlone) await git(['hash-object', '-w', '-t', 'commit', '--stdin'], { input });
}

async function setUpMain(
  git: Git,
  head: string,
  { root, checkpointRepository, checkpointSha }: ManagedCheckout,
): Promise<string> {
  if (head) await bringCommit(git, head, checkpointRepository, checkpointSha);
  // Git tidies up another time: an agent may be waiting for its files.
  const fetch = [...AS_IT_COMES, 'fetch', ...ALONE, '--no-tags', '--no-auto-gc', FROM_DISK];
  await git([...fetch, checkpointRepository, checkpointSha], { timeoutMs: GIT_HOOK_TIMEOUT_MS });
  if ((await git(['rev-parse', 'FETCH_HEAD'])) !== checkpointSha) {
    throw new Error('Managed Git setup could not verify the initial checkpoint.');
  }
  const checkpoint = await withoutIgnored(git, head, checkpointSha);
  const main = head ? await joinCheckpoint(git, head, checkpoint) : checkpoint;
  // The checkpoint has read the same files. A list that git has already is never replaced.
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

/** Takes in what another computer has pushed; answers the main that has both. */
async function mergeHostMain(
  root: string,
  git: Git,
  main: string,
  remote: string,
  url: string,
): Promise<string> {
  const there = await readHostMain(git, url);
  if (!there || there === main || (await isAncestor(git, there, main))) return main;
  const target = `+${MAIN}:refs/remotes/${remote}/main`;
  await git(['fetch', ...ALONE, '--no-tags', url, target], { timeoutMs: GIT_HOOK_TIMEOUT_MS });
  await assertNoUncommittedWorkLost(root, there);
  const isRelated = await isConfirmedByGit(git(['merge-base', there, main]));
  const flags = isRelated ? [] : ['--allow-unrelated-histories'];
  try {
    await git([
      ...AS_VOSTREL,
      'merge',
      '--ff',
      '--no-edit',
      '--no-overwrite-ignore',
      ...flags,
      there,
    ]);
  } catch (error) {
    await git(['merge', '--abort']).catch(() => {});
    throw error;
  }
  return headOf(git);
}

/** A history with secrets stays here; the checkpoints, which have none, are sent all the same. */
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
  // It carries the whole project.
  await git(['push', ...ALONE, remote, `${main}:${MAIN}`], { timeoutMs: GIT_HOOK_TIMEOUT_MS });
  if ((await readHostMain(git, remoteUrl)) !== main) {
    throw new Error(`Managed repository ${projectId} did not confirm its initial main branch.`);
  }
  await withProjectGitLock(root, () => followRemote(git, remote, 'main'));
}

/**
 * A project that was removed, and is opened again, has a new repository. Where that does not get its main
 * now, the backup goes on, and the next one tries again.
 */
async function sendMainAgain(git: Git, remote: string, checkout: ManagedCheckout): Promise<void> {
  const main = await ask(git, 'rev-parse', '--verify', '--quiet', MAIN);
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
  /** The commit that was checked out before; empty for none. */
  head: string;
  remote: string;
  /** The commit that the host is to have as its main; null when there is nothing to send. */
  main: string | null;
  /** The user's own `git pull` finds no remote, and he has no origin of his own. */
  isCutOff?: boolean;
}

/** Where nothing was left to do, with the text of the settings: git reads them again once they change. */
const settled = new Map<string, { facts: string; setup: Setup }>();

async function setUp(checkout: ManagedCheckout, root: string, git: Git): Promise<Setup> {
  const { connection, gitPath } = checkout;
  await ensureStarterBaseline(root);
  const hasRepository = hasGitEntry(root);
  const readText = () => readFile(join(root, '.git/config'), 'utf8').catch(() => '');
  const text = await readText();
  const facts = JSON.stringify([text, connection]);
  const known = settled.get(root);
  const written = await readCurrentBranch(root);
  if (written && known?.facts === facts) return { ...known.setup, head: written.commit };
  const [settings, head] = hasRepository
    ? await Promise.all([readCheckoutSettings(root, gitPath), written?.commit ?? headOf(git)])
    : [[], ''];
  const setting = (name: string) => findSettingValue(settings, name);
  const isManaged = setting('vostrel.managed') === 'true';
  // Of the user's own commits none is there yet, or Vostrel may go on with them.
  if (head && !isManaged && head !== setting('vostrel.starterbaseline')) {
    throw new UserHistoryError();
  }
  if (head && setting('vostrel.initialized') === 'true') {
    const remote = await configureManagedRemote(root, connection, gitPath, settings);
    await removeLegacyManagedHooks(root, gitPath, settings);
    const isNext = formerUrl(settings, connection.remoteUrl) !== null;
    const isCutOff = remote === 'origin' && (isNext || !setting('branch.main.remote'));
    const setup = { head, remote, main: null, isCutOff };
    if (text && !isCutOff && (await readText()) === text) settled.set(root, { facts, setup });
    return setup;
  }

  await ensureProjectGitRepository(root, gitPath);
  if ((await realpath(await git(['rev-parse', '--show-toplevel']))) !== root) {
    throw new Error('Managed Git setup requires the project root.');
  }
  const remote = await configureManagedRemote(root, connection, gitPath);
  await removeLegacyManagedHooks(root, gitPath);
  const canSetUp = await isOnMain(git, head);
  return { head, remote, main: canSetUp ? await setUpMain(git, head, checkout) : null };
}

const setups = new SharedFlights<Setup | null>();

/** Whoever begins a branch in a new project waits for the main that it gets. */
export async function whenMainIsSetUp(root: string): Promise<void> {
  const key = canonicalPathKey(root);
  if (setups.isUnderWay(key)) await setups.run(key, async () => null).catch(() => {});
}

const sendings = new SharedFlights<void>();

/** Whoever publishes from a new project goes on with the main that the host gets. */
export async function whenMainIsSent(root: string): Promise<void> {
  const key = canonicalPathKey(root);
  if (sendings.isUnderWay(key)) await sendings.run(key, async () => {}).catch(() => {});
}

export interface InitializedCheckout {
  /** The one that is checked out, if there is one. */
  commit: string | null;
  /** Brings main to the host. That takes long in a large project: the caller holds no lock. */
  sendMain: () => Promise<void>;
}

/**
 * Makes a project a checkout of Vostrel Git, whose main begins with the first checkpoint. Done once;
 * afterwards it only keeps the connection right. The caller holds the project's git lock.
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
        await ask(git, 'config', '--unset-all', 'vostrel.setupCheckpoint');
      });
    };
    const sendMain = () => sendings.run(key, () => withoutGitHooks(send));
    return { commit: main || head || null, sendMain };
  });
}
