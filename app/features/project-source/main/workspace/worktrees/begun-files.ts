import { inPieces, type Pieces } from '../../../../../../base/common/in-pieces';
import { isMadeForConversation, projectBeside } from '../../../../../../base/node/git';
import { statusAtOnce } from '../../../../../../base/node/status-of';
import { pathIn } from '../checkpoints/checkpoint-git';
import { type Begun, noteBegun, originIn, readBegun, readCarriedChanges } from './carried-changes';
import { listOf } from './carry-changes';
import { filterFiles, readOpenVersions } from './file-versions';
import { readStart } from './reworked-files';

/** Whether a chat had a file before the project's folder. Of a new one the birth counts, which outlasts changes. */
export function hadFirst(worktree: string, name: string, isNew = true): boolean {
  const [its, his] = [worktree, projectBeside(worktree)].map((folder) =>
    statusAtOnce(pathIn(folder, name)),
  );
  if (!its || !his) return !!its;
  return isNew
    ? its.birthtimeMs <= his.birthtimeMs
    : its.size === his.size && its.ctimeMs <= his.ctimeMs;
}

function* begunInPieces(
  names: readonly string[],
  worktree: string,
  known: Begun,
): Pieces<Map<string, string>> {
  const begun = new Map<string, string>();
  for (const name of names) {
    yield;
    if (!known.has(name)) begun.set(name, hadFirst(worktree, name) ? '1' : '0');
  }
  return begun;
}

/** The same of a version of a file that was there before. */
async function noteVersions(worktree: string, start: string, begun: Map<string, string>) {
  const changed = ['diff', '--name-only', '--no-renames', '--diff-filter=M', '-z', start, '--'];
  const names = await listOf(worktree, ...changed);
  const read = (folder: string) => readOpenVersions(folder, names, { commit: start });
  const [its, his] = [await read(worktree), await read(projectBeside(worktree))];
  const isFirst = (name: string, version: string) =>
    his.get(name) !== version || hadFirst(worktree, name, false);
  for (const [name] of await filterFiles(its, isFirst)) begun.set(originIn(its, name), '1');
}

/**
 * Notes after a turn who had the chat's new files first. Later their times don't tell it any more: an agent's tools
 * and many editors put another file in the place of one that they change.
 */
export async function noteBegunFiles(worktree: string): Promise<void> {
  if (!isMadeForConversation(worktree)) return;
  const added = ['diff', '--name-only', '--no-renames', '--diff-filter=A', '-z'];
  const start = await readStart(worktree);
  const lists = await Promise.all([
    listOf(worktree, ...added, start, '--'),
    listOf(worktree, 'ls-files', '--others', '--exclude-standard', '-z'),
  ]);
  const [before, carried] = [await readBegun(worktree), await readCarriedChanges(worktree)];
  const known = new Map([...carried, ...before]);
  const begun = await inPieces(begunInPieces(lists.flat(), worktree, known));
  await noteVersions(worktree, start, begun);
  if (begun.size > 0) await noteBegun(worktree, new Map([...before, ...begun]));
}
