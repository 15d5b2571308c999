import { existsSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { basename, dirname, relative } from 'node:path';
import { getErrorMessage } from '../../../../../../base/common/message-of';
import { SharedRequests } from '../../../../../../base/common/single-flight';
import { isSameFolder } from '../../../../../../base/node/canonical-path';
import {
  addLocalIgnoreRules,
  correctIgnoreCaseSetting,
  createIgnoreRule,
  findGitFolder,
  findReasonCheckoutIsUnusable,
  flushNewWorktreeMetadataToDisk,
  getCheckoutRoot,
  getWorktreesFolder,
  hasGitCommandSucceeded,
  hasGitEntry,
  isChatWorktree,
  resolveCommonGitFolder,
  withProjectGitLock,
} from '../../../../../../base/node/git';
import { makeFolder } from '../../../../../../base/node/make-folder';
import { DISK_FULL, isLocalDiskFullMessage } from '../../../../../shared/ipc-failure';
import type { GitContext } from '../../../contract/git-context';
import { pullMergedCommits } from '../../merged-work/apply-pending-updates';
import type { EnsureStarterBaseline } from '../../publishing/commit';
import { waitForMainBranchSetup } from '../../publishing/initialize-managed-checkout';
import { IS_NAMED_LIKE_A_FOLDER } from '../../publishing/push-failure';
import { isFirstCommitPending } from '../../starters/starter-baseline';
import { storeBranchBase } from '../branch-base';
import { validateBranchName } from '../branch-names';
import { detectDefaultBranch } from '../default-branch';
import { toGitPath } from '../diffs/relative-git-path';
import { deleteChatRecords, moveChatRecords, saveChatStartCommit } from '../own-work/chat-records';
import { run } from '../run-command';
import {
  canonicalFilesystemPath,
  type ProjectAdmission,
  validateRegisteredProject,
} from '../validate-project';
import { listWorktrees, resolveBranchStartPoint } from './branches';
import {
  addSubmodulesToWorktree,
  checkOutFiles,
  runCheckoutWithLimitedCores,
} from './carry-changes';
import { findCheckoutRootAndGitFolders } from './checkout';
import { runPostCheckoutHook } from './checkout-hook';
import {
  type CheckoutHead,
  type CheckoutState,
  copyCheckoutState,
  getCommitCheckedOutByBisect,
  readCheckoutState,
  readHead,
} from './copy-checkout-state';
import { copyHooksIgnoredByGit, findProjectHooks, type ProjectHooks } from './copy-hooks';
import { makeFirstCommit } from './first-commit';
import { pruneLostWorktree } from './prune-worktree';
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
  unregisterProjectRoot?: (path: string) => Promise<unknown>;
  ensureStarterBaseline?: EnsureStarterBaseline;
  /** Shows the user a notice about the project folder, for example that an old commit is checked out there. */
  tellUser?: (message: string) => void;
  pickIndex?: PickIndex;
}

