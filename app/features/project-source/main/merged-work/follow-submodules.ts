import { join } from 'node:path';
import {
  assertNoUncommittedWorkLost,
  hasGitEntry,
  listWithGit,
  runGit,
} from '../../../../../base/node/git';
import { readHead } from '../workspace/worktrees/take-over-state';
import { fastForward } from './follow-branch';

/** Lists the submodules whose commits differ between a commit of the project and HEAD, with both of their commits. */
async function listChangedSubmodules(root: string, from: string) {
  const range = ['--raw', '--no-renames', '--no-abbrev', '--ignore-submodules=none', '-z'];
  const fields = await listWithGit(['diff-tree', '-r', ...range, from, 'HEAD', '--'], root);
  return fields.flatMap((field, index) => {
    const [, mode, before = '', commit = ''] = field.startsWith(':') ? field.split(' ') : [];
    return mode === '160000' ? [{ name: fields[index + 1] ?? '', before, commit }] : [];
  });
}

async function moveTo(folder: string, before: string, commit: string): Promise<void> {
  const head = async () => (await readHead(folder)).commit;
  if ((await head()) === commit) return;
  await fastForward(folder, commit);
  // Git can't fast-forward to an older commit or one on another branch, so this checks it out. Commits of the user
  // stay.
  if ((await head()) !== before) return;
  await assertNoUncommittedWorkLost(folder, commit, { isSwitch: true });
  await runGit(['checkout', '--quiet', '--no-overwrite-ignore', '--detach', commit], folder);
}

/**
 * Updates submodules after their project was moved forward. Git leaves them at their old commits, and the next commit
 * in the project would revert their update. Returns the names of those that couldn't be updated.
 */
export async function followSubmodules(root: string, from: string): Promise<string[]> {
  const notUpdated: string[] = [];
  for (const { name, before, commit } of await listChangedSubmodules(root, from)) {
    const folder = join(root, name);
    const start = hasGitEntry(folder) ? (await readHead(folder)).commit : null;
    if (!start) {
      // Only new submodules are reported. The user has never fetched the others, and doesn't need them.
      if (/^0+$/.test(before)) notUpdated.push(name);
      continue;
    }
    const inside = moveTo(folder, before, commit).then(() => followSubmodules(folder, start));
    notUpdated.push(
      ...(await inside.then(
        (names) => names.map((inner) => `${name}/${inner}`),
        () => [name],
      )),
    );
  }
  return notUpdated;
}
