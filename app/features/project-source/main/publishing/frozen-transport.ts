import { existsSync } from 'node:fs';
import { copyFile, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { devNull, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { parseGitSettings, withGitSettings } from '../../../../../base/node/git';

/** A snapshot of the repository to push: the paths of its files, and the state of its branch. */
export interface FrozenGitSource {
  objects: string;
  hooks: string;
  index: string;
  topLevel: string;
  /** The file that lists the commits at which a shallow clone's history ends. Most checkouts don't have this file. */
  shallow: string;
  /** Lines with a ref's name and its commit. */
  refs: string;
  /** Null for a detached HEAD. */
  localBranch: string | null;
  sha: string;
}

export interface FrozenGitTransport {
  /** Environment variables that make git use the temporary copy of the repository. */
  env: NodeJS.ProcessEnv;
  cleanup: () => Promise<void>;
}

/**
 * These git settings aren't copied to the temporary repository, because they refer to other files or need other values
 * there.
 */
const NOT_COPIED =
  /^(?:include\.path|includeif\..*\.path|core\.(?:bare|worktree|hookspath)|extensions\.worktreeconfig)$/is;
const OWN_VARIABLES =
  /^GIT_(?:CONFIG|CONFIG_PARAMETERS|CONFIG_COUNT|CONFIG_(?:KEY|VALUE)_\d+|COMMON_DIR|WORK_TREE)$/;

/** Writes a minimal git repository with the same refs as the repository that is copied. */
async function writeFrozenRepository(
  folder: string,
  { shallow, refs, localBranch, sha }: FrozenGitSource,
): Promise<void> {
  const write = (name: string, text: string) =>
    writeFile(join(folder, name), text, { mode: 0o600 });
  const branchRef = localBranch && `refs/heads/${localBranch}`;
  await Promise.all([
    mkdir(join(folder, 'objects')),
    // Git requires a `refs` folder, even if the folder is empty.
    mkdir(dirname(join(folder, branchRef || 'refs/x')), { recursive: true }),
  ]);
  // Each line of `refs` contains a name and a commit. In `packed-refs`, the commit comes first.
  const packedRefs = refs
    .split('\n')
    .filter(Boolean)
    .map((line) => `${line.split(' ').reverse().join(' ')}\n`);
  await Promise.all([
    // Write the branch's own ref file, which takes precedence over `packed-refs`.
    branchRef && write(branchRef, `${sha}\n`),
    write('packed-refs', packedRefs.join('')),
    write('HEAD', branchRef ? `ref: ${branchRef}\n` : `${sha}\n`),
    write('config', '[core]\n\tbare = false\n'),
    existsSync(shallow) && copyFile(shallow, join(folder, 'shallow')),
  ]);
}

/**
 * Creates a temporary repository for a push, with a copy of the settings and refs, so that later changes to the
 * settings can't redirect the push. It shares the original's objects.
 */
export async function frozenGitTransport(
  listing: string,
  baseEnvironment: NodeJS.ProcessEnv,
  source: FrozenGitSource,
): Promise<FrozenGitTransport> {
  const folder = await mkdtemp(join(tmpdir(), 'vostrel-git-transport-'));
  const cleanup = () => rm(folder, { recursive: true, force: true });
  try {
    await writeFrozenRepository(folder, source);
  } catch (error) {
    await cleanup();
    throw error;
  }

  const inherited = Object.entries(baseEnvironment).filter(([name]) => !OWN_VARIABLES.test(name));
  const settings = [
    { key: 'core.bare', value: 'false' },
    { key: 'core.hooksPath', value: source.hooks },
    ...parseGitSettings(listing).filter(({ key }) => !NOT_COPIED.test(key)),
    // Disables garbage collection. The copy shares the original repository's objects, but not its reflogs and
    // worktrees. Git would therefore delete objects that the reflogs and worktrees still need.
    { key: 'gc.auto', value: '0' },
    { key: 'maintenance.auto', value: 'false' },
  ];
  const env = withGitSettings(
    {
      ...Object.fromEntries(inherited),
      GIT_DIR: folder,
      GIT_OBJECT_DIRECTORY: source.objects,
      GIT_WORK_TREE: source.topLevel,
      GIT_INDEX_FILE: source.index,
      GIT_CONFIG_GLOBAL: devNull,
      GIT_CONFIG_SYSTEM: devNull,
      GIT_CONFIG_NOSYSTEM: '1',
    },
    settings,
  );
  return { env, cleanup };
}
