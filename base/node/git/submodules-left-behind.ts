import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { messageOf } from '../../common/message-of';
import { quoteForShell } from '../../common/quote-for-shell';
import { ifNothing, isAgreed } from './git-answers';
import { gitFolderOf, hasGitEntry } from './git-folder';
import { assertOpenWorkStays } from './open-work';
import { type GitRunOptions, listWithGit, runGit } from './run-git';

/** A chat's first change waits for it. */
const FETCH_TIMEOUT_MS = 30_000;

/** Whether a submodule has a commit, which is fetched if need be: git itself brings none with a pull. */
export async function hasSubmoduleCommit(submodule: string, commit: string): Promise<boolean> {
  const isThere = () => isAgreed(runGit(['cat-file', '-e', `${commit}^{commit}`], submodule));
  if (await isThere()) return true;
  const fetch = ['fetch', '--quiet', '--no-tags', '--recurse-submodules=no', 'origin'];
  // Some hosts give single commits to nobody, and others have them on no branch.
  for (const wanted of [[], [commit]]) {
    const run = runGit([...fetch, ...wanted], submodule, { timeoutMs: FETCH_TIMEOUT_MS });
    const failure = await run.then(() => '', messageOf);
    if (await isThere()) return true;
    if (failure) {
      console.warn(`${submodule} could not be fetched:`, failure);
      break;
    }
  }
  return false;
}

/** Brings a submodule to the commit that its project names. */
export async function checkOutSubmodule(root: string, name: string, commit: string): Promise<void> {
  const folder = join(root, name);
  const place = quoteForShell(folder);
  if (!(await hasSubmoduleCommit(folder, commit))) {
    throw new Error(
      `The submodule ${name} can't be put back, as the commit that your project names isn't here. Run git -C ${place} fetch, then try again.`,
    );
  }
  await runGit(['checkout', '--quiet', '--detach', commit], folder).catch((error) => {
    throw new Error(
      `The submodule ${name} can't be put back: ${messageOf(error)} To do it yourself, run git -C ${place} checkout ${commit}`,
    );
  });
}

/** Whether the history of a checkout has ever named this commit of a submodule. */
export async function hasNamed(root: string, submodule: string, commit: string): Promise<boolean> {
  const find = ['log', '--max-count=1', '--format=%H', `--find-object=${commit}`, 'HEAD', '--'];
  return Boolean(await runGit([...find, submodule], root).catch(ifNothing('')));
}

/** When a checkout came to the commit at which it is, in seconds; null where git has no log of it. */
async function readArrival(folder: string, commit: string): Promise<string | null> {
  const log = ['log', '--walk-reflogs', '--date=unix', '--format=%H %gd', 'HEAD', '--'];
  const moves = (await runGit(log, folder)).split('\n');
  const before = moves.findIndex((move) => !move.startsWith(commit));
  const arrival = moves.slice(0, before < 0 ? undefined : before).at(-1);
  return /@\{(\d+)\}$/.exec(arrival ?? '')?.[1] ?? null;
}

/**
 * Whether a submodule is at a former commit only since the branch has moved on to another one. Whoever has put it
 * there since then wants it so.
 */
async function isLeftBehind(root: string, name: string, wanted: string): Promise<boolean> {
  const folder = join(root, name);
  const current = await runGit(['rev-parse', 'HEAD'], folder);
  const isMerging = existsSync(join(gitFolderOf(root) ?? '', 'MERGE_HEAD'));
  // Else somebody has staged it.
  if (!isMerging && (await runGit(['rev-parse', `HEAD:${name}`], root)) !== wanted) return false;
  const arrival = await readArrival(folder, current);
  if (!arrival) return false;
  const then = await runGit(['rev-parse', '--verify', `HEAD@{${arrival}}:${name}`], root);
  return then !== wanted && hasNamed(root, name, current);
}

/**
 * Git leaves submodules as they were when a merge brings newer ones, and whoever commits all that has changed would
 * take those back. Answers whether any was brought to the commit that its project names now.
 */
export async function bringSubmodulesAlong(
  root: string,
  { gitPath }: Pick<GitRunOptions, 'gitPath'> = {},
): Promise<boolean> {
  if (!existsSync(join(root, '.gitmodules'))) return false;
  const list = ['diff-files', '--raw', '--no-abbrev', '--ignore-submodules=dirty', '-z'];
  const fields = await listWithGit(list, root, { gitPath });
  let hasMoved = false;
  for (const [place, field] of fields.entries()) {
    const [, wanted] = /^:160000 160000 (\w+) /.exec(field) ?? [];
    const name = fields[place + 1] ?? '';
    const folder = join(root, name);
    if (!wanted || !hasGitEntry(folder)) continue;
    if (!(await isLeftBehind(root, name, wanted).catch(() => false))) continue;
    await assertOpenWorkStays(folder, wanted, { isSwitch: true });
    await checkOutSubmodule(root, name, wanted);
    hasMoved = true;
    await bringSubmodulesAlong(folder, { gitPath });
  }
  return hasMoved;
}
