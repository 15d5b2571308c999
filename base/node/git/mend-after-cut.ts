import { createReadStream } from 'node:fs';
import { readdir, readFile, rm, utimes, writeFile } from 'node:fs/promises';
import { uptime } from 'node:os';
import { basename, join, relative } from 'node:path';
import { inPieces, type Pieces } from '../../common/in-pieces';
import { readFileIfPresent, writePrivateFileAtomically } from '../private-file';
import { runProgram } from '../run-program';
import { statusAtOnce } from '../status-of';
import { isMadeForConversation } from './chat-worktree';
import { removeDeadLocks, removeDeadLocksIn } from './dead-locks';
import { commonFolderOf, gitFolderOf, readRefFile, topLevelOf } from './git-folder';
import { flushFiles } from './lasting-changes';
import { type CommandResult, runGitCommand } from './run-command';

/** What was mended, until the chat's agent knows it. */
const NOTE = 'vostrel-mended';
/** The same for the user, by git's folder. */
const untold = new Map<string, string>();
/** When the computer was started that has last found a checkout whole. */
const FOUND_WHOLE = 'vostrel-whole';
/** Clocks are corrected a little all the time. No computer is used and started again within so short a time. */
const BLUR_MS = 5000;
/** Object names have 40 digits, or 64 in a repository that uses SHA-256. */
const LOOSE_OBJECT = /[\\/][0-9a-f]{2}[\\/](?:[0-9a-f]{38}|[0-9a-f]{62})$/;
const LONG = { maxBuffer: 64 * 1024 * 1024 };
const COMMIT = /^(?:[0-9a-f]{40}|[0-9a-f]{64})$/;

type Git = (...args: string[]) => Promise<CommandResult>;

/** What the system had no time to write before a power cut comes back as empty files. */
export async function findEmptied(...folders: string[]): Promise<string[]> {
  if (process.platform === 'win32') return [];
  const { stdout } = await runProgram('find', [...folders, '-type', 'f', '-size', '0']);
  return stdout
    .toString()
    .split('\n')
    .filter((path) => path && !path.endsWith('.lock'));
}

/** Git takes such an object for one that it has, and never writes it again, even when it is added once more. */
async function removeEmptyObjects(common: string): Promise<boolean> {
  const found = await findEmptied(join(common, 'objects'));
  const empty = found.filter((path) => LOOSE_OBJECT.test(path));
  await Promise.all(empty.map((path) => rm(path, { force: true })));
  return empty.length > 0;
}

/** The commits at which a branch stood, the newest first. */
async function readSteps(log: string): Promise<string[]> {
  const steps = (await readFile(log, 'latin1').catch(() => '')).matchAll(
    /^[0-9a-f]{40,64} ([0-9a-f]{40,64}) /gm,
  );
  return [...steps].map(([, commit = '']) => commit).reverse();
}

/** Whether a commit has all its files, and all that came before it since the one where the project's folder is. */
async function findWholeness(git: Git, common: string) {
  const { stdout } = await git('--git-dir', common, 'rev-parse', '--verify', 'HEAD');
  const begun = stdout.trim();
  const isWhole = async (commit: string) => {
    const since = begun && commit !== begun ? ['--not', begun] : [];
    const list = ['rev-list', '--objects', '--quiet', commit, ...since];
    return COMMIT.test(commit) && (await git(...list)).code === 0;
  };
  return { begun, isWhole };
}

/** The last commit of a chat's branch that has all its files, with all that the chat has committed before it. */
async function findWhole(git: Git, gitFolder: string, common: string, ref: string | undefined) {
  const logs = [...(ref ? [join(common, 'logs', ref)] : []), join(gitFolder, 'logs/HEAD')];
  const steps = (await Promise.all(logs.map(readSteps))).flat();
  const branch = ref?.replace('refs/heads/', '');
  const ask = ['for-each-ref', '--format=%(objectname)', `refs/remotes/*/${branch}`];
  const { stdout: sent } = await git(...ask);
  const { begun, isWhole } = await findWholeness(git, common);
  for (const commit of new Set([...steps, ...sent.split('\n'), begun])) {
    if (await isWhole(commit)) return commit;
  }
  return null;
}

