import { GIT_LIST_MAX_OUTPUT_BYTES, runGit } from '../../../../../base/node/git';

/** A git host's remotes, in one checkout. */
interface HostRemotes {
  checkout: string;
  remotes: readonly string[];
}

/** The remote-tracking branches that no longer existed on their remote when it was last asked, by checkout. */
const deletedBranches = new Map<string, ReadonlySet<string>>();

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
export async function updateRemoteBranches({ checkout, remotes }: HostRemotes): Promise<void> {
  const updates = remotes.map((remote) => updateBranchesOfRemote(checkout, remote).catch(() => []));
  deletedBranches.set(checkout, new Set((await Promise.all(updates)).flat()));
}

/**
 * Returns the git arguments that select all commits that the git host is known to have, except for those that are only
 * on branches that begin with `ignoredPrefix`.
 */
export function createRemoteRefArguments(
  { checkout, remotes }: HostRemotes,
  ignoredPrefix?: string,
): string[] {
  const deleted = Array.from(deletedBranches.get(checkout) ?? [], (name) => `--exclude=${name}`);
  return remotes.flatMap((remote) => {
    const ignored = ignoredPrefix ? [`--exclude=${remote}/${ignoredPrefix}*`] : [];
    return [...deleted, ...ignored, `--remotes=${remote}`];
  });
}

/** Returns the remote-tracking refs of the given branches. Skips unknown ones, and those that a remote has deleted. */
export function getRemoteTrackingRefs(
  { checkout, remotes }: HostRemotes,
  branches: readonly (string | null)[],
): string[] {
  const knownBranches = branches.filter(Boolean);
  const names = remotes.flatMap((remote) => knownBranches.map((branch) => `${remote}/${branch}`));
  const existingNames = names.filter((name) => !deletedBranches.get(checkout)?.has(name));
  return existingNames.map((name) => `refs/remotes/${name}`);
}
