import { createReadStream } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import {
  runWithoutBlockingEventLoop,
  splitIntoChunks,
} from '../../../../../../base/common/pausable-work';
import {
  couldCommittedFileContainSecrets,
  isSensitiveProjectPath,
} from '../../../../../../base/common/sensitive-project-path';
import { succeeds } from '../../../../../../base/common/succeeds';
import {
  type CommandResult,
  GIT_HOOK_TIMEOUT_MS,
  splitAtNul,
} from '../../../../../../base/node/git';
import {
  type CheckpointGitOptions,
  decodeGitPath,
  describeGitFailure,
  encodeGitPaths,
  getGitOutput,
} from './checkpoint-git';
import { isCompressedFile } from './compressed-files';

export interface ExcludedPath {
  /** The path relative to the project folder. */
  path: string;
  reason: 'nested-repository' | 'sensitive' | 'unreadable';
}

type Git = (args: readonly string[], options?: CheckpointGitOptions) => Promise<CommandResult>;

export interface Staging {
  project: string;
  /** Runs git in the project's own repository, which must not be changed. */
  inProject: Git;
  /** Runs git in the checkpoint repository, with the project folder as its working tree. */
  inStore: Git;
  /** The file with the ignore rules that aren't in `.gitignore` files. */
  excludesFile: string;
  /** The folder for files with git's output. Long output is read in parts, so that it doesn't block the process. */
  workFolder: string;
}

const UNREADABLE = 'Could not read the project folder.';
/** Matches git's messages about folders and files that it could not read. */
const UNREAD =
  /^(?:warning: could not open directory '(.*?)\/?':|error: unable to index file '(.*)'$)/gm;
/** Matches errors of the checkpoint repository itself, such as a full disk. A later attempt may succeed. */
const STORE_FAULT = /No space left|quota exceeded|unable to write|repository database/i;
const NESTED_MODE = '160000';
/**
 * Git options that turn off compression. It takes long for photos and videos, and the other files of a project are
 * small anyway.
 */
const WITHOUT_COMPRESSION = ['-c', 'core.compression=0'];

/** Returns the paths that must not be saved, such as secrets. Paths that end with a slash are nested repositories. */
function* findExcludedPaths(paths: readonly string[]) {
  const excludedPaths: ExcludedPath[] = [];
  for (const piece of splitIntoChunks(paths)) {
    for (const path of piece) {
      if (path.endsWith('/'))
        excludedPaths.push({ path: path.slice(0, -1), reason: 'nested-repository' });
      else if (isSensitiveProjectPath(path)) excludedPaths.push({ path, reason: 'sensitive' });
    }
    yield undefined;
  }
  return excludedPaths;
}

/**
 * Removes paths from the exclusion list if they're already committed and contain no secrets, so that their changes are
 * still backed up.
 */
async function filterOutCommittedFiles(
  { inProject }: Staging,
  excludedPaths: readonly ExcludedPath[],
): Promise<readonly ExcludedPath[]> {
  // Leaves out paths with a line break, because `git cat-file` reads one name per line.
  const canBeIncluded = ({ path, reason }: ExcludedPath) =>
    reason === 'sensitive' && !couldCommittedFileContainSecrets(path) && !path.includes('\n');
  const candidates = excludedPaths.filter(canBeIncluded);
  if (candidates.length === 0) return excludedPaths;

  const names = candidates.map(({ path }) => `HEAD:./${path}\n`).join('');
  const stdin = Buffer.from(names, 'latin1');
  const { stdout } = await inProject(['cat-file', '--batch-check'], { stdin });
  // For each committed file, `git cat-file` prints its object ID, the type “blob” and its size.
  const lines = stdout.split('\n');
  const committed = new Set(
    candidates.filter((_candidate, index) => /^\w+ blob /.test(lines[index] ?? '')),
  );
  return excludedPaths.filter((excludedPath) => !committed.has(excludedPath));
}

