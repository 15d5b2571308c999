import { withDeadline } from '../../../../../base/common/deadline';
import { GIT_LIST_MAX_OUTPUT_BYTES, runGit } from '../../../../../base/node/git';

/** A git host's remotes, in one checkout. */
interface HostRemotes {
  checkout: string;
  remotes: readonly string[];
}

/** The time that a remote has to list its branches, and again to send new commits. A push waits for both. */
const REMOTE_TIMEOUT_MS = 10_000;

/**
 * The branches that git knows, but that may no longer exist on a remote, by checkout and remote. Each branch is mapped
 * to its last known commit. If git knows another commit by now, the branch has been pushed or fetched since, and exists.
 */
const missingBranches = new Map<string, ReadonlyMap<string, string>>();
const getKey = (checkout: string, remote: string) => `${checkout}\n${remote}`;

/** Runs a git command that lists refs with this prefix. Returns the latest commit of each branch. */
async function listBranches(
  checkout: string,
  refPrefix: string,
  command: readonly string[],
  timeoutMs?: number,
) {
  const options = { maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES, timeoutMs };
  const output = await runGit(command, checkout, options);
  const commits = new Map<string, string>();
  for (const line of output.split('\n')) {
    const [commit = '', ref = ''] = line.split('\t');
    if (ref) commits.set(ref.slice(refPrefix.length), commit);
  }
  return commits;
}

/** Returns the last known commits of a remote's branches, including branches that no longer exist there. */
async function listKnownBranches(checkout: string, remote: string) {
  const prefix = `refs/remotes/${remote}/`;
  const list = ['for-each-ref', '--format=%(objectname)%09%(refname)', prefix];
  const commits = await listBranches(checkout, prefix, list);
  // `HEAD` isn't a branch of its own, but refers to the remote's default branch.
  commits.delete('HEAD');
  return commits;
}

interface UpdateOptions {
  /** Returns the project's main branch. Only called if a remote doesn't answer in time. */
  findMainBranch: () => Promise<string | null>;
  timeoutMs?: number;
}

/** Finds out which of the branches that git knows still exist on a remote, and fetches those that have changed there. */
async function updateBranchesOfRemote(
  checkout: string,
  remote: string,
  { findMainBranch, timeoutMs = REMOTE_TIMEOUT_MS }: UpdateOptions,
): Promise<void> {
  const knownCommits = await listKnownBranches(checkout, remote);
  const setMissing = (isMissing: (name: string, commit: string) => boolean) => {
    const missing = [...knownCommits].filter(([name, commit]) => isMissing(name, commit));
    missingBranches.set(getKey(checkout, remote), new Map(missing));
  };
  // If the remote doesn't answer, the push may still succeed. To ask the user about too many commits rather than too few,
  // only the main branch and branches that are known to be unchanged then count as existing.
  const setUnconfirmedAsMissing = async (currentCommits: ReadonlyMap<string, string>) => {
    const mainBranch = await findMainBranch();
    setMissing((name, commit) => name !== mainBranch && currentCommits.get(name) !== commit);
  };

  const list = ['ls-remote', '--heads', remote];
  const listing = listBranches(checkout, 'refs/heads/', list, timeoutMs);
  const currentCommits = await listing.catch(() => null);
  if (!currentCommits) return setUnconfirmedAsMissing(new Map());
  setMissing((name) => !currentCommits.has(name));

  const changedNames = [...knownCommits].flatMap(([name, commit]) =>
    currentCommits.has(name) && currentCommits.get(name) !== commit ? name : [],
  );
  if (changedNames.length === 0) return;
  const refspecs = changedNames.map((name) => `+refs/heads/${name}:refs/remotes/${remote}/${name}`);
  const options = ['--quiet', '--no-tags', '--no-recurse-submodules'];
  const fetching = runGit(['fetch', ...options, remote, ...refspecs], checkout);
  // After the time limit, the fetch continues, so that the next push doesn't have to start it again.
  await withDeadline(() => fetching, timeoutMs, 'The remote is slow.').catch(() =>
    setUnconfirmedAsMissing(currentCommits),
  );
}

/**
 * Asks remotes which branches they have now, because git only remembers those of the last fetch. Ignores errors, because
 * the push that follows explains them to the user.
 */
export async function updateRemoteBranches(
  { checkout, remotes }: HostRemotes,
  options: UpdateOptions,
): Promise<void> {
  const updates = remotes.map((remote) => updateBranchesOfRemote(checkout, remote, options));
  await Promise.allSettled(updates);
}

/** Lists the known branches that still exist on a remote, and those that no longer do. */
async function listBranchesByExistence(checkout: string, remote: string) {
  const missingCommits = missingBranches.get(getKey(checkout, remote));
  const existing: string[] = [];
  const missing: string[] = [];
  for (const [name, commit] of await listKnownBranches(checkout, remote)) {
    (missingCommits?.get(name) === commit ? missing : existing).push(name);
  }
  return { existing, missing };
}

/** Returns the git arguments that select all commits that the git host is known to have. */
export async function createRemoteRefArguments({
  checkout,
  remotes,
}: HostRemotes): Promise<string[]> {
  const refArguments = remotes.map(async (remote) => {
    const allRefs = `--remotes=${remote}`;
    if (!missingBranches.get(getKey(checkout, remote))?.size) return [allRefs];
    const { existing, missing } = await listBranchesByExistence(checkout, remote);
    // Uses the shorter list, because Windows limits the length of a command. `HEAD` may refer to a missing branch.
    return missing.length < existing.length
      ? [...['HEAD', ...missing].map((name) => `--exclude=${remote}/${name}`), allRefs]
      : existing.map((name) => `refs/remotes/${remote}/${name}`);
  });
  return (await Promise.all(refArguments)).flat();
}

/** Returns the remote-tracking refs of the given branches. Skips unknown ones, and those that a remote has deleted. */
export async function getRemoteTrackingRefs(
  { checkout, remotes }: HostRemotes,
  branches: readonly (string | null)[],
): Promise<string[]> {
  const refs = remotes.map(async (remote) => {
    const { existing } = await listBranchesByExistence(checkout, remote);
    const isKnown = (name: string | null) => name && existing.includes(name);
    return branches.filter(isKnown).map((name) => `refs/remotes/${remote}/${name}`);
  });
  return (await Promise.all(refs)).flat();
}
