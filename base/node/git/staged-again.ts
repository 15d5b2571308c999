import { randomUUID } from 'node:crypto';
import { readdir, readFile, stat } from 'node:fs/promises';
import { uptime } from 'node:os';
import { join } from 'node:path';
import { isAlive } from '../is-alive';
import {
  readFileIfPresent,
  removeFileIfPresent,
  writePrivateFileAtomically,
} from '../private-file';
import { ifNothing } from './git-answers';
import { commonFolderOf, gitFolderOf } from './git-folder';
import { findGitsAt } from './lock-holder';
import { type GitRunOptions, listWithGit, runGit } from './run-git';

interface Noted {
  /** The commit that was checked out; empty before the first one. */
  head: string;
  /** As git lists them: "MODE BLOB STAGE\tPATH". */
  entries: string[];
}

/** A file among git's own of the checkout, named for the process that stages all of it again. */
const NOTE = /^vostrel-staged-(\d+)-[\da-f-]{36}$/;
/** Those at which this process is. */
const underWay = new Set<string>();

const pathOf = (entry: string) => entry.slice(entry.indexOf('\t') + 1);

async function stageMissing(
  folder: string,
  entries: readonly string[],
  run: GitRunOptions,
  ...place: string[]
): Promise<void> {
  const present = new Set(await listWithGit([...place, 'ls-files', '-z'], folder, run));
  const missing = entries.filter((entry) => !present.has(pathOf(entry)));
  if (missing.length === 0) return;
  const input = missing.map((entry) => `${entry}\0`).join('');
  await runGit([...place, 'update-index', '-z', '--index-info'], folder, { ...run, input });
}

/**
 * Notes what of a repository's index will be taken out of it for a while, or all of it where no paths are
 * named. Answers how to stage again what is missing then; where this process is killed before,
 * `stageLeftOver` does it.
 */
export async function noteStaged(
  root: string,
  paths: readonly string[],
  { env, gitPath }: GitRunOptions = {},
): Promise<() => Promise<void>> {
  const run = { env, gitPath };
  const list = ['--literal-pathspecs', 'ls-files', '--stage', '-z', '--', ...paths];
  const entries = await listWithGit(list, root, run);
  if (entries.length === 0) return async () => {};
  const head = await runGit(['rev-parse', '--revs-only', 'HEAD'], root, run);
  const note = join(gitFolderOf(root) ?? root, `vostrel-staged-${process.pid}-${randomUUID()}`);
  underWay.add(note);
  await writePrivateFileAtomically(note, JSON.stringify({ head, entries } satisfies Noted));
  return async () => {
    try {
      await stageMissing(root, entries, run);
      await removeFileIfPresent(note);
    } finally {
      underWay.delete(note);
    }
  };
}

/** After a restart of the computer, the process may be another one. */
async function isOwed(note: string, processId: number): Promise<boolean> {
  if (processId === process.pid) return underWay.has(note);
  const { mtimeMs } = await stat(note);
  return isAlive(processId) && Date.now() - mtimeMs < uptime() * 1000;
}

/** The user has taken all out of the index himself since then. */
async function wasReset(gitFolder: string, note: string): Promise<boolean> {
  const { mtimeMs } = await stat(note);
  const log = (await readFileIfPresent(join(gitFolder, 'logs/HEAD'))) ?? '';
  const resets = [...log.matchAll(/ (\d+) [+-]\d{4}\treset: /g)];
  return resets.some(([, seconds]) => Number(seconds) * 1000 > mtimeMs);
}

/** A commit of its own may still run there, and would take along what is staged now. */
const MAKES_COMMITS = / (?:am|cherry-pick|commit|merge|pull|rebase|revert)(?: |$)/;

async function stageNoted(gitFolder: string, note: string): Promise<void> {
  const running = await findGitsAt(gitFolder, ({ command }) => MAKES_COMMITS.test(command));
  if (running.length > 0) return;
  if (!(await wasReset(gitFolder, note))) {
    const { head, entries } = JSON.parse(await readFile(note, 'utf8')) as Noted;
    const place = ['--git-dir', gitFolder];
    const log = [...place, 'log', '--first-parent', '-m', '--format=', '--name-only', '-z'];
    const since = [...log, head ? `${head}..HEAD` : 'HEAD', '--'];
    // What he has committed himself, he may have removed again.
    const committed = new Set(await listWithGit(since, gitFolder).catch(ifNothing([])));
    const left = entries.filter((entry) => !committed.has(pathOf(entry)));
    await stageMissing(gitFolder, left, {}, ...place);
  }
  await removeFileIfPresent(note);
}

/**
 * Stages again in a chat's checkout and its user's own what was out of the index as a process was killed. What
 * the user has done since then stays so. It never fails.
 */
export async function stageLeftOver(folder: string): Promise<void> {
  try {
    const own = gitFolderOf(folder);
    const gitFolders = own ? new Set([own, await commonFolderOf(own)]) : [];
    for (const gitFolder of gitFolders) {
      for (const name of await readdir(gitFolder)) {
        const [, processId] = NOTE.exec(name) ?? [];
        const note = join(gitFolder, name);
        if (processId && !(await isOwed(note, Number(processId))))
          await stageNoted(gitFolder, note);
      }
    }
  } catch (error) {
    // It is tried again at the next look.
    console.warn(`[git] what was staged in ${folder} is not staged again yet:`, error);
  }
}