async function filterExistingPaths(project: string, paths: readonly string[]): Promise<string[]> {
  const exists = (path: string) => succeeds(lstat(join(project, decodeGitPath(path))));
  const areExisting = await Promise.all(paths.map(exists));
  return paths.filter((_path, index) => areExisting[index]);
}

/**
 * Lists files that git tracks although they match an ignore rule. Checkpoints include these files. Returns null if the
 * project's index is damaged.
 */
async function listTrackedButIgnored({ inProject, excludesFile }: Staging) {
  const rules = ['--exclude-standard', `--exclude-from=${excludesFile}`];
  const result = await inProject(['ls-files', '-z', '--cached', '--ignored', ...rules]);
  if (result.code === 0) return splitAtNul(result.stdout);
  const check = result.spawnError ? result : await inProject(['rev-parse', '--git-dir']);
  if (check.code !== 0 && !check.stderr.startsWith('fatal: not a git repository')) {
    throw new Error(describeGitFailure(check, UNREADABLE));
  }
  return check.code === 0 ? null : [];
}

const unstage = async ({ inStore }: Staging, paths: readonly string[]) => {
  if (paths.length === 0) return;
  await getGitOutput(
    inStore(['update-index', '--force-remove', '-z', '--stdin'], { stdin: encodeGitPaths(paths) }),
    'Could not exclude sensitive paths from the checkpoint.',
  );
};

/** A git alias that writes the output of a git command to a file. Its arguments are the file and the command. */
const LIST = `!f() { list=$1; shift; git "$@" >"$list"; }; f`;

/**
 * A git alias that stages files, and then writes a list of the staged changes to a file. Its arguments are the file for
 * the list, the tree to compare with, and the command that stages the files.
 */
const STAGE = `!f() {
  list=$1; base=$2; shift 2
  git "$@"; code=$?
  git diff-index --cached --raw -z --no-renames --diff-filter=d "$base" >"$list" || exit 128
  exit $code
}; f`;

async function readList(path: string): Promise<string[]> {
  const entries: string[] = [];
  let incomplete = '';
  for await (const text of createReadStream(path, 'latin1')) {
    const read = (incomplete + text).split('\0');
    incomplete = read.pop() ?? '';
    entries.push(...read);
  }
  return entries;
}

/**
 * Stages files. Returns how the index then differs from the tree `base`, and which files could not be read. Unreadable
 * files keep their last staged version.
 */
async function stagePathspecs(
  { inStore, workFolder }: Staging,
  base: string,
  settings: readonly string[],
  flags: readonly string[],
  pathspecs: readonly string[],
) {
  const quietly = [...settings, '-c', 'advice.addEmbeddedRepo=false'];
  // This alias runs `git add`, and then writes the differences between `base` and the index to `changesFile`.
  const stage = [...quietly, '-c', `alias.stage-all=${STAGE}`];
  const changesFile = join(workFolder, 'changes');
  const fromInput = ['--pathspec-from-file=-', '--pathspec-file-nul'];
  const result = await inStore(
    [...stage, 'stage-all', changesFile, base, 'add', ...flags, '--ignore-errors', ...fromInput],
    {
      stdin: encodeGitPaths(pathspecs),
      // Allows more time, because the first checkpoint reads every file of the project.
      timeoutMs: GIT_HOOK_TIMEOUT_MS,
    },
  );
  // With `--ignore-errors`, git exits with 1 if it has staged all files except unreadable ones.
  const hasStagedReadableFiles = result.code === 0 || (result.code === 1 && !result.spawnError);
  if (!hasStagedReadableFiles || STORE_FAULT.test(result.stderr)) {
    throw new Error(describeGitFailure(result, UNREADABLE));
  }
  const unread = [...result.stderr.matchAll(UNREAD)].map(
    ([, folder, file]) => folder ?? file ?? '',
  );
  return { changes: await readList(changesFile), unread };
}

