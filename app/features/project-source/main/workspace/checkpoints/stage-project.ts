import { createReadStream } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { runWithPauses, splitIntoChunks } from '../../../../../../base/common/pausable-work';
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
  /** In the project. */
  path: string;
  reason: 'nested-repository' | 'sensitive' | 'unreadable';
}

type Git = (args: readonly string[], options?: CheckpointGitOptions) => Promise<CommandResult>;

export interface Staging {
  project: string;
  /** Git in the project's own repository, which is only read. */
  inProject: Git;
  /** Git in the repository of checkpoints, over the project's files. */
  inStore: Git;
  /** The rules that hold besides the `.gitignore` files. */
  excludesFile: string;
  /** For lists of all files, with which this process would stand still if they came in one piece. */
  workFolder: string;
}

const UNREADABLE = 'Could not read the project folder.';
/** What git could not read: a folder, or a file. */
const UNREAD =
  /^(?:warning: could not open directory '(.*?)\/?':|error: unable to index file '(.*)'$)/gm;
/** The fault lies where the checkpoint is kept, not in the project: a later try can go well. */
const STORE_FAULT = /No space left|quota exceeded|unable to write|repository database/i;
const NESTED_MODE = '160000';
/** Trying to make photos and films smaller would take most of the time. Texts beside them take little room as it is. */
const AS_THEY_ARE = ['-c', 'core.compression=0'];

/** What must not be recorded, of files that are new. Nested repositories are listed as folders. */
function* findLeftOut(paths: readonly string[]) {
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

/** The user has committed some of it knowingly, such as the tokens of a design: these are saved. */
async function withoutCommitted(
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

async function whatIsThere(project: string, paths: readonly string[]): Promise<string[]> {
  const exists = (path: string) => succeeds(lstat(join(project, readablePath(path))));
  const areThere = await Promise.all(paths.map(exists));
  return paths.filter((_, place) => areThere[place]);
}

/**
 * Files that the project has in its history although its rules ignore them: they belong to it. Null
 * when its index is broken.
 */
async function listTrackedButIgnored({ inProject, excludesFile }: Staging) {
  const rules = ['--exclude-standard', `--exclude-from=${excludesFile}`];
  const result = await inProject(['ls-files', '-z', '--cached', '--ignored', ...rules]);
  if (result.code === 0) return splitAtNul(result.stdout);
  const look = result.spawnError ? result : await inProject(['rev-parse', '--git-dir']);
  // Git reads no rules of a repository that it refuses, such as one of somebody else.
  if (look.code !== 0 && !look.stderr.startsWith('fatal: not a git repository')) {
    throw new Error(describeGitFailure(look, UNREADABLE));
  }
  return look.code === 0 ? null : [];
}

const unstage = async ({ inStore }: Staging, paths: readonly string[]) => {
  if (paths.length === 0) return;
  await answerOf(
    inStore(['update-index', '--force-remove', '-z', '--stdin'], { stdin: pathInput(paths) }),
    'Could not exclude sensitive paths from the checkpoint.',
  );
};

/** Takes a file, and a command that writes its list there. */
const LIST = `!f() { list=$1; shift; git "$@" >"$list"; }; f`;

/**
 * Takes a file, a tree and a command, and lists there what differs from the tree then: one start in
 * place of two.
 */
const STAGE = `!f() {
  list=$1; base=$2; shift 2
  git "$@"; code=$?
  git diff-index --cached --raw -z --no-renames --diff-filter=d "$base" >"$list" || exit 128
  exit $code
}; f`;

async function readList(path: string): Promise<string[]> {
  const entries: string[] = [];
  let begun = '';
  for await (const text of createReadStream(path, 'latin1')) {
    const read = (begun + text).split('\0');
    begun = read.pop() ?? '';
    entries.push(...read);
  }
  return entries;
}

/**
 * Answers how the index differs from the tree now, and what could not be read; that stays as it was
 * staged before.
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
      // A first checkpoint reads every file of the project.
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

/** What came between the look at the project and its staging, or was hidden in a changed entry. */
function* findForbiddenEntries(fields: readonly string[]) {
  const paths: string[] = [];
  /** Each entry has two fields: what it is, and its path. */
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
  return yield* findLeftOut(paths);
}

export interface Staged {
  excluded: ExcludedPath[];
  /** Something was staged that must not stay: its content is in the repository of checkpoints. */
  mustPrune: boolean;
}

/** Brings the index to the state of the project's files, without what must never leave the computer. */
export async function stageProject(staging: Staging, tip: string | null): Promise<Staged> {
  const { inStore } = staging;
  const newFiles = join(staging.workFolder, 'new');
  const listNew = ['-c', `alias.list=${LIST}`, 'list', newFiles, 'ls-files', '-z', '--others'];
  const [news, staleEntries, listed] = await Promise.all([
    answerOf(inStore([...listNew, '--exclude-standard']), UNREADABLE).then(() =>
      readList(newFiles),
    ),
    answerOf(inStore(['ls-files', '-z', '--cached', '--ignored', '--exclude-standard'])).then(
      splitAtNul,
    ),
    listTrackedButIgnored(staging),
  ]);
  const tracked = await whatIsThere(staging.project, listed ?? staleEntries);
  const found = await runWithPauses(findLeftOut([...news, ...tracked]));
  const leftOut = await withoutCommitted(staging, found);
  const isLeftOut = new Set(leftOut.map(({ path }) => path));

  const isTracked = new Set(tracked);
  await unstage(
    staging,
    staleEntries.filter((path) => !isTracked.has(path)),
  );
  const settings = news.some(isAsSmallAsItGets) ? AS_THEY_ARE : [];
  const exceptions = leftOut.map(({ path }) => `:(exclude,literal)${path}`);
  const base =
    tip ??
    (await answerOf(inStore(['hash-object', '-t', 'tree', '--stdin'], { stdin: '' }))).trim();
  let { changes, unread } = await add(staging, base, settings, ['-A'], ['.', ...exceptions]);
  const forced = tracked.filter((path) => !isLeftOut.has(path));
  if (forced.length > 0) {
    const ofForced = forced.map((path) => `:(literal)${path}`);
    const after = await add(staging, base, settings, ['-f'], ofForced);
    changes = after.changes;
    unread = [...unread, ...after.unread];
  }

  const forbidden = await withoutCommitted(
    staging,
    await runWithPauses(findForbiddenEntries(changes)),
  );
  await unstage(
    staging,
    forbidden.map(({ path }) => path),
  );
  const isKnown = new Set([...leftOut, ...forbidden].map(({ path }) => path));
  const unnamed = [...new Set(unread)].filter((path) => !isKnown.has(path));
  const unreadable = await whatIsThere(staging.project, unnamed);
  return {
    excluded: [
      ...leftOut,
      ...forbidden,
      ...unreadable.map((path) => ({ path, reason: 'unreadable' as const })),
    ].map(({ path, reason }) => ({ path: readablePath(path), reason })),
    mustPrune: forbidden.length > 0,
  };
}
