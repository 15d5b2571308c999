import { copyFileSync, linkSync, mkdirSync, renameSync, utimesSync } from 'node:fs';
import { readdir, readFile, rename, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import {
  gitFolderOf,
  hasGitEntry,
  isMadeForConversation,
  projectBeside,
} from '../../../../../../base/node/git';
import { statusAtOnce } from '../../../../../../base/node/status-of';
import { type LinkedWorktree, listLinkedWorktrees } from './linked-worktrees';

/** As long as git keeps what it knows of a worktree that is lost. */
const KEPT_MS = 90 * 24 * 60 * 60 * 1000;

/** What lay in git's own folder of a worktree before, and went with it. */
const FORMER = ['carried-changes', 'agreed-changes', 'left-out-changes', 'carried-texts'];

/** A linked worktree has its git folder in the common one. */
function sharedFolderOf(worktree: string): string {
  const checkout = [worktree, projectBeside(worktree)].find(hasGitEntry) ?? worktree;
  const gitFolder = gitFolderOf(checkout) ?? join(worktree, '.git');
  const above = dirname(gitFolder);
  return basename(above) === 'worktrees' ? dirname(above) : gitFolder;
}

const folderIn = (common: string, worktree: string): string =>
  join(common, 'vostrel-chats', basename(worktree));

function takeFormerNotes(common: string, { path, gitFolder }: LinkedWorktree): void {
  const folder = folderIn(common, path);
  for (const name of FORMER) {
    if (!statusAtOnce(join(gitFolder, name)) || statusAtOnce(join(folder, name))) continue;
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    renameSync(join(gitFolder, name), join(folder, name));
  }
}

/** The repositories in which no notes lie at their former place. */
const isUpToDate = new Set<string>();

/**
 * Where is noted what came along to a chat. It outlasts the worktree, whose work another chat can have by then, and
 * is in no ref: those would be pushed with all others.
 */
export function notesOf(worktree: string): string {
  const common = sharedFolderOf(worktree);
  if (!isUpToDate.has(common)) {
    for (const linked of listLinkedWorktrees(common)) takeFormerNotes(common, linked);
    isUpToDate.add(common);
  }
  return folderIn(common, worktree);
}

export const forgetNotes = (worktree: string): Promise<void> =>
  rm(notesOf(worktree), { recursive: true, force: true });

/** What a lost worktree has committed is no less the user's in the next one of its branch. */
export async function moveNotes(from: string, to: string): Promise<void> {
  if (from === to || !statusAtOnce(notesOf(from))) return;
  await forgetNotes(to);
  await rename(notesOf(from), notesOf(to));
}

/** Git removes its log with the worktree, and writes it anew when it cleans up: another name keeps each file. */
function keepLog(gitFolder: string, notes: string): void {
  const log = join(gitFolder, 'logs/HEAD');
  const found = statusAtOnce(log);
  const kept = join(notes, `log-${found?.ino}`);
  if (!found || statusAtOnce(kept)) return;
  try {
    linkSync(log, kept);
  } catch {
    // Not every disk has files with two names.
    copyFileSync(log, join(notes, 'log'));
  }
}

/** Notes that a chat is still there, and what is done in it from now on. */
export function keepNotes(worktree: string, gitFolder = gitFolderOf(worktree)): void {
  const notes = notesOf(worktree);
  if (!gitFolder || !statusAtOnce(notes)) return;
  keepLog(gitFolder, notes);
  utimesSync(notes, new Date(), new Date());
}

/** The project's other chats to which something came along, by their worktrees, which may be gone. */
export async function listOtherChats(worktree: string): Promise<string[]> {
  const common = sharedFolderOf(worktree);
  for (const { path, gitFolder } of listLinkedWorktrees(common)) {
    if (!isMadeForConversation(path)) continue;
    try {
      keepNotes(path, gitFolder);
    } catch (error) {
      // On a disk that is read-only nothing is lost, either.
      console.warn(`What was done in ${path} could not be kept:`, error);
    }
  }
  const all = dirname(notesOf(worktree));
  const others: string[] = [];
  for (const name of await readdir(all).catch(() => [])) {
    const notes = join(all, name);
    const isOld = Number(statusAtOnce(notes)?.mtimeMs ?? 0) < Date.now() - KEPT_MS;
    if (isOld) await rm(notes, { recursive: true, force: true });
    else if (name !== basename(worktree)) others.push(join(dirname(worktree), name));
  }
  return others;
}

/** What was done in a chat, the first step first. */
export async function readChatLog(worktree: string): Promise<string> {
  const notes = notesOf(worktree);
  const names = (await readdir(notes)).filter((name) => name.startsWith('log'));
  const logs = await Promise.all(names.map((name) => readFile(join(notes, name), 'utf8')));
  const begun = (log: string) => Number(/> (\d+) /.exec(log)?.[1]);
  return logs.sort((one, other) => begun(one) - begun(other)).join('');
}
