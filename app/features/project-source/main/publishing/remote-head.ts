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

/**
 * Updates those remote-tracking branches that have changed on the remote, and returns the names of those that no longer
 * exist there. Returns an empty list if the remote can't be reached.
 */
export async function findBranchesDeletedOnRemote(
  checkout: string,
  remote: string,
): Promise<string[]> {
  const list = async (args: readonly string[], prefix: string) => {
    const output = await runGit(args, checkout, { maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES });
    const lines = output.split('\n').filter(Boolean);
    return new Map(
      lines.map((line): [string, string] => {
        const [commit = '', ref = ''] = line.split('\t');
        return [ref.slice(prefix.length), commit];
      }),
    );
  };
  const trackingRefs = `refs/remotes/${remote}/`;
  const format = '--format=%(objectname)%09%(refname)';
  try {
    const [currentBranches, knownBranches] = await Promise.all([
      list(['ls-remote', '--heads', remote], 'refs/heads/'),
      list(['for-each-ref', format, trackingRefs], trackingRefs),
    ]);
    const names = [...knownBranches.keys()];
    const changedNames = names.filter((name) => {
      const commit = currentBranches.get(name);
      return commit !== undefined && commit !== knownBranches.get(name);
    });
    if (changedNames.length > 0) {
      const refspecs = changedNames.map((name) => `+refs/heads/${name}:${trackingRefs}${name}`);
      const fetchOptions = ['--quiet', '--no-tags', '--no-recurse-submodules'];
      // A failure is ignored, because it usually means that another fetch is updating the same branches.
      await runGit(['fetch', ...fetchOptions, remote, ...refspecs], checkout).catch(() => {});
    }
    return names.filter((name) => !currentBranches.has(name));
  } catch {
    // The push that follows fails as well, and explains the reason to the user.
    return [];
  }
}