/** Puts a chat's branch back to what is whole; null where nothing is known of it. */
async function putBranchBack(git: Git, gitFolder: string): Promise<string | null> {
  const common = await commonFolderOf(gitFolder);
  const head = await readFile(join(gitFolder, 'HEAD'), 'utf8');
  const [, ref] = /^ref: (refs\/heads\/.+)\n$/.exec(head) ?? [];
  // A branch without any commit yet has none of them.
  const traces = ref ? [ref, join('logs', ref)].map((name) => join(common, name)) : [];
  if (ref && !traces.some(statusAtOnce) && !(await readRefFile(common, ref))) return null;
  const whole = await findWhole(git, gitFolder, common, ref);
  if (!whole) return null;
  if (ref) {
    const file = join(common, ref);
    // Git changes none that it can't read.
    if (!COMMIT.test((await readFileIfPresent(file))?.trim() ?? ''))
      await rm(file, { force: true });
  }
  const { code } = await git('update-ref', '-m', 'put back after a power cut', 'HEAD', whole);
  return code === 0 ? whole : null;
}

/**
 * A branch of a remote can be had again, but each fetch and push would fail on one that came to nothing: the user's own
 * git doesn't wait for the disk. Only those that have moved lately have a file of their own.
 */
async function forgetBrokenRemoteBranches(git: Git, common: string, lacksObjects: boolean) {
  const remotes = join(common, 'refs/remotes');
  const below = await readdir(remotes, { recursive: true, withFileTypes: true }).catch(() => []);
  const { isWhole } = await findWholeness(git, common);
  for (const entry of below) {
    const file = join(entry.parentPath, entry.name);
    if (!entry.isFile() || file.endsWith('.lock')) continue;
    const text = (await readFileIfPresent(file))?.trim() ?? 'ref: ';
    if (text.startsWith('ref: ')) continue;
    if (lacksObjects ? await isWhole(text) : COMMIT.test(text)) continue;
    await rm(file, { force: true });
    await rm(join(common, 'logs', relative(common, file)), { force: true });
  }
}

/** What all checkouts of a repository share is mended once, for the first of them. */
const repositories = new Map<string, Promise<boolean>>();

/** Answers whether objects were lost. */
function mendRepository(git: Git, common: string): Promise<boolean> {
  const mending =
    repositories.get(common) ??
    removeEmptyObjects(common).then(async (lacksObjects) => {
      await forgetBrokenRemoteBranches(git, common, lacksObjects);
      return lacksObjects;
    });
  repositories.set(common, mending);
  return mending;
}

/** After it the system has written a file, however busy it is. */
const WRITTEN_AFTER_MS = 60_000;

/** What git's index knows of a file, as it lists that for debugging. */
const ENTRY =
  /([^\0\n][^\0]*)\0 +ctime: (\d+):(\d+)\n +mtime: (\d+):(\d+)\n.*\n.*\n +size: (\d+)\t.*\n/g;
const timeOf = (seconds = '', rest = '') => BigInt(seconds + rest.padStart(9, '0'));

/** Also where line ends differ from those in git, its content counts as changed. */
async function hasBlankPage(path: string, size: number): Promise<boolean> {
  const blank = Buffer.alloc(Math.min(size, 4096));
  for await (const piece of createReadStream(path)) if (piece.includes(blank)) return true;
  return false;
}

/** What is known of the time before the power cut, if there was one. */
interface Before {
  /** When the computer was started again. */
  startedAt: number;
  /** At which earlier start all was whole; 0 when it was never looked at. */
  foundWhole: number;
}

