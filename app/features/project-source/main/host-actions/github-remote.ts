import { githubAddresses } from '../../../../../base/common/github-addresses';

const { host: GITHUB_HOST } = githubAddresses(process.env);
const OWNER_AND_NAME = /^\/?([\w.-]+\/[\w.-]+?)(?:\.git)?$/;

function pathOnGitHub(remote: string): string | null {
  const short = `git@${GITHUB_HOST}:`;
  if (remote.startsWith(short)) return remote.slice(short.length);
  if (!URL.canParse(remote)) return null;
  const { protocol, username, password, host, search, hash, pathname } = new URL(remote);
  const isSignedIn = { 'https:': username === '', 'ssh:': username === 'git' }[protocol];
  return host === GITHUB_HOST && isSignedIn && !(password || search || hash) ? pathname : null;
}

/** Owner and name of the GitHub repository that a remote leads to, in lower case; null for any other. */
export function githubRepositoryFromRemote(remote: string): string | null {
  const [, found] = OWNER_AND_NAME.exec(pathOnGitHub(remote) ?? '') ?? [];
  return found?.toLowerCase() ?? null;
}
