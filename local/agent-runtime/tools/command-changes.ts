import { join } from 'node:path';
import { classifyFileRead } from '../../../base/common/collaborator-permissions';
import { flushFolder } from '../../../base/node/atomic-file';
import {
  flushNewFolder,
  GIT_LIST_MAX_OUTPUT_BYTES,
  isChatWorktree,
  listWithGit,
  runGit,
} from '../../../base/node/git';
import { pathExists } from '../../../base/node/path-exists';
import { readBytes } from './project-files';
import { getGitPath } from './runtime-git-path';

/** The maximum number of changed files. A longer list belongs in the changes panel. */
const MOST_FILES = 200;

/** The state of a chat's worktree before a turn's first command. */
export interface WorktreeState {
  folder: string;
  commit: string;
  /** The content of each file with uncommitted changes, by path. It is null for deleted files. */
  open: ReadonlyMap<string, Buffer | null>;
  /** The time limit for each git command. */
  patienceMs: number;
}

export interface FileChange {
  path: string;
  before: Buffer | null;
  after: Buffer | null;
  /** Whether the file's name suggests that it contains secrets, which others must not read in the message. */
  holdsSecrets: boolean;
}

const createGitOptions = (timeoutMs: number) => ({
  gitPath: getGitPath(),
  timeoutMs,
  // Prevents git from locking the index, because the user or an agent may be committing at the same time.
  env: { ...process.env, GIT_OPTIONAL_LOCKS: '0' },
});

/** Lists the files that differ from the commit, with the hash of their committed content, or null for new files. */
async function listOpenFiles({
  folder,
  commit,
  patienceMs,
}: Omit<WorktreeState, 'open'>): Promise<Map<string, string | null>> {
  const compare = ['diff', '--raw', '--no-renames', '--no-abbrev', '--ignore-submodules', '-z'];
  const [records, others] = await Promise.all([
    listWithGit([...compare, commit, '--'], folder, createGitOptions(patienceMs)),
    listWithGit(
      ['ls-files', '--others', '--exclude-standard', '-z'],
      folder,
      createGitOptions(patienceMs),
    ),
  ]);
  // Paths that end with a slash are separate repositories inside the folder.
  const files = others.filter((path) => !path.endsWith('/'));
  const listed = new Map<string, string | null>(files.map((path) => [path, null]));
  for (let index = 0; index < records.length; index += 2) {
    const [mode = '', , blob = ''] = records[index]?.split(' ') ?? [];
    listed.set(records[index + 1] ?? '', mode === ':000000' ? null : blob);
  }
  if (listed.size > MOST_FILES) throw new Error(`${listed.size} files differ.`);
  return listed;
}

/** The placeholder for the content of files that can't be read. It counts as binary, so these files get no diff. */
const UNREADABLE = Buffer.from([0]);

const readAll = async (folder: string, paths: Iterable<string>) =>
  new Map(
    await Promise.all(
      [...paths].map(async (path) => {
        const content = readBytes(folder, path).catch(async () =>
          (await pathExists(join(folder, path))) ? UNREADABLE : null,
        );
        return [path, await content] as const;
      }),
    ),
  );

async function readBlobs(
  { folder, patienceMs }: WorktreeState,
  blobs: readonly string[],
): Promise<Map<string, Buffer>> {
  const contents = new Map<string, Buffer>();
  if (blobs.length === 0) return contents;
  const answer = await runGit(['cat-file', '--batch'], folder, {
    ...createGitOptions(patienceMs),
    input: blobs.join('\n'),
    encoding: 'latin1',
    preserveOutput: true,
    maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES,
  });
  for (let rest = answer; rest; ) {
    const start = rest.indexOf('\n') + 1;
    const [blob = '', , size] = rest.slice(0, start).split(' ');
    if (!size) throw new Error(`The blob ${blob} is missing.`);
    const end = start + Number(size);
    contents.set(blob, Buffer.from(rest.slice(start, end), 'latin1'));
    rest = rest.slice(end + 1);
  }
  return contents;
}

/**
 * Reads the state of a chat's worktree. Returns null for other folders, because the user may be working there. Also
 * returns null if git fails or takes too long.
 */
export async function readWorktreeState(
  folder: string,
  patienceMs: number,
): Promise<WorktreeState | null> {
  if (!isChatWorktree(folder)) return null;
  try {
    const commit = await runGit(
      ['rev-parse', '--verify', 'HEAD'],
      folder,
      createGitOptions(patienceMs),
    );
    const worktree = { folder, commit, patienceMs };
    const open = await readAll(folder, (await listOpenFiles(worktree)).keys());
    return { ...worktree, open };
  } catch {
    return null;
  }
}

/**
 * Returns what has changed since the given state, or nothing if git fails or takes too long. Also makes sure that the
 * changed files are on the disk. Commands don't wait for that, so the files could be empty after a power cut.
 */
export async function findChangesSince(
  stateBefore: WorktreeState,
  isRecorded: (path: string) => boolean,
): Promise<FileChange[]> {
  const { folder, open } = stateBefore;
  try {
    const listed = await listOpenFiles(stateBefore);
    const paths = [...new Set([...listed.keys(), ...open.keys()])].filter(
      (path) => !isRecorded(path),
    );
    const committed = paths.flatMap((path) => (open.has(path) ? [] : (listed.get(path) ?? [])));
    const [blobs, now] = await Promise.all([
      readBlobs(stateBefore, [...new Set(committed)]),
      readAll(folder, paths),
    ]);
    const changes = paths.flatMap((path) => {
      const before = open.has(path) ? open.get(path) : blobs.get(listed.get(path) ?? '');
      const after = now.get(path) ?? null;
      if (before ? after?.equals(before) : after === null) return [];
      const holdsSecrets = classifyFileRead(path) === 'read_secret';
      return { path, before: before ?? null, after, holdsSecrets };
    });
    const writtenFiles = changes.filter(({ after }) => after && after !== UNREADABLE);
    await Promise.all(
      writtenFiles.map(({ path }) => flushFolder(join(folder, path)).catch(() => {})),
    );
    return changes;
  } catch {
    // There may be too many changes to wait for, so the files are written to the disk in the background.
    void flushNewFolder(folder).catch(() => {});
    return [];
  }
}
