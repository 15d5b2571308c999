import { join } from 'node:path';
import { writeFileAtomically } from '../../../base/node/atomic-file';
import {
  type GitRunOptions,
  type RepositoryForMerge,
  removeStaleLocksInGitFolder,
  runCommand,
  runGit,
} from '../../../base/node/git';
import { pathExists } from '../../../base/node/path-exists';
import {
  ensurePrivateDirectory,
  writePrivateFileAtomically,
} from '../../../base/node/private-file';
import { createGitServerEnvironment, getGitExecutablePath } from './host-git';

/**
 * The git hook for pushes. It rejects pushes that would rewrite or delete backups. It also makes the first pushed
 * branch the default branch, because not every project has a branch named “main”.
 */
const UPDATE_HOOK = `#!/bin/sh
case "$1" in
  refs/vostrel/*) ;;
  refs/heads/*) git rev-parse --quiet --verify HEAD >/dev/null || git symbolic-ref HEAD "$1"; exit 0 ;;
  *) exit 0 ;;
esac
case "$2" in *[!0]*) ;; *) exit 0 ;; esac
git merge-base --is-ancestor "$2" "$3" 2>/dev/null && exit 0
echo "Backups cannot be overwritten or deleted." >&2
exit 1
`;

export const getRepositoriesFolder = (dataFolder: string) => join(dataFolder, 'repositories');

/**
 * Manages the repositories of all projects. The repositories of deleted projects are kept, in case they are needed
 * again.
 */
export function createRepositoryStore(repositoriesFolder: string) {
  const hooks = join(repositoriesFolder, 'hooks');
  const pathOf = (projectId: string) => join(repositoriesFolder, `${projectId}.git`);

  const exists = (projectId: string) => pathExists(join(pathOf(projectId), 'HEAD'));
  const hostGit = () => ({
    gitPath: getGitExecutablePath(),
    env: createGitServerEnvironment(hooks),
  });

  return {
    folder: repositoriesFolder,
    pathOf,
    environment: () => createGitServerEnvironment(hooks),

    forMerge: (projectId: string, person: NodeJS.ProcessEnv = {}): RepositoryForMerge => ({
      gitPath: getGitExecutablePath(),
      gitFolder: pathOf(projectId),
      env: { ...createGitServerEnvironment(hooks), ...person },
    }),

    /** Returns the common ancestor of two commits, or null if their histories are unrelated. */
    async commonCommit(projectId: string, one: string, other: string): Promise<string | null> {
      const { gitPath, env } = hostGit();
      const args = [`--git-dir=${pathOf(projectId)}`, 'merge-base', one, other];
      const { code, stdout, stderr, spawnError } = await runCommand(
        gitPath,
        args,
        repositoriesFolder,
        { env },
      );
      if (code === 0) return stdout.trim();
      // Exit code 1 of `git merge-base` means that the commits have no common ancestor.
      if (code === 1 && !spawnError) return null;
      throw new Error(stderr.trim() || 'Git did not answer.');
    },

    /** Runs git in a project's repository. */
    git: (projectId: string, args: string[], options: GitRunOptions = {}): Promise<string> =>
      runGit([`--git-dir=${pathOf(projectId)}`, ...args], repositoriesFolder, {
        ...hostGit(),
        ...options,
      }),

    async open(): Promise<void> {
      await ensurePrivateDirectory(hooks);
      await writeFileAtomically(join(hooks, 'update'), UPDATE_HOOK, 0o700);
    },

    /** Creates a project's repository. If an earlier attempt was interrupted, completes it. */
    async prepare(projectId: string, projectName: string): Promise<void> {
      const path = pathOf(projectId);
      if (await exists(projectId)) await removeStaleLocksInGitFolder(path);
      const init = ['init', '--quiet', '--bare', '--template=', '--initial-branch=main'];
      await runGit([`--git-dir=${path}`, ...init], repositoriesFolder, hostGit());
      // Stores the project's name, so that people can recognize the folder.
      await writePrivateFileAtomically(join(path, 'description'), `${projectName}\n`);
    },

    exists,
  };
}

export type RepositoryStore = ReturnType<typeof createRepositoryStore>;
