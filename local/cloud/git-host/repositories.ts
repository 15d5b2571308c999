import { join } from 'node:path';
import { writeFileAtomically } from '../../../base/node/atomic-file';
import {
  type GitRunOptions,
  type MergeRepository,
  removeStaleLocksIn,
  runCommand,
  runGit,
} from '../../../base/node/git';
import { pathExists } from '../../../base/node/path-exists';
import {
  ensurePrivateDirectory,
  writePrivateFileAtomically,
} from '../../../base/node/private-file';
import { createHostGitEnvironment, getHostGitPath } from './host-git';

/**
 * Backups are only ever added to, whatever a push does to the branches. The first branch becomes the one
 * that a clone begins with, as a project need not have a "main".
 */
const UPDATE_HOOK = `#!/bin/sh
case "$1" in
  refs/vostrel/*) ;;
  refs/heads/*) git rev-parse --quiet --verify HEAD >/dev/null || git symbolic-ref HEAD "$1"; exit 0 ;;
  *) exit 0 ;;
esac
case "$2" in *[!0]*) ;; *) exit 0 ;; esac
git merge-base --is-ancestor "$2" "$3" 2>/dev/null && exit 0
echo "Backups can only be added to." >&2
exit 1
`;

export const getRepositoriesFolder = (dataFolder: string) => join(dataFolder, 'repositories');

/** One bare repository for each project. Those of removed projects stay: somebody may want them back. */
export function createRepositoryStore(folder: string) {
  const hooks = join(folder, 'hooks');
  const pathOf = (projectId: string) => join(folder, `${projectId}.git`);

  const exists = (projectId: string) => pathExists(join(pathOf(projectId), 'HEAD'));
  const hostGit = () => ({
    gitPath: getHostGitPath(),
    env: createHostGitEnvironment(hooks),
  });

  return {
    folder,
    pathOf,
    environment: () => createHostGitEnvironment(hooks),

    /** Where a merge finds the project's commits. */
    forMerge: (projectId: string, person: NodeJS.ProcessEnv = {}): MergeRepository => ({
      gitPath: getHostGitPath(),
      gitFolder: pathOf(projectId),
      env: { ...createHostGitEnvironment(hooks), ...person },
    }),

    /** The commit at which two histories parted, or null for histories that were begun apart. */
    async commonCommit(projectId: string, one: string, other: string): Promise<string | null> {
      const args = [`--git-dir=${pathOf(projectId)}`, 'merge-base', one, other];
      const env = createHostGitEnvironment(hooks);
      const { code, stdout, stderr, spawnError } = await runCommand(getHostGitPath(), args, folder, {
        env,
      });
      if (code === 0) return stdout.trim();
      if (code === 1 && !spawnError) return null;
      throw new Error(stderr.trim() || 'Git did not answer.');
    },

    /** Runs git in a project's repository. */
    git: (projectId: string, args: string[], options: GitRunOptions = {}): Promise<string> =>
      runGit([`--git-dir=${pathOf(projectId)}`, ...args], folder, {
        ...hostGit(),
        ...options,
      }),

    async open(): Promise<void> {
      await ensurePrivateDirectory(hooks);
      await writeFileAtomically(join(hooks, 'update'), UPDATE_HOOK, 0o700);
    },

    /** Makes a project's repository, or completes one whose making was interrupted. */
    async prepare(projectId: string, projectName: string): Promise<void> {
      const path = pathOf(projectId);
      if (await exists(projectId)) await removeStaleLocksIn(path);
      const init = ['init', '--quiet', '--bare', '--template=', '--initial-branch=main'];
      await runGit([`--git-dir=${path}`, ...init], folder, hostGit());
      // So that people find their project among the folders.
      await writePrivateFileAtomically(join(path, 'description'), `${projectName}\n`);
    },

    exists,
  };
}

export type RepositoryStore = ReturnType<typeof createRepositoryStore>;
