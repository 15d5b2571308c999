import { join } from 'node:path';
import {
  getVostrelGitRepositoryPath,
  sameRemote,
} from '../../../../../base/common/vostrel-git-addresses';
import {
  findGitFolder,
  findSettingValue,
  type GitSetting,
  parseGitSettings,
  resolveCommonGitFolder,
  resolvedGitPath,
  returnOnGitError,
  runGit,
} from '../../../../../base/node/git';
import { readFileIfPresent } from '../../../../../base/node/private-file';

/** The connection between a project's checkout and its repository on Vostrel Git. */
export interface ManagedGitConnection {
  remoteUrl: string;
  /** The command with which git gets its credentials; empty if it gets them in another way. */
  credentialHelper: string;
  /**
   * The path of the certificate file for a git server on this computer. Not set for other servers, because their
   * certificates are publicly trusted.
   */
  certificate?: string | null;
}

/** The possible names of the remote, in order of preference. The user may already have remotes with these names. */
const REMOTE_NAMES = ['origin', 'vostrel', 'vostrel-managed'];

export interface CheckoutSetting extends GitSetting {
  /** Whether the setting is in the repository's own settings file. */
  isLocal: boolean;
}

/** Lists all git settings that apply in this folder. */
export async function readCheckoutSettings(
  root: string,
  gitPath = resolvedGitPath,
): Promise<CheckoutSetting[]> {
  const list = ['config', '--list', '--null', '--show-scope'];
  const output = await runGit(list, root, { gitPath, preserveOutput: true });
  // Git prints the scope of each setting before the setting itself.
  const fields = output.split('\0');
  const settings: CheckoutSetting[] = [];
  for (let index = 0; index + 1 < fields.length; index += 2) {
    const isLocal = fields[index] === 'local';
    const [setting] = parseGitSettings(fields[index + 1] ?? '');
    if (setting) settings.push({ isLocal, ...setting });
  }
  return settings;
}

/**
 * Returns the former URL of the project's repository if the URL has changed, otherwise null. It changes if the project
 * is removed and opened again, or if the host gets another address.
 */
export function getFormerRepositoryUrl(
  settings: readonly CheckoutSetting[],
  currentUrl: string,
): string | null {
  const url = findSettingValue(settings, 'vostrel.remoteurl');
  return url && !sameRemote(url, currentUrl) ? url : null;
}

/** Returns the name of the existing remote for Vostrel Git, or otherwise the first free name. */
function chooseRemoteName(settings: readonly CheckoutSetting[], remoteUrl: string): string {
  const former = getFormerRepositoryUrl(settings, remoteUrl);
  const getUrl = (name: string) => findSettingValue(settings, `remote.${name}.url`);
  const isOnVostrelGit = (url: string) => url === former || sameRemote(url, remoteUrl);
  const savedName = findSettingValue(settings, 'vostrel.remote');
  const savedUrl = savedName && getUrl(savedName);
  // Keeps the name even if `origin` has become free, because the user may want to add another `origin`.
  if (savedName && savedUrl && isOnVostrelGit(savedUrl)) return savedName;
  const name = REMOTE_NAMES.find((candidate) => {
    const url = getUrl(candidate);
    return !url || isOnVostrelGit(url);
  });
  if (!name) throw new Error('Choose a free Git remote name for Vostrel Git and retry.');
  return name;
}

/**
 * Returns the git settings for the remote, as keys with all their values. These settings don't affect other remotes.
 */
function managedSettings(
  remote: string,
  { remoteUrl, credentialHelper, certificate }: ManagedGitConnection,
): [key: string, values: string[]][] {
  const { origin, pathname } = new URL(remoteUrl);
  return [
    // Must be written first, because it marks the remote as Vostrel's even if the setup is interrupted.
    ['vostrel.repository', [pathname.replace(/^\/+/, '').replace(/\.git\/?$/, '')]],
    ['vostrel.remote', [remote]],
    ['vostrel.remoteUrl', [remoteUrl]],
    [`remote.${remote}.url`, [remoteUrl]],
    [`remote.${remote}.fetch`, [`+refs/heads/*:refs/remotes/${remote}/*`]],
    [`credential.${remoteUrl}.helper`, helpersOf(credentialHelper)],
    [`credential.${remoteUrl}.useHttpPath`, ['true']],
    [`http.${origin}/.sslVerify`, ['true']],
    // If `certificate` is set, the git server runs on this computer. Git then has to connect without a proxy.
    [`http.${origin}/.sslCAInfo`, certificate ? [certificate] : []],
    [`http.${origin}/.proxy`, certificate ? [''] : []],
    // This setting comes last, because it marks the setup as complete.
    ['vostrel.managed', ['true']],
  ];
}

/** Git lists the section and the name of a setting in lower case. */
const listedKey = (key: string) =>
  key.replace(/^[^.]+|[^.]+$/g, (part) => part.toLocaleLowerCase('en'));

type Git = (...args: string[]) => Promise<string>;

