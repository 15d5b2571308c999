import { join } from 'node:path';
import {
  assertNoUncommittedWorkLost,
  hasGitEntry,
  listWithGit,
  runGit,
} from '../../../../../base/node/git';
import { readHead } from '../workspace/worktrees/take-over-state';
import { fastForward } from './follow-branch';

/** The submodules whose commits differ between two of the checkout's own, with both of theirs. */
async function listMoved(root: string, from: string) {
  const range = ['--raw', '--no-renames', '--no-abbrev', '--ignore-submodules=none', '-z'];
  const fields = await listWithGit(['diff-tree', '-r', ...range, from, 'HEAD', '--'], root);
  return fields.flatMap((field, place) => {
    const [, mode, before = '', commit = ''] = field.startsWith(':') ? field.split(' ') : [];
    return mode === '160000' ? [{ name: fields[place + 1] ?? '', before, commit }] : [];
  });
}

async function moveTo(folder: string, before: string, commit: string): Promise<void> {
  const head = async () => (await readHead(folder)).commit;
  if ((await head()) === commit) return;
  await fastForward(folder, commit);
  // An older commit, or one beside it, is no step forward. Commits of the user's own stay.
  if ((await head()) !== before) return;
  await assertNoUncommittedWorkLost(folder, commit, { isSwitch: true });
  await runGit(['checkout', '--quiet', '--no-overwrite-ignore', '--detach', commit], folder);
}

/**
 * Git leaves submodules as they were when it brings a checkout forward, and the next commit there would
 * take back what has come for them. Answers the names of those that could not follow.
 */
export async function followSubmodules(root: string, from: string): Promise<string[]> {
  const left: string[] = [];
  for (const { name, before, commit } of await listMoved(root, from)) {
    const folder = join(root, name);
    const start = hasGitEntry(folder) ? (await readHead(folder)).commit : null;
    if (!start) {
      // Those that were never fetched here are not missed.
      if (/^0+$/.test(before)) left.push(name);
      continue;
    }
    const inside = moveTo(folder, before, commit).then(() => followSubmodules(folder, start));
    left.push(
      ...(await inside.then(
        (names) => names.map((inner) => `${name}/${inner}`),
        () => [name],
      )),
    );
  }
  return left;
}
