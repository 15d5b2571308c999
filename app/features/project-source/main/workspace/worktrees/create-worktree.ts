import { existsSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { basename, dirname, relative } from 'node:path';
import { messageOf } from '../../../../../../base/common/message-of';
import { SharedRequests } from '../../../../../../base/common/single-flight';
import { isSameFolder } from '../../../../../../base/node/canonical-path';
import {
  addLocalIgnoreRules,
  correctIgnoreCaseSetting,
  createIgnoreRule,
  findCheckoutProblem,
  findGitFolder,
  flushWorktreeLinks,
  getCheckoutRoot,
  getWorktreesFolder,
  hasGitCommandSucceeded,
  hasGitEntry,
  isChatWorktree,
  resolveCommonGitFolder,
  withProjectGitLock,
} from '../../../../../../base/node/git';
import { makeFolder } from '../../../../../../base/node/make-folder';
import { DISK_FULL, reportsFullLocalDisk } from '../../../../../shared/ipc-failure';
import type { GitContext } from '../../../contract/git-context';
import { followDueMerges } from '../../merged-work/follow-due-merges';
import type { EnsureStarterBaseline } from '../../publishing/commit';
import { whenMainIsSetUp } from '../../publishing/initialize-managed-checkout';
import { IS_NAMED_LIKE_A_FOLDER } from '../../publishing/push-failure';
import { owesStarterBaseline } from '../../starters/starter-baseline';
import { noteBranchBase } from '../branch-base';
import { validateBranchName } from '../branch-names';
import { detectDefaultBranch } from '../default-branch';
import { asGitPath } from '../diffs/relative-git-path';
import { deleteChatRecords, moveChatRecords, saveChatStartCommit } from '../own-work/chat-records';
import {
  canonicalFilesystemPath,
  type ProjectAdmission,
  validateRegisteredProject,
} from '../project-admission';
import { run } from '../run';
import { listWorktrees, resolveBranchStartPoint } from './branches';
import { bringHooks, findHooks, type ProjectHooks } from './bring-hooks';
import { addSubmodules, amongCheckouts, checkOutFiles } from './carry-changes';
import { readFolders } from './checkout';
import { runCheckoutHook } from './checkout-hook';
import { makeFirstCommit } from './first-commit';
import { forgetWorktree } from './forget-worktree';
import {
  type Beginning,
  beginTakeOver,
  type CheckoutHead,
  findBisectedCommit,
  readHead,
  takeOverState,
} from './take-over-state';
import {
  buildRandomWorktreeBranchName,
  type PickIndex,
  uniqueWorktreePath,
} from './worktree-names';

const MAX_WORKTREE_BRANCH_GENERATION_ATTEMPTS = 32;

/** The services that are needed to create a worktree and to register it for agents. */
export interface WorktreeServices {
  isProjectRootRegistered: (path: string) => boolean;
  registerProjectRoot: (path: string) => Promise<unknown>;
  /** Without this function, a worktree stays registered even if its creation was undone. */
  unregisterProjectRoot?: (path: string) => Promise<unknown>;
  ensureStarterBaseline?: EnsureStarterBaseline;
  /** Shows a message to the user that isn't a response to one of his requests. */
  tellUser?: (message: string) => void;
  pickIndex?: PickIndex;
}

interface WorktreeRequest {
  originalProjectPath: string;
  /**
   * The base branch with which the chat's changes are compared. Defaults to the branch from which the worktree starts,
   * or the default branch.
   */
  baseBranch?: string | null;
  /** The ref from which a new branch starts. Defaults to the base branch. */
  startPoint?: string;
  /**
   * The checkout whose commit and uncommitted changes are copied to the new worktree. It is used instead of
   * `startPoint`.
   */
  carryFrom?: string;
  /** Doesn't copy the uncommitted changes. */
  noCopy?: boolean;
  /**
   * A branch whose worktree folder no longer exists. If the branch itself was deleted as well, a new one is created.
   */
  requestedBranch?: string;
  createBranch: boolean;
}

export interface WorktreeCreation {
  success: true;
  context: GitContext;
  /** Deletes everything that was created. The caller must call this if a later step fails. */
  rollback: () => Promise<void>;
}

type AdmissionFailure = Extract<ProjectAdmission, { success: false }>;

type Git = (...args: string[]) => Promise<string>;

/** Records what has been created so far, so that it can be removed after a failure. */
interface Made {
  path: string;
  branch: string;
  hasMadeWorktree: boolean;
  hasMadeBranch: boolean;
  hasRegistered: boolean;
}

async function undo(
  git: Git,
  { path, branch, hasMadeWorktree, hasMadeBranch, hasRegistered }: Made,
  { unregisterProjectRoot }: WorktreeServices,
): Promise<void> {
  const notes: string[] = [];
  const step = async (name: string, operation: () => Promise<unknown>) => {
    try {
      await operation();
      return true;
    } catch (error) {
      notes.push(`${name}: ${messageOf(error)}`);
      return false;
    }
  };
  if (hasRegistered && unregisterProjectRoot) {
    await step('registration', () => unregisterProjectRoot(path));
  }
  const isGone =
    !hasMadeWorktree || (await step('worktree', () => git('worktree', 'remove', '--force', path)));
  if (hasMadeBranch && isGone) {
    await step('notes', () => deleteChatRecords(path));
    await step('branch', async () => {
      const ref = `refs/heads/${branch}`;
      const found = await git('for-each-ref', '--format=%(refname)', ref);
      if (found === ref) await git('branch', '-D', branch);
    });
  }
  if (notes.length > 0) throw new Error(`Worktree rollback was incomplete (${notes.join('; ')})`);
}

async function addWithNewBranch(
  folder: string,
  git: Git,
  made: Made,
  startPoint: string,
  pickIndex?: PickIndex,
): Promise<void> {
  const drawn = new Set<string>();
  for (let attempt = 0; attempt < MAX_WORKTREE_BRANCH_GENERATION_ATTEMPTS; attempt += 1) {
    const branch = buildRandomWorktreeBranchName(pickIndex);
    if (drawn.has(branch)) continue;
    drawn.add(branch);
    const path = uniqueWorktreePath(folder, branch);
    Object.assign(made, { branch, path });
    // Sets no upstream, because a later push must not go to the branch from which this one starts.
    const options = ['--no-checkout', '--no-track', '-b', branch];
    try {
      await git('worktree', 'add', ...options, path, startPoint);
      Object.assign(made, { hasMadeWorktree: true, hasMadeBranch: true });
      return;
    } catch (error) {
      const message = messageOf(error);
      if (/branch.*already exists|already registered worktree/is.test(message)) continue;
      const [, taken] = IS_NAMED_LIKE_A_FOLDER.exec(message) ?? [];
      if (taken) {
        throw new Error(
          `Your branch ${taken} is in the way: chats have branches such as ${branch}. Rename it with git branch -m ${taken} NEW-NAME, then try again.`,
        );
      }
      // Marks the new branch for deletion only if it has no commits of its own.
      const read = (name: string) => git('rev-parse', '--verify', '--quiet', `${name}^{commit}`);
      made.hasMadeBranch = await Promise.all([`refs/heads/${branch}`, startPoint].map(read)).then(
        ([tip, start]) => tip === start,
        () => false,
      );
      made.hasMadeWorktree = existsSync(path);
      throw error;
    }
  }
  throw new Error('Failed to create a unique Vostrel worktree branch after multiple attempts.');
}

async function addForBranch(folder: string, git: Git, made: Made, branch: string): Promise<void> {
  const lost = (await listWorktrees(folder)).find((listed) => listed.branch === branch);
  made.branch = branch;
  made.path = uniqueWorktreePath(folder, branch);
  if (lost && findCheckoutProblem(lost.path, true)) {
    await moveChatRecords(lost.path, made.path);
    await forgetWorktree(folder, lost.path);
  }
  try {
    await git('worktree', 'add', '--no-checkout', made.path, branch);
  } finally {
    made.hasMadeWorktree = existsSync(made.path);
  }
}

interface Original {
  folders: Awaited<ReturnType<typeof readFolders>>;
  hooks: ProjectHooks;
}

const originals = new SharedRequests<Original>();

/** Reads the properties of the project's main checkout. Chats that start at the same time share the result. */
const readOriginal = (folder: string): Promise<Original> =>
  originals.ask(folder, async () => {
    const [folders, hooks] = await Promise.all([readFolders(folder), findHooks(folder)]);
    return { folders, hooks };
  });

/**
 * Returns the worktree's repository folder and its current commit. Throws if the worktree belongs to a different
 * repository.
 */
async function verifyWorktree(
  folder: string,
  original: Original['folders'],
  { path, branch }: Made,
) {
  if (!isSameFolder(original.topLevel, folder) || !hasGitEntry(folder)) {
    throw new Error('Original repository top-level path changed during worktree creation.');
  }
  const head = await readHead(path);
  const gitFolder = hasGitEntry(path) && findGitFolder(path);
  if (!gitFolder || head.branch !== branch) {
    throw new Error('Created worktree path or branch did not match the trusted handoff result.');
  }
  if (!isSameFolder(await resolveCommonGitFolder(gitFolder), original.common)) {
    throw new Error('Created worktree does not belong to the original repository.');
  }
  return { repoRoot: canonicalFilesystemPath(original.topLevel), commit: head.commit };
}

/** Returns whether the branch is checked out in the project folder. Git then doesn't allow it in another worktree. */
const isCheckedOutByUser = async (folder: string, branch: string): Promise<boolean> =>
  (await listWorktrees(folder)).some(
    (listed) =>
      listed.branch === branch &&
      !findCheckoutProblem(listed.path, true) &&
      !isChatWorktree(listed.path),
  );

/**
 * Returns the ref from which to create a deleted branch again. Usually this is its base branch, but that may have been
 * deleted, too.
 */
async function findNewStart(folder: string, baseBranch: string | null | undefined) {
  const hasCommit = (ref: string) =>
    hasGitCommandSucceeded(run('git', ['rev-parse', '--verify', `${ref}^{commit}`], folder));
  for (const branch of [baseBranch, await detectDefaultBranch(folder)]) {
    const start = branch && (await resolveBranchStartPoint(folder, branch));
    if (start && (await hasCommit(start))) return start;
  }
  return 'HEAD';
}

/**
 * Creates the folder for a project's worktrees. If this folder is inside another repository, makes that repository
 * ignore it.
 */
async function makeContainer(folder: string): Promise<void> {
  const container = getWorktreesFolder(folder);
  // Users who can't read the project must not be able to read its worktrees either.
  const { mode } = await stat(folder);
  await makeFolder(container, mode & 0o777).catch((error) => {
    if (reportsFullLocalDisk(messageOf(error))) throw error;
    throw new Error(
      `Chats change files in the folder ${container}, which Vostrel can't create. Create it yourself, then try again.`,
    );
  });
  const around = getCheckoutRoot(dirname(container));
  if (!hasGitEntry(around)) return;
  const rule = `${createIgnoreRule(asGitPath(relative(around, container)))}/`;
  // Only logs a failure, because the worktrees can be used anyway.
  await addLocalIgnoreRules(around, [rule]).catch((error) =>
    console.warn('[worktrees]', messageOf(error)),
  );
}

/**
 * Adds a worktree without its files. Returns the branch from which it starts, and the state of the checkout from which
 * the files will be copied.
 */
async function addWorktree(
  folder: string,
  git: Git,
  made: Made,
  request: WorktreeRequest,
  pickIndex?: PickIndex,
) {
  const { baseBranch, startPoint, carryFrom, requestedBranch = '', createBranch } = request;
  const lost = createBranch ? null : await validateBranchName(folder, requestedBranch);
  const ref = `refs/heads/${lost}`;
  const isThere = lost && (await hasGitCommandSucceeded(git('show-ref', '--verify', ref)));
  const isWithUser = isThere && (await isCheckedOutByUser(folder, lost));
  const found = await readHead(carryFrom ?? folder);
  if (!found.commit) {
    // Waits for the project's first backup, which creates the main branch early on, but holds the lock for a while
    // longer.
    await whenMainIsSetUp(folder);
    const { commit } = await readHead(folder);
    if (!commit) await withProjectGitLock(folder, () => makeFirstCommit(folder));
  }
  const head = found.commit ? found : await readHead(folder);
  const findStart = async () => {
    if (startPoint) return startPoint;
    if (isWithUser) return ref;
    if (lost) return findNewStart(folder, baseBranch);
    const isAtBase = baseBranch && !carryFrom && found.commit;
    return (isAtBase ? await resolveBranchStartPoint(folder, baseBranch) : head.commit) ?? 'HEAD';
  };
  // Reads the state before the repository is locked, because another chat may hold the lock for a while.
  const state = carryFrom && !request.noCopy ? beginTakeOver(carryFrom) : undefined;
  state?.catch(() => {});
  const getsItsBranch = isThere && !isWithUser;
  const start = getsItsBranch ? ref : await findStart();
  const common = await resolveCommonGitFolder(findGitFolder(folder) ?? folder);
  await makeContainer(folder);
  await withProjectGitLock(common, () =>
    getsItsBranch
      ? addForBranch(folder, git, made, lost)
      : addWithNewBranch(folder, git, made, start, pickIndex),
  );
  return { begunAt: head.branch, state };
}

/** Copies the files to a worktree. Returns the commit and the branch from which they come. */
async function fillWorktree(
  folder: string,
  worktree: string,
  commit: string | null,
  carryFrom: string | undefined,
  state: Promise<Beginning> | undefined,
): Promise<CheckoutHead> {
  if (carryFrom && state) return takeOverState(carryFrom, worktree, state);
  await checkOutFiles(worktree);
  await addSubmodules(folder, worktree);
  return { commit, branch: null };
}

/**
 * Stores the base of a branch in the repository's settings. Only logs a failure, because the chat can work without it.
 */
async function noteBase(folder: string, branch: string, base: string): Promise<void> {
  try {
    const common = await resolveCommonGitFolder(findGitFolder(folder) ?? folder);
    await withProjectGitLock(common, () => noteBranchBase(folder, branch, base));
  } catch (error) {
    console.warn(`[worktrees] the base of ${branch} could not be noted:`, messageOf(error));
  }
}

async function addWithFiles(
  folder: string,
  git: Git,
  made: Made,
  request: WorktreeRequest,
  { isProjectRootRegistered, registerProjectRoot, pickIndex }: WorktreeServices,
) {
  const reading = readOriginal(folder);
  // Prevents an unhandled rejection. The error is thrown later, where the worktree can be removed again.
  reading.catch(() => {});
  const { begunAt, state } = await addWorktree(folder, git, made, request, pickIndex);
  made.path = canonicalFilesystemPath(made.path);
  const base = request.baseBranch || begunAt;
  // Runs while the files are copied, because chats that start at the same time have to wait for each other here.
  const noting = base ? noteBase(folder, made.branch, base) : undefined;
  try {
    const { folders, hooks } = await reading;
    const { repoRoot, commit } = await verifyWorktree(folder, folders, made);
    made.hasRegistered = !isProjectRootRegistered(made.path);
    await registerProjectRoot(made.path);
    // Deletes notes about an earlier worktree with the same path.
    if (made.hasMadeBranch) await deleteChatRecords(made.path);
    await flushWorktreeLinks(made.path);
    const head = await fillWorktree(folder, made.path, commit, request.carryFrom, state);
    if (made.hasMadeBranch) await saveChatStartCommit(made.path, head.commit, request.carryFrom);
    return { base, repoRoot, hooks, head };
  } finally {
    await noting;
  }
}

/**
 * Creates a worktree next to the project, for a new branch or for one whose folder no longer exists. The caller must
 * not hold the git lock, because copying files can take long and would keep other chats from starting.
 */
export async function createOrRepairWorktree(
  request: WorktreeRequest,
  services: WorktreeServices,
): Promise<WorktreeCreation | AdmissionFailure> {
  const { isProjectRootRegistered, ensureStarterBaseline } = services;
  const project = validateRegisteredProject(request.originalProjectPath, isProjectRootRegistered);
  if (!project.success) return project;
  const folder = project.resolved;
  const git: Git = (...args) => run('git', args, folder);
  if (ensureStarterBaseline && (await owesStarterBaseline(folder))) {
    await withProjectGitLock(folder, () => ensureStarterBaseline(folder));
  }
  await whenMainIsSetUp(folder);
  await correctIgnoreCaseSetting(folder);
  await followDueMerges(folder, (message) => services.tellUser?.(message));
  if (request.baseBranch) await validateBranchName(folder, request.baseBranch, 'Base branch');

  const made: Made = {
    path: '',
    branch: '',
    hasMadeWorktree: false,
    hasMadeBranch: false,
    hasRegistered: false,
  };
  const rollback = () => undo(git, made, services);
  try {
    const { base, repoRoot, hooks, head } = await amongCheckouts(() =>
      addWithFiles(folder, git, made, request, services),
    );
    const { path, branch } = made;
    await bringHooks(folder, path, hooks);
    if (hooks.mayFollowCheckout) await runCheckoutHook(path, head.commit);
    const baseBranch =
      request.baseBranch || (head.branch ?? base) || (await detectDefaultBranch(folder));
    if (baseBranch && baseBranch !== base) await noteBase(folder, branch, baseBranch);
    const context: GitContext = {
      mode: 'worktree',
      originalProjectPath: folder,
      resolvedProjectPath: path,
      worktreePath: path,
      branch,
      baseBranch,
      repoRoot,
      headSha: head.commit,
    };
    if (request.carryFrom && (await findBisectedCommit(request.carryFrom))) {
      services.tellUser?.(
        `Your new chat works on the old commit that git bisect has checked out in ${basename(folder)}. For the newest code, run git bisect reset there, then begin another chat.`,
      );
    }
    return { success: true, context, rollback };
  } catch (error) {
    const isDiskFull = reportsFullLocalDisk(messageOf(error));
    await rollback().catch((failure) => {
      // Keeps the branch, because git needs free space to delete it.
      if (isDiskFull) console.warn('[worktrees]', messageOf(failure));
      else throw new Error(`${messageOf(error)}; ${messageOf(failure)}`, { cause: error });
    });
    throw isDiskFull ? new Error(DISK_FULL, { cause: error }) : error;
  }
}

/** Creates a worktree from the default branch, without uncommitted changes, on request of the cloud service. */
export async function provisionOwnerHostedWorktree(
  projectPath: string,
  services: WorktreeServices,
): Promise<WorktreeCreation | AdmissionFailure> {
  const project = validateRegisteredProject(projectPath, services.isProjectRootRegistered);
  if (!project.success) return project;
  const baseBranch = await detectDefaultBranch(project.resolved);
  if (!baseBranch) {
    const error =
      'Could not verify the repository default branch; create an isolated worktree manually.';
    return { success: false, error };
  }
  return createOrRepairWorktree(
    { originalProjectPath: project.resolved, baseBranch, createBranch: true },
    services,
  );
}
