import type { GitRunner } from './legacy-hooks';

/** The commits that branches have on a remote; empty where one isn't there. */
export async function readRemoteHeads(
  git: GitRunner,
  remote: string,
  branches: readonly string[],
): Promise<string[]> {
  const refs = branches.map((branch) => `refs/heads/${branch}`);
  const listed = (await git(['ls-remote', '--heads', remote, ...refs])).split('\n');
  // Git also lists longer names that end alike.
  return refs.map((ref) => listed.find((line) => line.endsWith(`\t${ref}`))?.split('\t')[0] ?? '');
}

export async function readRemoteHead(
  git: GitRunner,
  remote: string,
  branch: string,
): Promise<string> {
  const [head = ''] = await readRemoteHeads(git, remote, [branch]);
  return head;
}
