import { join } from 'node:path';
import { classifyFileRead } from '../../../base/common/collaborator-permissions';
import { flushFolder } from '../../../base/node/atomic-file';
import {
  flushNewFolderToDisk,
  GIT_LIST_MAX_OUTPUT_BYTES,
  isChatWorktree,
  runGit,
  runGitAndSplitOutputAtNul,
} from '../../../base/node/git';
import { pathExists } from '../../../base/node/path-exists';
import { isSameContent, readBytes } from './project-files';
import { getGitPath } from './runtime-git-path';

/** The maximum number of changed files that a turn's message can list. If there are more, it lists none of them. */
const MOST_FILES = 200;

/** The state of a chat's worktree before a turn's first command. */
export interface WorktreeState {
  folder: string;
  commit: string;
  /** The content of each file with uncommitted changes, by path. It is null for deleted files. */
  uncommittedContents: ReadonlyMap<string, Buffer | null>;
  /** The time limit for each git command. */
  patienceMs: number;
}

export interface FileChange {
  path: string;
  before: Buffer | null;
  after: Buffer | null;
  /**
   * Whether the file's name suggests that it contains secrets. The chat's transcript must not contain a diff of such a
   * file, because other people may read the transcript.
   */
  holdsSecrets: boolean;
}

const createGitOptions = (timeoutMs: number) => ({
  gitPath: getGitPath(),
  timeoutMs,
  // Prevents git from locking the index, because the user or an agent may be committing at the same time.
  env: { ...process.env, GIT_OPTIONAL_LOCKS: '0' },
});

/** Matches the old version in a line of `git diff --raw`, such as ":100644 100644 OLD_HASH NEW_HASH M". */
const OLD_VERSION = /^:(?<mode>\d+) \d+ (?<hash>\w+)/;

/** Lists the files that differ from the commit, with the hash of their committed content, or null for new files. */
async function listUncommittedFiles({
  folder,
  commit,
  patienceMs,
}: Omit<WorktreeState, 'uncommittedContents'>): Promise<Map<string, string | null>> {
  const diffCommand = ['diff', '--raw', '--no-renames', '--no-abbrev', '--ignore-submodules', '-z'];
  const untrackedCommand = ['ls-files', '--others', '--exclude-standard', '-z'];
  const [diffItems, untrackedPaths] = await Promise.all([
    runGitAndSplitOutputAtNul([...diffCommand, commit, '--'], folder, createGitOptions(patienceMs)),
    runGitAndSplitOutputAtNul(untrackedCommand, folder, createGitOptions(patienceMs)),
  ]);

  const committedHashes = new Map<string, string | null>();
  for (const path of untrackedPaths) {
    const isSeparateRepository = path.endsWith('/');
    if (!isSeparateRepository) committedHashes.set(path, null);
  }
  // For each changed file, git returns two items: the versions of the file, and its path.
  for (let index = 0; index < diffItems.length; index += 2) {
    const { mode, hash = '' } = OLD_VERSION.exec(diffItems[index] ?? '')?.groups ?? {};
    const isNewFile = mode === '000000';
    committedHashes.set(diffItems[index + 1] ?? '', isNewFile ? null : hash);
  }
  if (committedHashes.size > MOST_FILES) throw new Error(`${committedHashes.size} files differ.`);
  return committedHashes;
}

/** The placeholder for the content of files that can't be read. It counts as binary, so these files get no diff. */
const UNREADABLE = Buffer.from([0]);

/** Reads the current contents of files, and returns them by path. The content is null if the file doesn't exist. */
async function readContents(
  folder: string,
  paths: Iterable<string>,
): Promise<Map<string, Buffer | null>> {
  const readContent = async (path: string) => {
    try {
      return await readBytes(folder, path);
    } catch {
      return (await pathExists(join(folder, path))) ? UNREADABLE : null;
    }
  };
  const entries = [...paths].map(async (path) => [path, await readContent(path)] as const);
  return new Map(await Promise.all(entries));
}

