import { join } from 'node:path';
import {
  assertNoUncommittedWorkWouldBeLost,
  hasGitEntry,
  runGit,
  runGitAndSplitOutputAtNul,
} from '../../../../../base/node/git';
import { readHead } from '../workspace/worktrees/copy-checkout-state';
import { fastForward } from './fast-forward';

/** Matches the description of a changed submodule in the output of `git diff-tree --raw`. */
const CHANGED_SUBMODULE = /^:\d+ 160000 (?<before>\w+) (?<commit>\w+) /;

/**
 * Lists the submodules that have changed between a commit of the project and HEAD, with the old and the new commit of
 * each.
 */
async function listChangedSubmodules(root: string, from: string) {
  const range = ['--raw', '--no-renames', '--no-abbrev', '--ignore-submodules=none', '-z'];
  const fields = await runGitAndSplitOutputAtNul(
    ['diff-tree', '-r', ...range, from, 'HEAD', '--'],
    root,
  );
  return fields.flatMap((field, index) => {
    const { before = '', commit = '' } = CHANGED_SUBMODULE.exec(field)?.groups ?? {};
    return commit ? [{ name: fields[index + 1] ?? '', before, commit }] : [];
  });
}

async function checkOutNewCommit(folder: string, before: string, commit: string): Promise<void> {
  const head = async () => (await readHead(folder)).commit;
  if ((await head()) === commit) return;
  await fastForward(folder, commit);
  if ((await head()) !== before) return;
  await assertNoUncommittedWorkWouldBeLost(folder, commit, { isSwitch: true });
  await runGit(['checkout', '--quiet', '--no-overwrite-ignore', '--detach', commit], folder);
}

/**
 * Updates the submodules after their project was fast-forwarded. Git itself leaves them at their old commits, and the
 * next commit in the project would revert the update. Returns the names of submodules that couldn't be updated.
 */
export async function updateSubmodules(root: string, previousCommit: string): Promise<string[]> {
  const notUpdated: string[] = [];
  for (const { name, before, commit } of await listChangedSubmodules(root, previousCommit)) {
    const folder = join(root, name);
    const start = hasGitEntry(folder) ? (await readHead(folder)).commit : null;
    if (!start) {
      // Reports a missing submodule only if it is new, which means that `before` is all zeros. Other submodules were
      // already missing before the update.
      if (/^0+$/.test(before)) notUpdated.push(name);
      continue;
    }
    try {
      await checkOutNewCommit(folder, before, commit);
      const innerNames = await updateSubmodules(folder, start);
      notUpdated.push(...innerNames.map((innerName) => `${name}/${innerName}`));
    } catch {
      notUpdated.push(name);
    }
  }
  return notUpdated;
}
