import { appendFile, mkdir, realpath } from 'node:fs/promises';
import { join } from 'node:path';
import {
  ensureProjectGitRepository,
  hasGitEntry,
  hasImportableGitRepository,
  withProjectGitLock,
} from '../../../../../base/node/git';
import { ensureStarterBaseline, prepareStarterBaseline } from '../starters/starter-baseline';
import type { ProjectRoots } from './checkout-services';
import type { ProjectOrigins } from './project-origins';

export const ACCESS_CHANGED = 'Project access changed. Retry registration.';

/**
 * Makes git ignore `.env` files, because keys that agents request are only written to ignored files. Also ignores
 * `node_modules`, because beginners often forget to do so.
 */
export async function excludeEnvFilesAndNodeModulesFromGit(folder: string): Promise<void> {
  const information = join(folder, '.git', 'info');
  await mkdir(information, { recursive: true });
  await appendFile(join(information, 'exclude'), '\n.env*\n!.env.example\nnode_modules\n', {
    flush: true,
  });
}

/** Creates the project's git repository if it doesn't exist yet. A new project also gets a first commit. */
export async function initializeProjectGit(
  projectPath: string,
  generation: number,
  {
    roots,
    origins,
    isNew = false,
  }: { roots: ProjectRoots; origins: ProjectOrigins; isNew?: boolean },
): Promise<void> {
  const folder = await realpath(projectPath);
  await withProjectGitLock(folder, async () => {
    const isAllowed = await roots.authorize(folder, generation);
    if (!isAllowed || roots.registry.generation() !== generation) throw new Error(ACCESS_CHANGED);
    // Records the project's current files for the first commit, which `ensureStarterBaseline` makes.
    if (isNew && !hasGitEntry(folder)) await prepareStarterBaseline(folder);
    const isRepositoryNew = await ensureProjectGitRepository(folder);
    const firstCommit = await ensureStarterBaseline(folder);
    if (isRepositoryNew || firstCommit) {
      await excludeEnvFilesAndNodeModulesFromGit(folder);
      origins.recordRepositoryCreation(folder);
    }
  });
}

/**
 * Throws if an existing folder that the user opens as a project has no git repository. Only new projects get one
 * automatically.
 */
export async function assertHasRepository(folder: string): Promise<void> {
  if (await hasImportableGitRepository(folder)) return;
  throw new Error(
    'No Git repository found. Select a folder containing a Git repository or create a new project.',
  );
}
