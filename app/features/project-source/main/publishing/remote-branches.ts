import { GIT_LIST_MAX_OUTPUT_BYTES, runGit } from '../../../../../base/node/git';

/** A git host's remotes, in one checkout. */
interface HostRemotes {
  checkout: string;
  remotes: readonly string[];
}

/**
 * The branches that git knows and that still existed on a remote when it was last asked, by checkout and remote. Only
 * contains remotes on which branches were deleted.
 */
const existingBranches = new Map<string, ReadonlySet<string>>();
const getKey = (checkout: string, remote: string) => `${checkout}\n${remote}`;

/** Runs a git command that lists refs with this prefix. Returns the latest commit of each branch. */
async function listBranches(checkout: string, refPrefix: string, command: readonly string[]) {
  const output = await runGit(command, checkout, { maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES });
  const commits = new Map<string, string>();
  for (const line of output.split('\n')) {
    const [commit = '', ref = ''] = line.split('\t');
    if (ref) commits.set(ref.slice(refPrefix.length), commit);
  }
  return commits;
}

/** Finds out which of the branches that git knows still exist on a remote, and fetches those that have changed there. */
async function updateBranchesOfRemote(checkout: string, remote: string): Promise<void> {
  const trackingPrefix = `refs/remotes/${remote}/`;
  const listKnown = ['for-each-ref', '--format=%(objectname)%09%(refname)', trackingPrefix];
  const [currentCommits, knownCommits] = await Promise.all([
    listBranches(checkout, 'refs/heads/', ['ls-remote', '--heads', remote]),
    listBranches(checkout, trackingPrefix, listKnown),
  ]);
  // `HEAD` isn't a branch of its own, but refers to the remote's default branch.
  knownCommits.delete('HEAD');
  const existingNames = [...knownCommits.keys()].filter((name) => currentCommits.has(name));
  const key = getKey(checkout, remote);
  if (existingNames.length < knownCommits.size) existingBranches.set(key, new Set(existingNames));
  else existingBranches.delete(key);

  const changedNames = existingNames.filter(
    (name) => currentCommits.get(name) !== knownCommits.get(name),
  );
  if (changedNames.length === 0) return;
  const refspecs = changedNames.map((name) => `+refs/heads/${name}:${trackingPrefix}${name}`);
  const options = ['--quiet', '--no-tags', '--no-recurse-submodules'];
  await runGit(['fetch', ...options, remote, ...refspecs], checkout);
}

/**
 * Asks remotes which branches they have now, because git only remembers those of the last fetch. Ignores errors: if a
 * remote can't be reached, the push that follows fails as well, and explains the reason to the user.
 */
export async function updateRemoteBranches({ checkout, remotes }: HostRemotes): Promise<void> {
  await Promise.allSettled(remotes.map((remote) => updateBranchesOfRemote(checkout, remote)));
}

/** Returns the git arguments that select all commits that the git host is known to have. */
export function createRemoteRefArguments({ checkout, remotes }: HostRemotes): string[] {
  return remotes.flatMap((remote) => {
    const existingNames = existingBranches.get(getKey(checkout, remote));
    if (!existingNames) return `--remotes=${remote}`;
    // Lists the refs one by one, because git is slow if thousands of deleted branches are excluded.
    return Array.from(existingNames, (name) => `refs/remotes/${remote}/${name}`);
  });
}

/** Returns the remote-tracking refs of the given branches. Skips unknown ones, and those that a remote has deleted. */
export function getRemoteTrackingRefs(
  { checkout, remotes }: HostRemotes,
  branches: readonly (string | null)[],
): string[] {
  return remotes.flatMap((remote) => {
    const existingNames = existingBranches.get(getKey(checkout, remote));
    const isKnown = (name: string | null) => name && (!existingNames || existingNames.has(name));
    return branches.filter(isKnown).map((name) => `refs/remotes/${remote}/${name}`);
  });
}
