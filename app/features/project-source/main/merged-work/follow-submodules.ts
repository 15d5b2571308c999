import { join } from 'node:path';
import {
  assertNoUncommittedWorkWouldBeLost,
  hasGitEntry,
  runGit,
  runGitListCommand,
} from '../../../../../base/node/git';
import { readHead } from '../workspace/worktrees/take-over-state';
import { fastForward } from './follow-branch';

/**
 * Lists the submodules that have changed between a commit of the project and HEAD, with the old and the new commit of
 * each.
 */
async function listChangedSubmodules(root: string, from: string) {
  const range = ['--raw', '--no-renames', '--no-abbrev', '--ignore-submodules=none', '-z'];
  const fields = await runGitListCommand(['diff-tree', '-r', ...range, from, 'HEAD', '--'], root);
  return fields.flatMap((field, index) => {
    const [, mode, before = '', commit = ''] = field.startsWith(':') ? field.split(' ') : [];
    return mode === '160000' ? [{ name: fields[index + 1] ?? '', before, commit }] : [];
  });
}

async function moveTo(folder: string, before: string, commit: string): Promise<void> {
  const head = async () => (await readHead(folder)).commit;
  if ((await head()) === commit) return;
  await fastForward(folder, commit);
  // The fast-forward does nothing if the new commit is older than the current one. In this case, checks it out, unless
  // the user has made commits of his own.
  if ((await head()) !== before) return;
  await assertNoUncommittedWorkWouldBeLost(folder, commit, { isSwitch: true });
  await runGit(['checkout', '--quiet', '--no-overwrite-ignore', '--detach', commit], folder);
}

/**
 * Updates the submodules after their project was fast-forwarded. Git itself leaves them at their old commits, and the
 * next commit in the project would revert the update. Returns the names of submodules that couldn't be updated.
 */
export async function followSubmodules(root: string, previousCommit: string): Promise<string[]> {
  const notUpdated: string[] = [];
  for (const { name, before, commit } of await listChangedSubmodules(root, previousCommit)) {
    const folder = join(root, name);
    const start = hasGitEntry(folder) ? (await readHead(folder)).commit : null;
    if (!start) {
      // Reports a missing submodule only if it is new. The user has chosen not to fetch the others.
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