/**
 * Git takes a file for unchanged by its times and size, unless its index is no newer. What was just being written as
 * the power went can have all of them, and only zeros in it: for the look, the index gets an earlier time.
 */
async function withDoubts<Result>(
  index: string,
  writtenAt: number,
  { startedAt, foundWhole }: Before,
  look: () => Promise<Result>,
): Promise<Result> {
  const since = Math.max(foundWhole, Math.min(writtenAt, startedAt) - WRITTEN_AFTER_MS);
  if (since >= writtenAt) return look();
  await utimes(index, since / 1000, since / 1000);
  try {
    return await look();
  } finally {
    const isSame = Math.abs(Number(statusAtOnce(index)?.mtimeMs) - since) <= 1;
    if (isSame) await utimes(index, writtenAt / 1000, writtenAt / 1000);
  }
}

/**
 * Written just before a power cut, a file comes back empty, short or with zeros, but with the times at which git saw
 * it whole. Whoever changes one changes these as well.
 */
function* findUntouched(
  folder: string,
  changed: ReadonlySet<string>,
  known: string,
  indexedAt: bigint,
): Pieces<{ damaged: string[]; sameSize: [name: string, size: number][] }> {
  const [damaged, sameSize]: [string[], [string, number][]] = [[], []];
  for (const [, name = '', ...seen] of known.matchAll(ENTRY)) {
    yield;
    const status = changed.has(name) ? statusAtOnce(join(folder, name)) : null;
    const [changedAt, savedAt] = [timeOf(seen[0], seen[1]), timeOf(seen[2], seen[3])];
    const size = Number(seen[4]);
    if (!status?.isFile() || status.mtimeNs !== savedAt || size === 0) continue;
    // Whoever writes in the same moment as git may leave the times as they were.
    const isUntouched = status.ctimeNs === changedAt && savedAt < indexedAt;
    if (status.size === 0n || (isUntouched && status.size < size)) damaged.push(name);
    else if (isUntouched) sameSize.push([name, size]);
  }
  return { damaged, sameSize };
}

/** Answers how many files were damaged; null when they could not be written again. */
async function fillDamaged(folder: string, indexedAt: bigint): Promise<number | null> {
  const list = ['ls-files', '-z'];
  const { code, stdout } = await runGitCommand([...list, '--modified'], folder, LONG);
  if (code !== 0) return null;
  if (!stdout) return 0;
  const { stdout: known } = await runGitCommand([...list, '--debug'], folder, LONG);
  const changed = new Set(stdout.split('\0'));
  const found = await inPieces(findUntouched(folder, changed, known, indexedAt));
  const names = found.damaged;
  for (const [name, size] of found.sameSize) {
    if (await hasBlankPage(join(folder, name), size)) names.push(name);
  }
  if (names.length === 0) return 0;
  const stdin = names.map((name) => `${name}\0`).join('');
  const again = ['checkout-index', '--force', '--quiet', '-u', '-z', '--stdin'];
  await removeDeadLocks(folder);
  const written = await runGitCommand(again, folder, { stdin });
  // The next cut may be near.
  await flushFiles(folder);
  return written.code === 0 ? names.length : null;
}

