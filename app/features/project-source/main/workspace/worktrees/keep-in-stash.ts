import type { Git } from './file-versions';

const NOBODY = ['-c', 'user.name=Vostrel', '-c', 'user.email=vostrel@localhost'];

interface State {
  head: string;
  /** Trees: the files that lie open, and what git had noted of the next commit. */
  files: string;
  staged: string;
}

/** Keeps files for their user before they are replaced. Answers how to take that back. */
export async function keepInStash(
  git: Git,
  { head, files, staged }: State,
  title: string,
): Promise<() => Promise<void>> {
  const newest = await git(['rev-parse', '--verify', '--quiet', 'refs/stash^{tree}']).catch(
    () => '',
  );
  // An earlier attempt was cut off.
  if (newest === files) return async () => {};
  const commit = (tree: string, ...parents: string[]) =>
    git([...NOBODY, 'commit-tree', tree, ...parents.flatMap((one) => ['-p', one]), '-m', title]);
  const kept = await commit(files, head, await commit(staged, head));
  await git([...NOBODY, 'stash', 'store', '-m', title, kept]);
  return async () => {
    if ((await git(['rev-parse', 'refs/stash'])) === kept) await git(['stash', 'drop', '--quiet']);
  };
}
