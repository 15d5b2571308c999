import { inPieces, type Pieces } from '../../../../../../base/common/in-pieces';
import { isMadeForConversation, projectBeside } from '../../../../../../base/node/git';
import { statusAtOnce } from '../../../../../../base/node/status-of';
import { pathIn } from '../checkpoints/checkpoint-git';
import { type Begun, noteBegun, readBegun, readCarriedChanges } from './carried-changes';
import { listOf } from './carry-changes';
import { readStart } from './reworked-files';

/** Whether a chat had a file before the project's folder. Of a new one the birth counts, which outlasts changes. */
export function hadFirst(worktree: string, name: string, isNew = true): boolean {
  const [its, his] = [worktree, projectBeside(worktree)].map((folder) =>
    statusAtOnce(pathIn(folder, name)),
  );
  const time = isNew ? 'birthtimeMs' : 'ctimeMs';
  return !!its && !(his && his[time] < its[time]);
}

function* begunInPieces(names: readonly string[], worktree: string, known: Begun): Pieces<Begun> {
  const begun = new Map<string, string>();
  for (const name of names) {
    yield;
    if (!known.has(name)) begun.set(name, hadFirst(worktree, name) ? '1' : '0');
  }
  return begun;
}

/**
 * Notes after a turn who had the chat's new files first. Later their times don't tell it any more: an agent's tools
 * and many editors put another file in the place of one that they change.
 */
export async function noteBegunFiles(worktree: string): Promise<void> {
  if (!isMadeForConversation(worktree)) return;
  const added = ['diff', '--name-only', '--no-renames', '--diff-filter=A', '-z'];
  const lists = await Promise.all([
    listOf(worktree, ...added, await readStart(worktree), '--'),
    listOf(worktree, 'ls-files', '--others', '--exclude-standard', '-z'),
  ]);
  const [before, carried] = [await readBegun(worktree), await readCarriedChanges(worktree)];
  const known = new Map([...carried, ...before]);
  const begun = await inPieces(begunInPieces(lists.flat(), worktree, known));
  if (begun.size > 0) await noteBegun(worktree, new Map([...before, ...begun]));
}
