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
