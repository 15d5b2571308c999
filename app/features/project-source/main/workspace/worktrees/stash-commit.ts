import { VOSTREL_AUTHOR_OPTIONS } from '../../../../../../base/node/git';
import type { Git } from './file-versions';

/** Prefix of the refs that back up user files before they're replaced. Each ref is named after its backup commit. */
const STASH_REFS = 'refs/vostrel/put-aside';

interface StashContent {
  head: string;
  /** The ID of a tree with the uncommitted files. */
  files: string;
  /** The ID of the tree with the staged files. */
  staged: string;
}

export interface StashCommit {
  /** The ID of the commit, for `git stash apply`. */
  commit: string;
  discard(): Promise<void>;
}

/** Creates a commit in the form of a stash, so that `git stash apply` can restore the files. */
async function commitAsStash(git: Git, { head, files, staged }: StashContent, title: string) {
  const commit = (tree: string, ...parents: string[]) => {
    const parentOptions = parents.flatMap((parent) => ['-p', parent]);
    return git([...VOSTREL_AUTHOR_OPTIONS, 'commit-tree', tree, ...parentOptions, '-m', title]);
  };
  const stagedCommit = await commit(staged, head);
  return commit(files, head, stagedCommit);
}

/** Keeps a user's files in a commit before they are replaced. The commit doesn't appear in the user's own stash. */
export async function saveStashCommit(
  git: Git,
  state: StashContent,
  title: string,
): Promise<StashCommit> {
  const list = ['for-each-ref', '--format=%(tree) %(parent) %(objectname)', STASH_REFS];
  const lines = (await git(list)).split('\n');
  for (const line of lines) {
    if (!line.startsWith(`${state.files} ${state.head} `)) continue;
    const commit = line.split(' ').at(-1) ?? '';
    const stagedTrees = await git(['rev-parse', `${commit}^2^{tree}`, state.staged]);
    const [keptTree, stagedTree] = stagedTrees.split('\n');
    // If the staged files are the same as the uncommitted ones, the commit already contains them.
    const hasStagedFiles = stagedTree === keptTree || stagedTree === state.files;
    // An earlier backup with the same files has already created this commit, so `discard` must not delete it.
    if (hasStagedFiles) return { commit, discard: async () => {} };
  }
  const commit = await commitAsStash(git, state, title);
  const ref = `${STASH_REFS}/${commit}`;
  await git(['update-ref', ref, commit]);
  return {
    commit,
    discard: async () => {
      await git(['update-ref', '-d', ref, commit]);
    },
  };
}
