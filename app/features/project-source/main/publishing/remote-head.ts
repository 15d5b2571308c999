import type { GitRunner } from './legacy-hooks';

/** The commit that a branch has on a remote; empty while it isn't there. */
export async function readRemoteHead(
  git: GitRunner,
  remote: string,
  branch: string,
): Promise<string> {
  const ref = `refs/heads/${branch}`;
  const listed = await git(['ls-remote', '--heads', remote, ref]);
  // Git also lists longer names that end alike.
  const [head = '', name, ...more] = listed.trim().split(/\s+/);
  return name === ref && more.length === 0 ? head : '';
}
