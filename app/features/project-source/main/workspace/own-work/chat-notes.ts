import { mkdir, open, readdir, readFile, rename, rm, utimes } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { writeFileAtomically } from '../../../../../../base/node/atomic-file';
import { isNotFoundError, readFileStatusSync } from '../../../../../../base/node/file-status';
import {
  gitFolderOf,
  hasGitEntry,
  isChatWorktree,
  projectOfWorktree,
} from '../../../../../../base/node/git';
import { listLinkedWorktrees } from '../worktrees/linked-worktrees';

/** As long as git keeps what it knows of a worktree that is lost. */
const KEPT_MS = 90 * 24 * 60 * 60 * 1000;

/**
 * Where an entry of each list ends: with a hexadecimal ID, and perhaps a number. In names, the character before a quote
 * is a backslash, and never a digit.
 */
const ENDS = {
  'carried-changes': /^.*[\da-f]"(?:,[0-3])?\],/s,
  'carried-lines': /^.*[\da-f]",/s,
  'agreed-changes': /^.*[\da-f]",/s,
};

type List = keyof typeof ENDS;
type Note = List | 'first-commit';

/** Earlier builds kept more there: logs, copies of the user's texts, and who had a file first. */
const IS_NOTE = /^(?:carried-changes|carried-lines|agreed-changes|first-commit)/;

/** A linked worktree has its git folder in the common one. */
function sharedFolderOf(worktree: string): string {
  const checkout = [worktree, projectOfWorktree(worktree)].find(hasGitEntry) ?? worktree;
  const gitFolder = gitFolderOf(checkout) ?? join(worktree, '.git');
  const above = dirname(gitFolder);
  return basename(above) === 'worktrees' ? dirname(above) : gitFolder;
}

async function tidy(common: string): Promise<void> {
  const all = join(common, 'vostrel-chats');
  const remove = (path: string) => rm(path, { recursive: true, force: true });
  const worktrees = new Set(listLinkedWorktrees(common).map(({ path }) => basename(path)));
  await remove(join(common, 'vostrel-stashes'));
  for (const name of await readdir(all).catch(() => [])) {
    const notes = join(all, name);
    const isOld = Number(readFileStatusSync(notes)?.mtimeMs ?? 0) < Date.now() - KEPT_MS;
    if (isOld && !worktrees.has(name)) await remove(notes);
    else {
      const others = (await readdir(notes)).filter((file) => !IS_NOTE.test(file));
      for (const file of others) await remove(join(notes, file));
      if (worktrees.has(name)) await utimes(notes, new Date(), new Date());
    }
  }
}

/** The repositories in which that was done, or is under way. */
const tidied = new Map<string, Promise<void>>();

/** Deletes what nobody needs any more of the notes on a repository's chats. It never fails. */
export function tidyNotes(folder: string): Promise<void> {
  const common = sharedFolderOf(folder);
  const tidying =
    tidied.get(common) ??
    tidy(common).catch((error) =>
      // On a disk that is read-only they can be read all the same.
      console.warn(`The notes on chats in ${common} could not be tidied:`, error),
    );
  tidied.set(common, tidying);
  return tidying;
}

/**
 * Where is noted what came along to a chat. It outlasts the worktree, which can get lost and be made again, and is
 * in no ref: those would be pushed with all others.
 */
async function notesOf(worktree: string): Promise<string> {
  await tidyNotes(worktree);
  return join(sharedFolderOf(worktree), 'vostrel-chats', basename(worktree));
}

async function placeOf(worktree: string, note: Note): Promise<string> {
  const place = join(await notesOf(worktree), note);
  const former = join(gitFolderOf(worktree) ?? '', note);
  return !readFileStatusSync(place) && readFileStatusSync(former) ? former : place;
}

export async function writeNote(worktree: string, note: Note, text: string): Promise<void> {
  const notes = await notesOf(worktree);
  await mkdir(notes, { recursive: true, mode: 0o700 });
  await writeFileAtomically(join(notes, note), text, 0o600);
}

/** There can be very many entries, which are read piece by piece. */
export async function readList<Entry>(
  worktree: string,
  note: List,
  see: (entry: Entry) => void,
): Promise<void> {
  const found = await open(await placeOf(worktree, note)).catch((error) => {
    if (isNotFoundError(error)) return null;
    throw error;
  });
  let rest = found ? '' : '[]';
  for await (const piece of found?.createReadStream({ encoding: 'utf8' }) ?? []) {
    rest += piece;
    const [whole] = ENDS[note].exec(rest) ?? [];
    if (!whole) continue;
    for (const entry of JSON.parse(`${whole.slice(0, -1)}]`)) see(entry);
    rest = `[${rest.slice(whole.length)}`;
  }
  for (const entry of JSON.parse(rest)) see(entry);
}

/** Where the project's chats are, as git calls it. */
export const headsOfChats = (worktree: string): string[] =>
  listLinkedWorktrees(sharedFolderOf(worktree))
    .filter(({ path }) => isChatWorktree(path))
    .map(({ gitFolder }) => `worktrees/${basename(gitFolder)}/HEAD`);

/** The commit with which a chat began: git forgets its log of it. Empty where nobody knows. */
export async function readFirstCommit(worktree: string): Promise<string> {
  const read = (file: string) => readFile(file, 'utf8').catch(() => '');
  const noted = await read(await placeOf(worktree, 'first-commit'));
  if (noted) return noted;
  const log = await read(join(gitFolderOf(worktree) ?? '', 'logs/HEAD'));
  return /^0+ (\w+)/.exec(log)?.[1] ?? '';
}

/** A chat that goes on from another one's folder has begun with it. */
export async function noteFirstCommit(
  worktree: string,
  commit: string | null,
  source = '',
): Promise<void> {
  const first = (isChatWorktree(source) && (await readFirstCommit(source))) || commit;
  if (first) await writeNote(worktree, 'first-commit', first);
}

const leftOutIn = (worktree: string) => join(sharedFolderOf(worktree), 'vostrel-left-out');

/** The files that the user leaves out in all chats of a project, by their names. */
export const readLeftOut = async (worktree: string): Promise<ReadonlySet<string>> =>
  new Set(JSON.parse(await readFile(leftOutIn(worktree), 'utf8').catch(() => '[]')));

export const writeLeftOut = (worktree: string, names: Iterable<string>): Promise<void> =>
  writeFileAtomically(leftOutIn(worktree), JSON.stringify([...names]), 0o600);

export const forgetNotes = async (worktree: string): Promise<void> =>
  rm(await notesOf(worktree), { recursive: true, force: true });

/** What a lost worktree has committed is no less the user's in the next one of its branch. */
export async function moveNotes(from: string, to: string): Promise<void> {
  const source = await notesOf(from);
  const target = await notesOf(to);
  if (source === target || !readFileStatusSync(source)) return;
  await forgetNotes(to);
  await rename(source, target);
}