interface WorktreeRequest {
  originalProjectPath: string;
  /**
   * The base branch with which the chat's changes are compared. Defaults to the branch that is currently checked out,
   * or to the repository's default branch if no branch is checked out.
   */
  baseBranch?: string | null;
  /** The ref from which a new branch starts. Defaults to the base branch. */
  startPoint?: string;
  /**
   * The checkout whose commit and uncommitted changes are copied to the new worktree. It is used instead of
   * `startPoint`.
   */
  carryFrom?: string;
  /** Whether to create the worktree without copying the uncommitted changes of `carryFrom`. */
  noCopy?: boolean;
  /**
   * The branch of a worktree whose folder no longer exists. If this branch was deleted as well, a new one is created.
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
interface CreatedParts {
  path: string;
  branch: string;
  hasCreatedWorktree: boolean;
  hasCreatedBranch: boolean;
  hasRegistered: boolean;
}

async function deleteBranchIfPresent(git: Git, branch: string): Promise<void> {
  const ref = `refs/heads/${branch}`;
  const existingRef = await git('for-each-ref', '--format=%(refname)', ref);
  if (existingRef === ref) await git('branch', '-D', branch);
}

/**
 * Removes everything that was created for a worktree. If a step fails, continues with the others, and throws an error
 * at the end.
 */
async function undo(
  git: Git,
  { path, branch, hasCreatedWorktree, hasCreatedBranch, hasRegistered }: CreatedParts,
  { unregisterProjectRoot }: WorktreeServices,
): Promise<void> {
  const failures: string[] = [];
  const runStep = async (name: string, operation: () => Promise<unknown>) => {
    try {
      await operation();
      return true;
    } catch (error) {
      failures.push(`${name}: ${getErrorMessage(error)}`);
      return false;
    }
  };
  if (hasRegistered && unregisterProjectRoot) {
    await runStep('registration', () => unregisterProjectRoot(path));
  }
  const isGone =
    !hasCreatedWorktree ||
    (await runStep('worktree', () => git('worktree', 'remove', '--force', path)));
  // Deletes the branch only after its worktree, because git can't delete a branch that is checked out.
  if (hasCreatedBranch && isGone) {
    await runStep('notes', () => deleteChatRecords(path));
    await runStep('branch', () => deleteBranchIfPresent(git, branch));
  }
  if (failures.length > 0) {
    throw new Error(`Worktree rollback was incomplete (${failures.join('; ')})`);
  }
}

/** Returns whether a branch exists and has no commits of its own. Only such a branch may be deleted again. */
async function isEmptyBranch(git: Git, branch: string, startPoint: string): Promise<boolean> {
  const readCommit = (name: string) => git('rev-parse', '--verify', '--quiet', `${name}^{commit}`);
  try {
    const commit = await readCommit(`refs/heads/${branch}`);
    return commit === (await readCommit(startPoint));
  } catch {
    return false;
  }
}

/** Adds a worktree with a new branch. Tries another random name if the first one is already taken. */
async function addWithNewBranch(
  folder: string,
  git: Git,
  made: CreatedParts,
  startPoint: string,
  pickIndex?: PickIndex,
): Promise<void> {
  const triedBranches = new Set<string>();
  for (let attempt = 0; attempt < MAX_WORKTREE_BRANCH_GENERATION_ATTEMPTS; attempt += 1) {
    const branch = buildRandomWorktreeBranchName(pickIndex);
    if (triedBranches.has(branch)) continue;
    triedBranches.add(branch);
    const path = uniqueWorktreePath(folder, branch);
    made.branch = branch;
    made.path = path;
    // `--no-track` keeps later pushes from going to the branch from which the worktree starts.
    const options = ['--no-checkout', '--no-track', '-b', branch];
    try {
      await git('worktree', 'add', ...options, path, startPoint);
      made.hasCreatedWorktree = true;
      made.hasCreatedBranch = true;
      return;
    } catch (error) {
      const message = getErrorMessage(error);
      const isNameTaken = /branch.*already exists|already registered worktree/is.test(message);
      if (isNameTaken) continue;
      const blockingBranch = IS_NAMED_LIKE_A_FOLDER.exec(message)?.[1];
      if (blockingBranch) {
        throw new Error(
          `Your branch ${blockingBranch} prevents Vostrel from creating the chat’s branch ${branch}. Rename your branch with git branch -m ${blockingBranch} NEW-NAME, then try again.`,
        );
      }
      // Checks what exists now, so that cleanup also covers a branch or folder that git created before it failed.
      made.hasCreatedBranch = await isEmptyBranch(git, branch, startPoint);
      made.hasCreatedWorktree = existsSync(path);
      throw error;
    }
  }
  throw new Error('Failed to create a unique Vostrel worktree branch after multiple attempts.');
}

/**
 * Adds a worktree for an existing branch. If the branch already has a worktree whose folder is missing, removes git's
 * record of that worktree.
 */
async function addForBranch(
  folder: string,
  git: Git,
  made: CreatedParts,
  branch: string,
): Promise<void> {
  const worktrees = await listWorktrees(folder);
  const previousWorktree = worktrees.find((listed) => listed.branch === branch);
  // Record the branch and the path now, so that the caller can clean up if a later step fails.
  made.branch = branch;
  made.path = uniqueWorktreePath(folder, branch);
  if (previousWorktree && findReasonCheckoutIsUnusable(previousWorktree.path, true)) {
    await moveChatRecords(previousWorktree.path, made.path);
    await pruneLostWorktree(folder, previousWorktree.path);
  }
  try {
    await git('worktree', 'add', '--no-checkout', made.path, branch);
  } finally {
    made.hasCreatedWorktree = existsSync(made.path);
  }
}

interface MainCheckout {
  folders: Awaited<ReturnType<typeof findCheckoutRootAndGitFolders>>;
  hooks: ProjectHooks;
}

const originals = new SharedRequests<MainCheckout>();

/** Reads the properties of the project's main checkout. Chats that start at the same time share the result. */
const readMainCheckout = (folder: string): Promise<MainCheckout> =>
  originals.ask(folder, async () => {
    const [folders, hooks] = await Promise.all([
      findCheckoutRootAndGitFolders(folder),
      findProjectHooks(folder),
    ]);
    return { folders, hooks };
  });

/**
 * Returns the worktree's repository folder and its current commit. Throws if the worktree belongs to a different
 * repository.
 */
async function verifyWorktree(
  folder: string,
  original: MainCheckout['folders'],
  { path, branch }: CreatedParts,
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

/**
 * Returns whether the user has checked out the branch in the project folder. Git doesn't allow a second checkout of the
 * same branch.
 */
async function isCheckedOutByUser(folder: string, branch: string): Promise<boolean> {
  const worktrees = await listWorktrees(folder);
  return worktrees.some(
    (listed) =>
      listed.branch === branch &&
      !findReasonCheckoutIsUnusable(listed.path, true) &&
      !isChatWorktree(listed.path),
  );
}

/**
 * Returns the ref from which to create a deleted branch again. Usually this is its base branch, but that may have been
 * deleted, too.
 */
async function findNewStart(folder: string, baseBranch: string | null | undefined) {
  const hasCommit = (ref: string) =>
    hasGitCommandSucceeded(run('git', ['rev-parse', '--verify', `${ref}^{commit}`], folder));
  for (const branch of [baseBranch, await detectDefaultBranch(folder)]) {
    if (!branch) continue;
    const start = await resolveBranchStartPoint(folder, branch);
    if (await hasCommit(start)) return start;
  }
  return 'HEAD';
}

/**
 * Creates the folder for a project's worktrees. If this folder is inside another repository, makes that repository
 * ignore it.
 */
async function createWorktreesFolder(folder: string): Promise<void> {
  const container = getWorktreesFolder(folder);
  // Copies the permissions of the project folder, so that users who can't read the project can't read its worktrees
  // either.
  const { mode } = await stat(folder);
  await makeFolder(container, mode & 0o777).catch((error) => {
    if (isLocalDiskFullMessage(getErrorMessage(error))) throw error;
    throw new Error(
      `Vostrel can't create the folder ${container}, which new chats need. Create this folder yourself, then try again.`,
    );
  });
  const around = getCheckoutRoot(dirname(container));
  if (!hasGitEntry(around)) return;
  const rule = `${createIgnoreRule(toGitPath(relative(around, container)))}/`;
  // Only logs a failure, because a missing ignore rule doesn't affect the worktrees.
  await addLocalIgnoreRules(around, [rule]).catch((error) =>
    console.warn('[worktrees]', getErrorMessage(error)),
  );
}

async function ensureFirstCommit(folder: string): Promise<void> {
  await waitForMainBranchSetup(folder);
  const { commit } = await readHead(folder);
  if (!commit) await withProjectGitLock(folder, () => makeFirstCommit(folder));
}

/**
 * Adds a worktree without its files. Returns the branch from which it starts, and the state of the checkout from which
 * the files will be copied.
 */
async function addWorktree(
  folder: string,
  git: Git,
  made: CreatedParts,
  request: WorktreeRequest,
  pickIndex?: PickIndex,
) {
  const { baseBranch, carryFrom, noCopy, requestedBranch = '', createBranch } = request;
  const lostBranch = createBranch ? null : await validateBranchName(folder, requestedBranch);
  const lostRef = `refs/heads/${lostBranch}`;
  const hasLostBranch =
    lostBranch !== null && (await hasGitCommandSucceeded(git('show-ref', '--verify', lostRef)));
  // Git doesn't allow a second checkout of a branch. If the user has checked it out, a new branch starts from it.
  const canReuseBranch = hasLostBranch && !(await isCheckedOutByUser(folder, lostBranch));

  const sourceHead = await readHead(carryFrom ?? folder);
  if (!sourceHead.commit) await ensureFirstCommit(folder);
  const head = sourceHead.commit ? sourceHead : await readHead(folder);
  // Reads the state of the source checkout while waiting for the repository's lock, to save time.
  const sourceState = carryFrom && !noCopy ? readCheckoutState(carryFrom) : undefined;
  sourceState?.catch(() => {});

  /** Returns the ref or commit from which a new branch starts. */
  const findStart = async () => {
    if (request.startPoint) return request.startPoint;
    if (hasLostBranch) return lostRef;
    if (lostBranch) return findNewStart(folder, baseBranch);
    const startsAtBase = baseBranch && !carryFrom && sourceHead.commit;
    if (startsAtBase) return resolveBranchStartPoint(folder, baseBranch);
    return head.commit ?? 'HEAD';
  };
  const start = await findStart();
  const common = await resolveCommonGitFolder(findGitFolder(folder) ?? folder);
  await createWorktreesFolder(folder);
  await withProjectGitLock(common, () =>
    canReuseBranch
      ? addForBranch(folder, git, made, lostBranch)
      : addWithNewBranch(folder, git, made, start, pickIndex),
  );
  return { startBranch: head.branch, sourceState };
}

async function fillWorktree(
  folder: string,
  worktree: string,
  commit: string | null,
  carryFrom: string | undefined,
  state: Promise<CheckoutState> | undefined,
): Promise<CheckoutHead> {
  if (carryFrom && state) return copyCheckoutState(carryFrom, worktree, state);
  await checkOutFiles(worktree);
  await addSubmodulesToWorktree(folder, worktree);
  return { commit, branch: null };
}

/**
 * Stores the base of a branch in the repository's settings. Only logs a failure, because the chat can work without it.
 */
async function storeBase(folder: string, branch: string, base: string): Promise<void> {
  try {
    const common = await resolveCommonGitFolder(findGitFolder(folder) ?? folder);
    await withProjectGitLock(common, () => storeBranchBase(folder, branch, base));
  } catch (error) {
    console.warn(`[worktrees] the base of ${branch} could not be saved:`, getErrorMessage(error));
  }
}

/**
 * Adds a worktree with its files, and registers it for agents. `made` records what has been created, so that the caller
 * can remove it after a failure.
 */
async function addWithFiles(
  folder: string,
  git: Git,
  made: CreatedParts,
  request: WorktreeRequest,
  { isProjectRootRegistered, registerProjectRoot, pickIndex }: WorktreeServices,
) {
  const { folders, hooks } = await readMainCheckout(folder);
  const { startBranch, sourceState } = await addWorktree(folder, git, made, request, pickIndex);
  made.path = canonicalFilesystemPath(made.path);
  const base = request.baseBranch || startBranch;
  // Stores the new branch's base branch while files are being added. The `finally` block waits until this is done, even
  // after an error, because the caller then deletes the new branch.
  const storingBase = base ? storeBase(folder, made.branch, base) : undefined;
  try {
    const { repoRoot, commit } = await verifyWorktree(folder, folders, made);
    made.hasRegistered = !isProjectRootRegistered(made.path);
    await registerProjectRoot(made.path);
    // Deletes records that an earlier chat with the same worktree path may have left behind.
    if (made.hasCreatedBranch) await deleteChatRecords(made.path);
    await flushNewWorktreeMetadataToDisk(made.path);
    const head = await fillWorktree(folder, made.path, commit, request.carryFrom, sourceState);
    if (made.hasCreatedBranch) await saveChatStartCommit(made.path, head.commit, request.carryFrom);
    return { base, repoRoot, hooks, head };
  } finally {
    await storingBase;
  }
}

/** Finishes everything that must be done in the project's repository before a worktree is created. */
async function prepareRepository(
  folder: string,
  { ensureStarterBaseline, tellUser }: WorktreeServices,
): Promise<void> {
  if (ensureStarterBaseline && (await isFirstCommitPending(folder))) {
    await withProjectGitLock(folder, () => ensureStarterBaseline(folder));
  }
  await waitForMainBranchSetup(folder);
  await correctIgnoreCaseSetting(folder);
  await pullMergedCommits(folder, (message) => tellUser?.(message));
}

/** Removes everything that was created before the error. Then throws the error that the user should see. */
async function rollBackAndThrow(error: unknown, rollback: () => Promise<void>): Promise<never> {
  const isDiskFull = isLocalDiskFullMessage(getErrorMessage(error));
  try {
    await rollback();
  } catch (failure) {
    if (!isDiskFull) {
      throw new Error(`${getErrorMessage(error)}; ${getErrorMessage(failure)}`, { cause: error });
    }
    console.warn('[worktrees]', getErrorMessage(failure));
  }
  throw isDiskFull ? new Error(DISK_FULL, { cause: error }) : error;
}

/**
 * Creates a worktree next to the project, for a new branch or for one whose folder no longer exists. The caller must
 * not hold the git lock, because copying files can take long and would keep other chats from starting.
 */
export async function createOrRepairWorktree(
  request: WorktreeRequest,
  services: WorktreeServices,
): Promise<WorktreeCreation | AdmissionFailure> {
  const project = validateRegisteredProject(
    request.originalProjectPath,
    services.isProjectRootRegistered,
  );
  if (!project.success) return project;
  const folder = project.resolved;
  const git: Git = (...args) => run('git', args, folder);
  await prepareRepository(folder, services);
  if (request.baseBranch) await validateBranchName(folder, request.baseBranch, 'Base branch');

  const made: CreatedParts = {
    path: '',
    branch: '',
    hasCreatedWorktree: false,
    hasCreatedBranch: false,
    hasRegistered: false,
  };
  const rollback = () => undo(git, made, services);
  try {
    const { base, repoRoot, hooks, head } = await runCheckoutWithLimitedCores(() =>
      addWithFiles(folder, git, made, request, services),
    );
    const { path, branch } = made;
    await copyHooksIgnoredByGit(folder, path, hooks);
    if (hooks.mayHavePostCheckoutHook) await runPostCheckoutHook(path, head.commit);
    const baseBranch =
      request.baseBranch || head.branch || base || (await detectDefaultBranch(folder));
    if (baseBranch && baseBranch !== base) await storeBase(folder, branch, baseBranch);
    if (request.carryFrom && (await getCommitCheckedOutByBisect(request.carryFrom))) {
      services.tellUser?.(
        `Your new chat uses the old commit that git bisect has checked out in ${basename(folder)}. For the latest code, run git bisect reset in that folder, then start another chat.`,
      );
    }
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
    return { success: true, context, rollback };
  } catch (error) {
    return rollBackAndThrow(error, rollback);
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