/** Sets a repository setting to the given values, unless it already has them. */
async function setLocally(
  git: Git,
  present: readonly CheckoutSetting[],
  key: string,
  values: readonly string[],
): Promise<void> {
  const currentSettings = present.filter(
    (setting) => setting.isLocal && setting.key === listedKey(key),
  );
  const hasTheseValues =
    currentSettings.length === values.length &&
    currentSettings.every(({ value }, index) => value === values[index]);
  if (hasTheseValues) return;
  const [first, ...others] = values;
  if (first === undefined) await git('config', '--local', '--unset-all', key);
  else await git('config', '--local', '--replace-all', key, first);
  for (const value of others) await git('config', '--local', '--add', key, value);
}

/** Returns the values for git's credential helper setting. The empty value disables the user's own helpers. */
const helpersOf = (credentialHelper: string) => (credentialHelper ? ['', credentialHelper] : ['']);

/**
 * Updates the path of the credential helper if a new version of the application is in another folder. Without this
 * update, the user's own `git pull` would fail until the next backup.
 */
export async function updateCredentialHelperPath(
  root: string,
  credentialHelper: string,
): Promise<void> {
  const gitFolder = findGitFolder(root);
  if (!gitFolder) return;
  const configFile = join(await resolveCommonGitFolder(gitFolder), 'config');
  const text = (await readFileIfPresent(configFile)) ?? '';
  if (!text.includes('[vostrel]')) return;
  // Checks whether the config file already contains this helper. Compares the text between quotation marks, because git
  // escapes the marks in the file.
  const isUpToDate = credentialHelper.split('"').every((part) => text.includes(part));
  if (isUpToDate) return;
  const settings = await readCheckoutSettings(root);
  const url = findSettingValue(settings, 'vostrel.remoteurl');
  if (!url) return;
  const git: Git = (...args) => runGit(args, root);
  await setLocally(git, settings, `credential.${url}.helper`, helpersOf(credentialHelper));
}

/**
 * Adds the remote for a project's repository on Vostrel Git, with its credentials, and returns the remote's name.
 * Writes only settings that have changed.
 */
export async function configureManagedRemote(
  root: string,
  connection: ManagedGitConnection,
  gitPath = resolvedGitPath,
  settings?: readonly CheckoutSetting[],
): Promise<string> {
  const git = (...args: string[]) => runGit(args, root, { gitPath });
  const previousSettings = settings ?? (await readCheckoutSettings(root, gitPath));
  const remote = chooseRemoteName(previousSettings, connection.remoteUrl);
  for (const [key, values] of managedSettings(remote, connection)) {
    await setLocally(git, previousSettings, key, values);
  }
  // If the project now has another repository, removes the credentials for the former one.
  const formerUrl = getFormerRepositoryUrl(previousSettings, connection.remoteUrl);
  if (formerUrl) {
    await git('config', '--remove-section', `credential.${formerUrl}`).catch(() => {});
    // Removes the upstream of the main branch. Otherwise, `git pull` would fail if the new repository doesn't have this
    // branch yet.
    if (findSettingValue(previousSettings, 'branch.main.remote') === remote) {
      await git('config', '--unset-all', 'branch.main.remote');
    }
  }
  return remote;
}

/** Sets the upstream of a branch, so that the user can run `git pull`. Keeps an existing upstream. */
export async function setUpstreamIfMissing(
  git: (args: readonly string[]) => Promise<string>,
  remote: string,
  branch: string,
): Promise<void> {
  const readUpstream = git(['config', '--get', `branch.${branch}.remote`]);
  const currentUpstream = await readUpstream.catch(returnOnGitError(''));
  if (currentUpstream) return;
  await git(['config', `branch.${branch}.merge`, `refs/heads/${branch}`]);
  await git(['config', `branch.${branch}.remote`, remote]);
}

/**
 * Removes a project's remote with its credentials from the checkout. The checkout stays marked as managed, so that
 * backups continue if the project is opened again. The caller must hold the checkout's git lock.
 */
export async function removeVostrelGitRemote(root: string, projectId: string): Promise<void> {
  const settings = (await readCheckoutSettings(root)).filter(({ isLocal }) => isLocal);
  const setting = (name: string) => findSettingValue(settings, name);
  const remote = setting('vostrel.remote');
  const url = setting('vostrel.remoteurl');
  const repositoryPath = `${setting('vostrel.repository')}.git`;
  const isSameProject = repositoryPath === getVostrelGitRepositoryPath(projectId);
  if (!isSameProject || !remote || !url) return;

  const git = (...args: string[]) => runGit(args, root);
  const hasSameUrl = sameRemote(setting(`remote.${remote}.url`) ?? '', url);
  if (hasSameUrl) await git('remote', 'remove', remote);
  for (const section of [`credential.${url}`, `http.${new URL(url).origin}/`]) {
    const hasSection = settings.some(({ key }) => key.startsWith(`${section}.`));
    if (hasSection) await git('config', '--local', '--remove-section', section);
  }
  // Remove these settings last: if the removal is interrupted, they're needed to try again.
  for (const name of ['remoteUrl', 'remote', 'repository']) {
    await git('config', '--local', '--unset-all', `vostrel.${name}`);
  }
}
