/*
 * Decides in which folder a conversation's agent works and describes that folder's git state. A
 * request takes one of three paths: confirm a checkout chosen earlier, find or create a worktree,
 * or use the project folder itself. The project path is validated first, and the later steps use
 * the resolved folder. Refusals by validation or worktree creation come back as results, while a
 * changed checkout is thrown, so callers must handle both.
 */
import { realpathSync } from 'node:fs';
import { resolve } from 'node:path';
import { canonicalPathKey } from '../../../../../../base/node/canonical-path';
import {
  findReasonCheckoutIsUnusable,
  hasGitEntry,
  withProjectGitLock,
} from '../../../../../../base/node/git';
import type { IpcResult } from '../../../../../shared/ipc-result';
import type { PrepareExecutionWorkspaceRequest } from '../../../contract/checkouts';
import type { ConversationGitMetadata, GitContext } from '../../../contract/git-context';
import { buildLocalContext, contextToMetadata } from '../git-context';
import { run } from '../run-command';
import { validateRegisteredProject } from '../validate-project';
import { ensureSafeCheckout, listWorktrees } from './branches';
import { createOrRepairWorktree, type WorktreeServices } from './create-worktree';

/**
 * `git` is null for a project folder without a git entry, which is a success and not an error.
 */
type PreparedWorkspace = IpcResult<{ git: ConversationGitMetadata | null }>;

/**
 * Git may print this path relative to the folder, such as `.git` in a main checkout, hence the
 * resolve. The canonical key makes the answers of two worktrees comparable: both lead to the same
 * shared folder.
 */
const commonGitFolder = async (folder: string) =>
  canonicalPathKey(resolve(folder, await run('git', ['rev-parse', '--git-common-dir'], folder)));

/** Returns the checkout that the user selected earlier. Throws if the checkout has changed since it was selected. */
async function confirmWorkspace(
  folder: string,
  expected: ConversationGitMetadata,
  { isProjectRootRegistered }: WorktreeServices,
): Promise<PreparedWorkspace> {
  // The repository root comes with the request, so it has to pass the same validation as the
  // project path.
  const repository = validateRegisteredProject(expected.repo_root, isProjectRootRegistered);
  if (!repository.success) return repository;
  const { branch } = await buildLocalContext(folder);
  // Path and branch are compared first, and git is asked for the shared folders only if both
  // match. That last comparison catches a folder that now belongs to another repository although
  // its path and branch are unchanged.
  const isSame =
    expected.resolved_project_path === folder &&
    expected.branch === branch &&
    (await commonGitFolder(repository.resolved)) === (await commonGitFolder(folder));
  if (!isSame) {
    throw new Error('The prepared workspace changed. Choose the folder again before continuing.');
  }
  await ensureSafeCheckout(folder);
  return { success: true, git: expected };
}

/** Finds an existing worktree that has this branch checked out. */
export async function findWorktreeOfBranch(
  folder: string,
  branch: string | undefined,
): Promise<GitContext | null> {
  const listed = await listWorktrees(folder);
  // A worktree can still be listed when its checkout is unusable. Skipping it here gives null, and
  // the callers then go on to repair it.
  const matchingEntry = listed.find(
    (entry) => entry.branch === branch && !findReasonCheckoutIsUnusable(entry.path, true),
  );
  if (!matchingEntry) return null;
  const worktreePath = realpathSync.native(matchingEntry.path);
  // The spread has to come first: buildLocalContext describes the worktree as a local checkout,
  // and the fields below replace that with its role as a worktree of `folder`.
  return {
    ...(await buildLocalContext(worktreePath)),
    mode: 'worktree',
    originalProjectPath: folder,
    repoRoot: folder,
    worktreePath,
  };
}

/** Prepares a worktree for a conversation: a new one, or an existing one if `repair` is set. */
async function prepareWorktree(
  folder: string,
  { branch, baseBranch, repair = false }: NonNullable<PrepareExecutionWorkspaceRequest['worktree']>,
  services: WorktreeServices,
): Promise<PreparedWorkspace> {
  const existingWorktree = repair ? await findWorktreeOfBranch(folder, branch) : null;
  if (existingWorktree) {
    await services.registerProjectRoot(existingWorktree.resolvedProjectPath);
    return { success: true, git: contextToMetadata(existingWorktree) };
  }
  // Reached without `repair`, or when no usable worktree has the branch. A repair passes
  // `createBranch: false`, since it is meant to bring back a branch's worktree and not to start a
  // new branch.
  const creation = await createOrRepairWorktree(
    {
      originalProjectPath: folder,
      requestedBranch: branch,
      baseBranch,
      createBranch: !repair,
    },
    services,
  );
  if (!creation.success) return creation;
  return { success: true, git: contextToMetadata(creation.context) };
}

/** Finds or creates the folder in which a conversation's agent will work. */
export async function prepareExecutionWorkspace(
  { projectPath, worktree, expectedGit }: PrepareExecutionWorkspaceRequest,
  services: WorktreeServices,
): Promise<PreparedWorkspace> {
  // A folder without git is acceptable only for a plain request. A worktree or an expected git
  // state needs a repository.
  const allowNonGit = !worktree && !expectedGit;
  const project = validateRegisteredProject(
    projectPath,
    services.isProjectRootRegistered,
    allowNonGit,
  );
  if (!project.success) return project;
  const folder = project.resolved;
  // If both are given, `expectedGit` wins and no worktree is made. This path returns before the
  // lock below is taken.
  if (worktree && !expectedGit) return prepareWorktree(folder, worktree, services);
  return withProjectGitLock(folder, async () => {
    // If the conversation already has a folder, check that it's still in the expected state.
    if (expectedGit) return confirmWorkspace(folder, expectedGit, services);
    if (!hasGitEntry(folder)) return { success: true, git: null };
    // Its result isn't used: it can stop the preparation only by throwing, and then no metadata is
    // returned.
    await ensureSafeCheckout(folder);
    return { success: true, git: contextToMetadata(await buildLocalContext(folder)) };
  });
}
