import { createReadStream } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { runWithoutBlocking, splitIntoChunks } from '../../../../../../base/common/pausable-work';
import {
  isSensitiveEvenIfCommitted,
  isSensitiveProjectPath,
} from '../../../../../../base/common/sensitive-project-path';
import { succeeds } from '../../../../../../base/common/succeeds';
import {
  type CommandResult,
  GIT_HOOK_TIMEOUT_MS,
  splitAtNul,
} from '../../../../../../base/node/git';
import {
  answerOf,
  type CheckpointGitOptions,
  describeGitFailure,
  pathInput,
  readablePath,
} from './checkpoint-git';
import { isAsSmallAsItGets } from './compressed-files';

export interface ExcludedPath {
  /** The path relative to the project folder. */
  path: string;
  reason: 'nested-repository' | 'sensitive' | 'unreadable';
}

type Git = (args: readonly string[], options?: CheckpointGitOptions) => Promise<CommandResult>;

export interface Staging {
  project: string;
  /** Runs git in the project's own repository. Must not change it. */
  inProject: Git;
  /** Runs git in the checkpoint repository, with the project folder as its working tree. */
  inStore: Git;
  /** The file with the ignore rules that aren't in `.gitignore` files. */
  excludesFile: string;
  /** A folder for files with git's output, because receiving a long list in one piece would block this process. */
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
 * Git options for no compression. Compressing photos and videos takes most of the time, and texts next to them are
 * small.
 */
const WITHOUT_COMPRESSION = ['-c', 'core.compression=0'];

/** Returns the paths that must not be saved, such as secrets. Paths that end with a slash are nested repositories. */
function* findExcludedPaths(paths: readonly string[]) {
  const found: ExcludedPath[] = [];
  for (const piece of splitIntoChunks(paths)) {
    for (const path of piece) {
      if (path.endsWith('/')) found.push({ path: path.slice(0, -1), reason: 'nested-repository' });
      else if (isSensitiveProjectPath(path)) found.push({ path, reason: 'sensitive' });
    }
    yield undefined;
  }
  return found;
}

/**
 * Removes files from the list of excluded ones if the user has committed them. An example is a file with design tokens.
 */
async function removeCommittedFiles(
  { inProject }: Staging,
  leftOut: readonly ExcludedPath[],
): Promise<readonly ExcludedPath[]> {
  const doubtful = leftOut.filter(
    ({ path, reason }) =>
      reason === 'sensitive' && !isSensitiveEvenIfCommitted(path) && !path.includes('\n'),
  );
  if (doubtful.length === 0) return leftOut;
  const names = doubtful.map(({ path }) => `HEAD:./${path}\n`).join('');
  const stdin = Buffer.from(names, 'latin1');
  const answers = (await inProject(['cat-file', '--batch-check'], { stdin })).stdout.split('\n');
  const isCommitted = new Set(
    doubtful.filter((_, place) => /^\w+ blob /.test(answers[place] ?? '')),
  );
  return leftOut.filter((one) => !isCommitted.has(one));
}

async function filterExistingPaths(project: string, paths: readonly string[]): Promise<string[]> {
  const exists = (path: string) => succeeds(lstat(join(project, readablePath(path))));
  const areThere = await Promise.all(paths.map(exists));
  return paths.filter((_, place) => areThere[place]);
}

/**
 * Lists files that the user has added to git although they match an ignore rule. They are saved, too. Returns null if
 * the project's index is damaged.
 */
async function listTrackedButIgnored({ inProject, excludesFile }: Staging) {
  const rules = ['--exclude-standard', `--exclude-from=${excludesFile}`];
  const result = await inProject(['ls-files', '-z', '--cached', '--ignored', ...rules]);
  if (result.code === 0) return splitAtNul(result.stdout);
  const check = result.spawnError ? result : await inProject(['rev-parse', '--git-dir']);
  // If git refuses to use the repository, for example because another user owns it, its ignore rules can't be read.
  if (check.code !== 0 && !check.stderr.startsWith('fatal: not a git repository')) {
    throw new Error(describeGitFailure(check, UNREADABLE));
  }
  return check.code === 0 ? null : [];
}

const unstage = async ({ inStore }: Staging, paths: readonly string[]) => {
  if (paths.length === 0) return;
  await answerOf(
    inStore(['update-index', '--force-remove', '-z', '--stdin'], { stdin: pathInput(paths) }),
    'Could not exclude sensitive paths from the checkpoint.',
  );
};

/** A git alias that writes the output of a git command to a file. Its arguments are the file and the command. */
const LIST = `!f() { list=$1; shift; git "$@" >"$list"; }; f`;

/**
 * A git alias that runs a git command, and then writes the differences between the index and a tree to a file. Its
 * arguments are the file, the tree and the command. The alias avoids a second start of git.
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
 * Stages files. Returns how the index then differs from the tree `base`, and which files could not be read. Those keep
 * their last staged version.
 */
async function add(
  { inStore, workFolder }: Staging,
  base: string,
  settings: readonly string[],
  flags: readonly string[],
  pathspecs: readonly string[],
) {
  const quietly = [...settings, '-c', 'advice.addEmbeddedRepo=false'];
  const stage = [...quietly, '-c', `alias.stage-all=${STAGE}`];
  const list = join(workFolder, 'changes');
  const fromInput = ['--pathspec-from-file=-', '--pathspec-file-nul'];
  const result = await inStore(
    [...stage, 'stage-all', list, base, 'add', ...flags, '--ignore-errors', ...fromInput],
    {
      stdin: pathInput(pathspecs),
      // Allows more time, because the first checkpoint reads every file of the project.
      timeoutMs: GIT_HOOK_TIMEOUT_MS,
    },
  );
  const unread = [...result.stderr.matchAll(UNREAD)].map(
    ([, folder, file]) => folder ?? file ?? '',
  );
  const isPartial = result.code === 1 && !result.spawnError;
  if (STORE_FAULT.test(result.stderr) || (result.code !== 0 && !isPartial)) {
    throw new Error(describeGitFailure(result, UNREADABLE));
  }
  return { changes: await readList(list), unread };
}

/** Finds staged entries that must not be saved. They can exist because files have changed since they were listed. */
function* findForbiddenEntries(fields: readonly string[]) {
  const paths: string[] = [];
  /** Each entry has two fields: its description and its path. */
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

export interface Staged {
  excluded: ExcludedPath[];
  /** Whether forbidden content was staged, so that it has to be deleted from the checkpoint repository. */
  mustPrune: boolean;
}

/**
 * Updates the index to the current state of the project's files. Leaves out files that must never leave the computer,
 * such as secrets.
 */
export async function stageProject(
  staging: Staging,
  latestCheckpoint: string | null,
): Promise<Staged> {
  const { inStore } = staging;
  const newFiles = join(staging.workFolder, 'new');
  const listNew = ['-c', `alias.list=${LIST}`, 'list', newFiles, 'ls-files', '-z', '--others'];
  const [newPaths, staleEntries, listed] = await Promise.all([
    answerOf(inStore([...listNew, '--exclude-standard']), UNREADABLE).then(() =>
      readList(newFiles),
    ),
    answerOf(inStore(['ls-files', '-z', '--cached', '--ignored', '--exclude-standard'])).then(
      splitAtNul,
    ),
    listTrackedButIgnored(staging),
  ]);
  const tracked = await filterExistingPaths(staging.project, listed ?? staleEntries);
  const found = await runWithoutBlocking(findExcludedPaths([...newPaths, ...tracked]));
  const leftOut = await removeCommittedFiles(staging, found);
  const isLeftOut = new Set(leftOut.map(({ path }) => path));

  const isTracked = new Set(tracked);
  await unstage(
    staging,
    staleEntries.filter((path) => !isTracked.has(path)),
  );
  const settings = newPaths.some(isAsSmallAsItGets) ? WITHOUT_COMPRESSION : [];
  const exceptions = leftOut.map(({ path }) => `:(exclude,literal)${path}`);
  const base =
    latestCheckpoint ??
    (await answerOf(inStore(['hash-object', '-t', 'tree', '--stdin'], { stdin: '' }))).trim();
  let { changes, unread } = await add(staging, base, settings, ['-A'], ['.', ...exceptions]);
  const forced = tracked.filter((path) => !isLeftOut.has(path));
  if (forced.length > 0) {
    const ofForced = forced.map((path) => `:(literal)${path}`);
    const after = await add(staging, base, settings, ['-f'], ofForced);
    changes = after.changes;
    unread = [...unread, ...after.unread];
  }

  const forbidden = await removeCommittedFiles(
    staging,
    await runWithoutBlocking(findForbiddenEntries(changes)),
  );
  await unstage(
    staging,
    forbidden.map(({ path }) => path),
  );
  const isKnown = new Set([...leftOut, ...forbidden].map(({ path }) => path));
  const unnamed = [...new Set(unread)].filter((path) => !isKnown.has(path));
  const unreadable = await filterExistingPaths(staging.project, unnamed);
  return {
    excluded: [
      ...leftOut,
      ...forbidden,
      ...unreadable.map((path) => ({ path, reason: 'unreadable' as const })),
    ].map(({ path, reason }) => ({ path: readablePath(path), reason })),
    mustPrune: forbidden.length > 0,
  };
}
