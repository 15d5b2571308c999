import type { Git } from './file-versions';

const NOBODY = ['-c', 'user.name=Vostrel', '-c', 'user.email=vostrel@localhost'];

interface State {
  head: string;
  /** Trees: the files that lie open, and what git had noted of the next commit. */
  files: string;
  staged: string;
}

/** A commit as git makes it of what it stashes: `git stash apply` brings the files back. */
async function commitAsStash(git: Git, { head, files, staged }: State, title: string) {
  const commit = (tree: string, ...parents: string[]) =>
    git([...NOBODY, 'commit-tree', tree, ...parents.flatMap((one) => ['-p', one]), '-m', title]);
  return commit(files, head, await commit(staged, head));
}

/** Keeps files for their user before they are replaced. Answers how to take that back. */
export async function keepInStash(
  git: Git,
  state: State,
  title: string,
): Promise<() => Promise<void>> {
  const newest = await git(['rev-parse', '--verify', '--quiet', 'refs/stash^{tree}']).catch(
    () => '',
  );
  // An earlier attempt was cut off.
  if (newest === state.files) return async () => {};
  const kept = await commitAsStash(git, state, title);
  await git([...NOBODY, 'stash', 'store', '-m', title, kept]);
  return async () => {
    if ((await git(['rev-parse', 'refs/stash'])) === kept) await git(['stash', 'drop', '--quiet']);
  };
}

/** Where git keeps what Vostrel has put aside, each under its own commit's name. The user's stash stays his. */
const PUT_ASIDE = 'refs/vostrel/put-aside';

export interface PutAside {
  /** For `git stash apply`. */
  commit: string;
  takeBack(): Promise<void>;
}

/** Keeps files without a trace in the user's own stash. */
export async function putAside(git: Git, state: State, title: string): Promise<PutAside> {
  const commit = await commitAsStash(git, state, title);
  const ref = `${PUT_ASIDE}/${commit}`;
  await git(['update-ref', ref, commit]);
  return {
    commit,
    takeBack: async () => {
      await git(['update-ref', '-d', ref, commit]);
    },
  };
}
