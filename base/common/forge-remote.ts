/** Where Vostrel Git keeps a project, as the desktop, git and the host itself have to agree on it. */

const PROJECT_ID = /^proj_[0-9a-f]{12}$/;

export const isProjectId = (value: unknown): value is string =>
  typeof value === 'string' && PROJECT_ID.test(value);

/** The project's repository below the host's address; two digits of its id keep folders small. */
export const forgeRepositoryPath = (projectId: string): string =>
  `${projectId.slice('proj_'.length, 'proj_'.length + 2)}/${projectId}.git`;

export const forgeRemoteUrl = (pushBaseUrl: string, projectId: string): string =>
  `${pushBaseUrl.replace(/\/$/, '')}/${forgeRepositoryPath(projectId)}`;

/** Null for an address that carries more than a place, such as a password. */
function placeOf(address: string): URL | null {
  if (!URL.canParse(address)) return null;
  const url = new URL(address);
  return url.username || url.password || url.search || url.hash ? null : url;
}

const withoutLastSlash = (path: string) => path.replace(/\/$/, '');

/** Whether two addresses name one repository; with `exactPath` a last slash makes another one. */
export function sameRemote(left: string, right: string, { exactPath = false } = {}): boolean {
  const [one, other] = [placeOf(left), placeOf(right)];
  if (!one || !other) return false;
  const pathOf = ({ pathname }: URL) => (exactPath ? pathname : withoutLastSlash(pathname));
  return (
    one.protocol === other.protocol && one.host === other.host && pathOf(one) === pathOf(other)
  );
}
