import { GIT_LIST_MAX_OUTPUT_BYTES, runGit } from '../../../../../base/node/git';
import type { GitRunner } from './legacy-hooks';

/**
 * Returns the latest commit of each given branch on a remote, or an empty string for a branch that doesn't exist there.
 */
export async function readRemoteHeads(
  git: GitRunner,
  remote: string,
  branches: readonly string[],
): Promise<string[]> {
  const refs = branches.map((branch) => `refs/heads/${branch}`);
  const output = await git(['ls-remote', '--heads', remote, ...refs]);
  // Each line consists of a commit and a ref, separated by a tab.
  const lines = output.split('\n');
  return refs.map((ref) => {
    // Compares the full names, because git also lists branches such as “a/refs/heads/main” for “refs/heads/main”.
    const line = lines.find((candidate) => candidate.endsWith(`\t${ref}`));
    return line?.split('\t')[0] ?? '';
  });
}

export async function readRemoteHead(
  git: GitRunner,
  remote: string,
  branch: string,
): Promise<string> {
  const [head = ''] = await readRemoteHeads(git, remote, [branch]);
  return head;
}

/** The remote-tracking branches that no longer existed on their remote when it was last asked, by checkout. */
const deletedBranches = new Map<string, ReadonlySet<string>>();

/** Returns names such as “origin/fix”. Git keeps these branches until the user prunes them. */
export const getBranchesDeletedOnRemote = (checkout: string): ReadonlySet<string> =>
  deletedBranches.get(checkout) ?? new Set();

/** Lists branches as a map from their names, such as “origin/fix”, to their latest commits. */
async function listBranches(
  checkout: string,
  remote: string,
  refPrefix: string,
  list: readonly string[],
): Promise<ReadonlyMap<string, string>> {
  const output = await runGit(list, checkout, { maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES });
  const branches = new Map<string, string>();
  for (const line of output.split('\n')) {
    const [commit = '', ref = ''] = line.split('\t');
    if (ref) branches.set(`${remote}/${ref.slice(refPrefix.length)}`, commit);
  }
  return branches;
}

/** Fetches the branches that have changed on the remote. Returns those that git knows, but that no longer exist there. */
async function updateBranchesOfRemote(checkout: string, remote: string): Promise<string[]> {
  const trackingPrefix = `refs/remotes/${remote}/`;
  const listKnown = ['for-each-ref', '--format=%(objectname)%09%(refname)', trackingPrefix];
  const [currentBranches, knownBranches] = await Promise.all([
    listBranches(checkout, remote, 'refs/heads/', ['ls-remote', '--heads', remote]),
    listBranches(checkout, remote, trackingPrefix, listKnown),
  ]);
  const refspecs: string[] = [];
  const deletedNames: string[] = [];
  for (const [name, knownCommit] of knownBranches) {
    const commit = currentBranches.get(name);
    const branch = name.slice(remote.length + 1);
    if (!commit) deletedNames.push(name);
    else if (commit !== knownCommit) refspecs.push(`+refs/heads/${branch}:refs/remotes/${name}`);
  }
  if (refspecs.length > 0) {
    const options = ['--quiet', '--no-tags', '--no-recurse-submodules'];
    // A failure is ignored, because it usually means that another fetch is updating the same branches.
    await runGit(['fetch', ...options, remote, ...refspecs], checkout).catch(() => {});
  }
  return deletedNames;
}

/**
 * Asks remotes which branches they have now, because git only remembers those of the last fetch. Ignores errors: if a
 * remote can't be reached, the push that follows fails as well, and explains the reason to the user.
 */
export async function updateRemoteBranches(
  checkout: string,
  remotes: readonly string[],
): Promise<void> {
  const updates = remotes.map((remote) => updateBranchesOfRemote(checkout, remote).catch(() => []));
  deletedBranches.set(checkout, new Set((await Promise.all(updates)).flat()));
}
