/**
 * The addresses of projects on Vostrel Git. The application, git and the git host must all write them in the same way.
 */

const PROJECT_ID = /^proj_[0-9a-f]{12}$/;

export const isProjectId = (value: unknown): value is string =>
  typeof value === 'string' && PROJECT_ID.test(value);

/**
 * Returns the path of a project's repository on the git server. It begins with two digits of the project's ID, so that
 * no folder contains too many repositories.
 */
export const getVostrelGitRepositoryPath = (projectId: string): string =>
  `${projectId.slice('proj_'.length, 'proj_'.length + 2)}/${projectId}.git`;

export const forgeRemoteUrl = (pushBaseUrl: string, projectId: string): string =>
  `${pushBaseUrl.replace(/\/$/, '')}/${getVostrelGitRepositoryPath(projectId)}`;

/**
 * Parses an address. Returns null if it is invalid, or if it contains a user name, a password, a query or a fragment.
 */
function parseLocation(address: string): URL | null {
  if (!URL.canParse(address)) return null;
  const url = new URL(address);
  return url.username || url.password || url.search || url.hash ? null : url;
}

const withoutLastSlash = (path: string) => path.replace(/\/$/, '');

/**
 * Returns whether two addresses belong to the same repository. With `exactPath`, they differ if only one ends with a
 * slash.
 */
export function sameRemote(left: string, right: string, { exactPath = false } = {}): boolean {
  const [leftUrl, rightUrl] = [parseLocation(left), parseLocation(right)];
  if (!leftUrl || !rightUrl) return false;
  const pathOf = ({ pathname }: URL) => (exactPath ? pathname : withoutLastSlash(pathname));
  return (
    leftUrl.protocol === rightUrl.protocol &&
    leftUrl.host === rightUrl.host &&
    pathOf(leftUrl) === pathOf(rightUrl)
  );
}