/** Answers whether the checkout is whole now. */
async function mend(folder: string, gitFolder: string, before: Before): Promise<boolean> {
  const git: Git = (...args) => runGitCommand(args, folder);
  const lacksObjects = await mendRepository(git, await commonFolderOf(gitFolder));
  const head = lacksObjects
    ? await git('rev-list', '--objects', '--quiet', '--no-walk', 'HEAD', '--')
    : await git('rev-parse', '--verify', '--quiet', 'HEAD^{tree}');
  let note = '';
  if (head.code !== 0 && !head.spawnError && isMadeForConversation(folder)) {
    await removeDeadLocksIn(gitFolder);
    const commit = await putBranchBack(git, gitFolder);
    if (!commit) return false;
    note = `A power cut has damaged what was committed last in ${basename(folder)}: its branch is back at ${commit.slice(0, 10)}, and all files are as they were.`;
  }
  const index = lacksObjects
    ? await git('rev-list', '--objects', '--quiet', '--indexed-objects')
    : await git('ls-files', '--unmerged');
  const isIndexWhole = index.code === 0 || index.spawnError;
  if (note || !isIndexWhole) {
    await removeDeadLocksIn(gitFolder);
    if ((await git('read-tree', 'HEAD')).code !== 0) return false;
    // Otherwise, files that a sparse checkout leaves out would count as deleted. Fails harmlessly in others.
    await git('sparse-checkout', 'reapply');
    await git('update-index', '-q', '--refresh');
    note ||= `A power cut has damaged what was staged in ${basename(folder)}: nothing is staged any more, and all files are as they were.`;
  }
  const file = join(gitFolder, 'index');
  const { mtimeNs: indexedAt, mtimeMs } = statusAtOnce(file) ?? { mtimeNs: 0n, mtimeMs: 0n };
  const fill = () => fillDamaged(folder, indexedAt);
  // To read all of a large project takes long, and what Vostrel brings there waits for the disk.
  const filled = await (isMadeForConversation(folder)
    ? withDoubts(file, Number(mtimeMs), before, fill)
    : fill());
  if (filled) {
    note ||= `A power cut has damaged files in ${basename(folder)} (${filled}): they are there again as git knew them.`;
  }
  if (note) {
    untold.set(gitFolder, note);
    await writePrivateFileAtomically(join(gitFolder, NOTE), note);
  }
  return filled !== null;
}

/** Of a worktree or repository that was made since the computer was started. */
const isNew = (gitFolder: string, startedAt: number) =>
  ['commondir', 'description']
    .map((name) => statusAtOnce(join(gitFolder, name))?.mtimeMs ?? 0)
    .some((madeAt) => madeAt > startedAt + BLUR_MS);

/** In a large checkout a look takes most of a second, and only a start of the computer can come after a power cut. */
async function lookAfterStart(folder: string, gitFolder: string): Promise<void> {
  const record = join(gitFolder, FOUND_WHOLE);
  const startedAt = Date.now() - uptime() * 1000;
  if (isNew(gitFolder, startedAt)) return;
  const foundWhole = Number((await readFileIfPresent(record)) ?? 0);
  if (Math.abs(startedAt - foundWhole) < BLUR_MS) return;
  if (await mend(topLevelOf(folder), gitFolder, { startedAt, foundWhole })) {
    // Otherwise the next process looks again.
    await writeFile(record, String(Math.round(startedAt))).catch(() => {});
  }
}

/** Each once: a power cut ends this process, too. */
const mended = new Map<string, Promise<void>>();

/**
 * Brings a checkout back that a power cut has damaged, before anything is done there. Its files stay as they are. It
 * never fails.
 */
export async function mendAfterCut(folder: string): Promise<void> {
  const gitFolder = gitFolderOf(folder);
  if (!gitFolder) return;
  const mending =
    mended.get(gitFolder) ??
    lookAfterStart(folder, gitFolder).catch((error) =>
      // Git itself says what is wrong there.
      console.warn(`Whether ${folder} is whole could not be looked at:`, error),
    );
  mended.set(gitFolder, mending);
  await mending;
}

/** What was mended, for the user; empty once he was told. */
export function takeMending(folder: string): string {
  const gitFolder = gitFolderOf(folder) ?? '';
  const note = untold.get(gitFolder) ?? '';
  untold.delete(gitFolder);
  return note;
}

/** The same for the chat's agent. */
export async function takeMendedNote(folder: string): Promise<string> {
  const gitFolder = gitFolderOf(folder);
  if (!gitFolder) return '';
  const note = await readFileIfPresent(join(gitFolder, NOTE));
  if (note) await rm(join(gitFolder, NOTE), { force: true });
  return note ?? '';
}
