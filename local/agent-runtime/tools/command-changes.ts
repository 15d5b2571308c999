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

/** A longer list belongs into the changes panel. */
const MOST_FILES = 200;

/** How a chat's worktree was before a turn's first command. */
export interface WorktreeState {
  folder: string;
  commit: string;
  /** What was not committed, with its content; null for a file that was deleted. */
  open: ReadonlyMap<string, Buffer | null>;
  /** How long git may take for an answer. */
  patienceMs: number;
}

export interface FileChange {
  path: string;
  before: Buffer | null;
  after: Buffer | null;
  /** Its name says so: nobody else is to read it in the message. */
  holdsSecrets: boolean;
}

const limits = (timeoutMs: number) => ({
  gitPath: getGitPath(),
  timeoutMs,
  // Whoever commits at this moment goes first.
  env: { ...process.env, GIT_OPTIONAL_LOCKS: '0' },
});

/** Of each file that differs from the commit, the blob that it was there; null for a new one. */
async function listOpenFiles({
  folder,
  commit,
  patienceMs,
}: Omit<WorktreeState, 'open'>): Promise<Map<string, string | null>> {
  const compare = ['diff', '--raw', '--no-renames', '--no-abbrev', '--ignore-submodules', '-z'];
  const [records, others] = await Promise.all([
    listWithGit([...compare, commit, '--'], folder, limits(patienceMs)),
    listWithGit(['ls-files', '--others', '--exclude-standard', '-z'], folder, limits(patienceMs)),
  ]);
  // Repositories that only lie there end with a slash.
  const files = others.filter((path) => !path.endsWith('/'));
  const listed = new Map<string, string | null>(files.map((path) => [path, null]));
  for (let place = 0; place < records.length; place += 2) {
    const [mode = '', , blob = ''] = records[place]?.split(' ') ?? [];
    listed.set(records[place + 1] ?? '', mode === ':000000' ? null : blob);
  }
  if (listed.size > MOST_FILES) throw new Error(`${listed.size} files differ.`);
  return listed;
}

/** No text, and the same as any other that can't be read. */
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
  const found = new Map<string, Buffer>();
  if (blobs.length === 0) return found;
  const answer = await runGit(['cat-file', '--batch'], folder, {
    ...limits(patienceMs),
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
    found.set(blob, Buffer.from(rest.slice(start, end), 'latin1'));
    rest = rest.slice(end + 1);
  }
  return found;
}

/**
 * Only in a chat's own worktree: in the project's folder its user may be at work. Null as well where git
 * can't tell soon enough.
 */
export async function readWorktreeState(
  folder: string,
  patienceMs: number,
): Promise<WorktreeState | null> {
  if (!isChatWorktree(folder)) return null;
  try {
    const commit = await runGit(['rev-parse', '--verify', 'HEAD'], folder, limits(patienceMs));
    const place = { folder, commit, patienceMs };
    const open = await readAll(folder, (await listOpenFiles(place)).keys());
    return { ...place, open };
  } catch {
    return null;
  }
}

/**
 * What has changed since; nothing where git can't tell soon enough. Commands leave what they write to the
 * system, and a power cut would empty it. What is told is on the disk.
 */
export async function findChangesSince(
  former: WorktreeState,
  isKnown: (path: string) => boolean,
): Promise<FileChange[]> {
  const { folder, open } = former;
  try {
    const listed = await listOpenFiles(former);
    const paths = [...new Set([...listed.keys(), ...open.keys()])].filter((path) => !isKnown(path));
    const committed = paths.flatMap((path) => (open.has(path) ? [] : (listed.get(path) ?? [])));
    const [blobs, now] = await Promise.all([
      readBlobs(former, [...new Set(committed)]),
      readAll(folder, paths),
    ]);
    const changes = paths.flatMap((path) => {
      const before = open.has(path) ? open.get(path) : blobs.get(listed.get(path) ?? '');
      const after = now.get(path) ?? null;
      if (before ? after?.equals(before) : after === null) return [];
      const holdsSecrets = classifyFileRead(path) === 'read_secret';
      return { path, before: before ?? null, after, holdsSecrets };
    });
    const written = changes.filter(({ after }) => after && after !== UNREADABLE);
    await Promise.all(written.map(({ path }) => flushFolder(join(folder, path)).catch(() => {})));
    return changes;
  } catch {
    // Too many to wait for.
    void flushNewFolder(folder).catch(() => {});
    return [];
  }
}
