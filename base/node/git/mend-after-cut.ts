import { readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { uptime } from 'node:os';
import { basename, join, relative } from 'node:path';
import { readFileIfPresent, writePrivateFileAtomically } from '../private-file';
import { runProgram } from '../run-program';
import { statusAtOnce } from '../status-of';
import { isMadeForConversation } from './chat-worktree';
import { removeDeadLocksIn } from './dead-locks';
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
const LOOSE_OBJECT = /[\\/][0-9a-f]{2}[\\/][0-9a-f]{38}$/;
const LONG = { maxBuffer: 64 * 1024 * 1024 };
const COMMIT = /^[0-9a-f]{40}$/;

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
    /^[0-9a-f]{40} ([0-9a-f]{40}) /gm,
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

/** What git's index knows of a file, as it lists that for debugging. */
const ENTRY = /([^\0\n][^\0]*)\0 +ctime: .*\n +mtime: (\d+):(\d+)\n.*\n.*\n +size: (\d+)\t.*\n/g;

/**
 * Written just before a power cut, a file comes back empty, but with the time at which git saw it full. Whoever
 * empties one himself changes that time. Answers how many there were; null when they could not be written.
 */
async function fillEmptied(folder: string, gitFolder: string): Promise<number | null> {
  const list = ['ls-files', '-z'];
  const { stdout: changed } = await runGitCommand([...list, '--modified'], folder, LONG);
  const empty = new Map<string, bigint>();
  for (const name of changed.split('\0').filter(Boolean)) {
    const status = statusAtOnce(join(folder, name));
    if (status?.isFile() && status.size === 0n) empty.set(name, status.mtimeNs);
  }
  if (empty.size === 0) return 0;
  const { stdout: known } = await runGitCommand([...list, '--debug'], folder, LONG);
  const names = [...known.matchAll(ENTRY)].flatMap(([, name = '', seconds, rest, size]) =>
    size !== '0' && empty.get(name) === BigInt(`${seconds}${rest?.padStart(9, '0')}`) ? name : [],
  );
  if (names.length === 0) return 0;
  const stdin = names.map((name) => `${name}\0`).join('');
  const again = ['checkout-index', '--force', '--quiet', '-u', '-z', '--stdin'];
  await removeDeadLocksIn(gitFolder);
  const { code } = await runGitCommand(again, folder, { stdin });
  // The next cut may be near.
  await flushFiles(folder);
  return code === 0 ? names.length : null;
}

/** Answers whether the checkout is whole now. */
async function mend(folder: string, gitFolder: string): Promise<boolean> {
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
    await git('update-index', '-q', '--refresh');
    note ||= `A power cut has damaged what was staged in ${basename(folder)}: nothing is staged any more, and all files are as they were.`;
  }
  const filled = await fillEmptied(folder, gitFolder);
  if (filled) {
    note ||= `A power cut has emptied files in ${basename(folder)} (${filled}): they are there again as git knew them.`;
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
  const foundWhole = Number(await readFileIfPresent(record));
  if (Math.abs(startedAt - foundWhole) < BLUR_MS) return;
  if (await mend(topLevelOf(folder), gitFolder)) {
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