/** Finds staged files that must not be in a checkpoint, such as secrets. */
function* findForbiddenEntries(fields: readonly string[]) {
  const paths: string[] = [];
  /** The description of the current entry. Each entry consists of two fields: a description and a path. */
  let entry: string | null = null;
  for (const piece of splitIntoChunks(fields)) {
    for (const field of piece) {
      if (entry === null) entry = field;
      else {
        paths.push(entry.split(' ', 2)[1] === NESTED_MODE ? `${field}/` : field);
        entry = null;
      }
    }
    yield undefined;
  }
  return yield* findExcludedPaths(paths);
}

/** Returns the ID of a tree without files. */
async function writeEmptyTree({ inStore }: Staging): Promise<string> {
  const hash = inStore(['hash-object', '-t', 'tree', '--stdin'], { stdin: '' });
  return (await getGitOutput(hash)).trim();
}

export interface StagingResult {
  excluded: ExcludedPath[];
  /** Whether the checkpoint repository contains files that must be deleted, such as secrets. */
  mustPrune: boolean;
}

/**
 * Updates the index to the current state of the project's files. Leaves out files that must never leave the computer,
 * such as secrets.
 */
export async function stageFilesForCheckpoint(
  staging: Staging,
  latestCheckpoint: string | null,
): Promise<StagingResult> {
  const { inStore } = staging;
  const newFiles = join(staging.workFolder, 'new');
  const listNew = ['-c', `alias.list=${LIST}`, 'list', newFiles, 'ls-files', '-z', '--others'];
  const [newPaths, staleEntries, trackedButIgnored] = await Promise.all([
    getGitOutput(inStore([...listNew, '--exclude-standard']), UNREADABLE).then(() =>
      readList(newFiles),
    ),
    getGitOutput(inStore(['ls-files', '-z', '--cached', '--ignored', '--exclude-standard'])).then(
      splitAtNul,
    ),
    listTrackedButIgnored(staging),
  ]);
  const tracked = await filterExistingPaths(staging.project, trackedButIgnored ?? staleEntries);
  const sensitivePaths = await runWithoutBlockingEventLoop(
    findExcludedPaths([...newPaths, ...tracked]),
  );
  const excluded = await filterOutCommittedFiles(staging, sensitivePaths);

  const trackedPaths = new Set(tracked);
  await unstage(
    staging,
    staleEntries.filter((path) => !trackedPaths.has(path)),
  );

  const settings = newPaths.some(isCompressedFile) ? WITHOUT_COMPRESSION : [];
  const base = latestCheckpoint ?? (await writeEmptyTree(staging));
  const exceptions = excluded.map(({ path }) => `:(exclude,literal)${path}`);
  let { changes, unread } = await stagePathspecs(
    staging,
    base,
    settings,
    ['-A'],
    ['.', ...exceptions],
  );
  const excludedPaths = new Set(excluded.map(({ path }) => path));
  const ignoredButIncluded = tracked.filter((path) => !excludedPaths.has(path));
  if (ignoredButIncluded.length > 0) {
    const pathspecs = ignoredButIncluded.map((path) => `:(literal)${path}`);
    const forced = await stagePathspecs(staging, base, settings, ['-f'], pathspecs);
    changes = forced.changes;
    unread = [...unread, ...forced.unread];
  }

  // Searches again for secrets, because files may have been created since the first search.
  const forbiddenEntries = await runWithoutBlockingEventLoop(findForbiddenEntries(changes));
  const forbidden = await filterOutCommittedFiles(staging, forbiddenEntries);
  await unstage(
    staging,
    forbidden.map(({ path }) => path),
  );

  const allExcluded = [...excluded, ...forbidden];
  const reportedPaths = new Set(allExcluded.map(({ path }) => path));
  const unreportedPaths = [...new Set(unread)].filter((path) => !reportedPaths.has(path));
  const unreadable = await filterExistingPaths(staging.project, unreportedPaths);
  return {
    excluded: [
      ...allExcluded,
      ...unreadable.map((path) => ({ path, reason: 'unreadable' as const })),
    ].map(({ path, reason }) => ({ path: decodeGitPath(path), reason })),
    mustPrune: forbidden.length > 0,
  };
}