/** Reads committed contents from git, by their hashes. */
async function readCommittedContents(
  { folder, patienceMs }: WorktreeState,
  hashes: readonly string[],
): Promise<Map<string, Buffer>> {
  const contents = new Map<string, Buffer>();
  if (hashes.length === 0) return contents;
  const output = await runGit(['cat-file', '--batch'], folder, {
    ...createGitOptions(patienceMs),
    input: hashes.join('\n'),
    // Decodes each byte as one character, so that the sizes in bytes can be used as positions in the string.
    encoding: 'latin1',
    preserveOutput: true,
    maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES,
  });
  let position = 0;
  while (position < output.length) {
    // Git prints a header line such as "HASH blob 42" before each file, where 42 is the file's size in bytes.
    const start = output.indexOf('\n', position) + 1;
    const header = output.slice(position, start);
    const { hash, size } = /^(?<hash>\w+) \w+ (?<size>\d+)$/m.exec(header)?.groups ?? {};
    if (!hash) throw new Error(`Git returned an unexpected answer: ${header}`);
    const end = start + Number(size);
    contents.set(hash, Buffer.from(output.slice(start, end), 'latin1'));
    position = end + 1;
  }
  return contents;
}

/**
 * Reads the state of a chat's worktree. Returns null for other folders, where changes could be the user's own. Also
 * returns null if git fails or takes too long.
 */
export async function readWorktreeState(
  folder: string,
  timeoutMs: number,
): Promise<WorktreeState | null> {
  if (!isChatWorktree(folder)) return null;
  try {
    const commit = await runGit(
      ['rev-parse', '--verify', 'HEAD'],
      folder,
      createGitOptions(timeoutMs),
    );
    const worktree = { folder, commit, patienceMs: timeoutMs };
    const uncommittedFiles = await listUncommittedFiles(worktree);
    const uncommittedContents = await readContents(folder, uncommittedFiles.keys());
    return { ...worktree, uncommittedContents };
  } catch {
    return null;
  }
}

/**
 * Flushes the changed files to the disk. The commands that have written them don't wait for that, so the files could
 * otherwise be empty after a power cut.
 */
async function flushChangedFiles(folder: string, changes: readonly FileChange[]): Promise<void> {
  const writtenFiles = changes.filter(({ after }) => after && after !== UNREADABLE);
  await Promise.all(
    writtenFiles.map(({ path }) => flushFolder(join(folder, path)).catch(() => {})),
  );
}

/**
 * Returns what has changed since the given state, or nothing if git fails or takes too long. Also flushes the changed
 * files to the disk.
 */
export async function findChangesSince(
  stateBefore: WorktreeState,
  isAlreadyRecorded: (path: string) => boolean,
): Promise<FileChange[]> {
  const { folder, uncommittedContents } = stateBefore;
  try {
    const committedHashes = await listUncommittedFiles(stateBefore);
    const allPaths = new Set([...committedHashes.keys(), ...uncommittedContents.keys()]);
    const paths = [...allPaths].filter((path) => !isAlreadyRecorded(path));

    // Files that aren't in `uncommittedContents` had no uncommitted changes before, so their earlier content is read
    // from the commit.
    const initiallyUnmodifiedPaths = paths.filter((path) => !uncommittedContents.has(path));
    const hashes = initiallyUnmodifiedPaths.flatMap((path) => committedHashes.get(path) ?? []);
    const [committedContents, currentContents] = await Promise.all([
      readCommittedContents(stateBefore, [...new Set(hashes)]),
      readContents(folder, paths),
    ]);
    const getContentBefore = (path: string) =>
      uncommittedContents.has(path)
        ? uncommittedContents.get(path)
        : committedContents.get(committedHashes.get(path) ?? '');

    const changes = paths
      .map((path) => ({
        path,
        before: getContentBefore(path) ?? null,
        after: currentContents.get(path) ?? null,
        holdsSecrets: classifyFileRead(path) === 'read_secret',
      }))
      .filter(({ before, after }) => !isSameContent(before, after));
    await flushChangedFiles(folder, changes);
    return changes;
  } catch {
    void flushNewFolderToDisk(folder).catch(() => {});
    return [];
  }
}
