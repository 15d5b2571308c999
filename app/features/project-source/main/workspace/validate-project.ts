/*
 * Decides whether a value of unknown type names a project that may be used, and gives back its
 * canonical path. The checks run in a fixed order, text, usable folder, registration, git entry,
 * and the first that fails decides the error.
 */
import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { canonicalRuntimePath } from '../../../../../base/node/canonical-path';
import { findReasonCheckoutIsUnusable, hasGitEntry } from '../../../../../base/node/git';

export type ProjectAdmission =
  | { success: true; resolved: string }
  | { success: false; error: string; code?: 'WORKTREE_MISSING' | 'NOT_A_REPO' };

/**
 * Returns the real path of a registered project, or an error if the folder isn't registered. Unless `allowNonGit` is
 * true, the folder must also have a git repository.
 */
export function validateRegisteredProject(
  projectPath: unknown,
  isProjectRootRegistered: (path: string) => boolean,
  allowNonGit = false,
): ProjectAdmission {
  if (typeof projectPath !== 'string' || !projectPath) {
    return { success: false, error: 'Project path is required' };
  }
  const absolute = resolve(projectPath);
  const problem = findReasonCheckoutIsUnusable(absolute);
  if (problem) return { success: false, code: 'WORKTREE_MISSING', error: problem };
  // Comes after the check for an unusable folder, because it throws if the path is missing. Both
  // spellings are tried below: a project registered as `/link` passes although it resolves to
  // `/real/shop`, and the caller gets `/real/shop`.
  const resolved = canonicalFilesystemPath(absolute);
  if (!isProjectRootRegistered(resolved) && !isProjectRootRegistered(absolute)) {
    return { success: false, error: 'Project path is not registered' };
  }
  if (!allowNonGit && !hasGitEntry(resolved)) {
    return { success: false, code: 'NOT_A_REPO', error: 'Not a Git repository.' };
  }
  return { success: true, resolved };
}

export function canonicalFilesystemPath(path: string): string {
  if (!existsSync(path)) throw new Error(`Could not canonicalize worktree path: ${path}`);
  return canonicalRuntimePath(path);
}
