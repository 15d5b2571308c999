import { VOSTREL_AUTHOR_OPTIONS } from '../../../../../../base/node/git';
import type { Git } from './file-versions';

/** Where git keeps what Vostrel has put aside, each under its own commit's name. The user's stash stays his. */
const PUT_ASIDE = 'refs/vostrel/put-aside';

interface State {
  head: string;
  /** Trees: the files that lie open, and what git had noted of the next commit. */
  files: string;
  staged: string;
}

export interface PutAside {
  /** For `git stash apply`. */
  commit: string;
  takeBack(): Promise<void>;
}

/** A commit as git makes it of what it stashes: `git stash apply` brings the files back. */
async function commitAsStash(git: Git, { head, files, staged }: State, title: string) {
  const commit = (tree: string, ...parents: string[]) =>
    git([
      ...VOSTREL_AUTHOR_OPTIONS,
      'commit-tree',
      tree,
      ...parents.flatMap((one) => ['-p', one]),
      '-m',
      title,
    ]);
  return commit(files, head, await commit(staged, head));
}

/** Keeps files for their user before they are replaced, without a trace in his own stash. */
export async function putAside(git: Git, state: State, title: string): Promise<PutAside> {
  const list = ['for-each-ref', '--format=%(tree) %(parent) %(objectname)', PUT_ASIDE];
  const kept = (await git(list)).split('\n');
  const same = kept.find((line) => line.startsWith(`${state.files} ${state.head} `));
  // An earlier attempt was cut off.
  if (same) return { commit: same.split(' ').at(-1) ?? '', takeBack: async () => {} };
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
