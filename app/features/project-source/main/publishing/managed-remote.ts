import { join } from 'node:path';
import { forgeRepositoryPath, sameRemote } from '../../../../../base/common/forge-remote';
import {
  commonGitFolderOf,
  findSettingValue,
  type GitSetting,
  gitFolderOf,
  parseGitSettings,
  resolvedGitPath,
  returnOnGitError,
  runGit,
} from '../../../../../base/node/git';
import { readFileIfPresent } from '../../../../../base/node/private-file';

/** How a project's checkout reaches its repository on Vostrel Git. */
export interface ManagedGitConnection {
  remoteUrl: string;
  /** What git runs to sign in; empty when something else signs it in. */
  credentialHelper: string;
  /** The file with the host's own certificate, for a host on this computer. */
  certificate?: string | null;
}

/** In order of preference: the user may have a remote already. */
const REMOTE_NAMES = ['origin', 'vostrel', 'vostrel-managed'];

export interface CheckoutSetting extends GitSetting {
  /** It stands in the repository's own file. */
  isLocal: boolean;
}

/** All settings that git finds in this folder, each as it lists them. */
export async function readCheckoutSettings(
  root: string,
  gitPath = resolvedGitPath,
): Promise<CheckoutSetting[]> {
  const list = ['config', '--list', '--null', '--show-scope'];
  const parts = (await runGit(list, root, { gitPath, preserveOutput: true })).split('\0');
  return parts.flatMap((part, place) => {
    const [setting] = place % 2 === 0 ? parseGitSettings(parts[place + 1] ?? '') : [];
    return setting ? [{ isLocal: part === 'local', ...setting }] : [];
  });
}

/** The repository that the checkout had before: its project was removed, or the host has moved. */
export function formerUrl(settings: readonly CheckoutSetting[], remoteUrl: string): string | null {
  const url = findSettingValue(settings, 'vostrel.remoteurl');
  return url && !sameRemote(url, remoteUrl) ? url : null;
}

function chooseRemoteName(settings: readonly CheckoutSetting[], remoteUrl: string): string {
  const former = formerUrl(settings, remoteUrl);
  const isFree = (name: string) => {
    const url = findSettingValue(settings, `remote.${name}.url`);
    return !url || url === former || sameRemote(url, remoteUrl);
  };
  const name = REMOTE_NAMES.find(isFree);
  if (!name) throw new Error('Choose a free Git remote name for Vostrel Git and retry.');
  return name;
}

/** Each setting with all its values; none of them concerns any other host. */
function managedSettings(
  remote: string,
  { remoteUrl, credentialHelper, certificate }: ManagedGitConnection,
): [key: string, values: string[]][] {
  const { origin, pathname } = new URL(remoteUrl);
  return [
    // First: a remote of which it isn't known whose it is would be the user's own.
    ['vostrel.repository', [pathname.replace(/^\/+/, '').replace(/\.git\/?$/, '')]],
    ['vostrel.remote', [remote]],
    ['vostrel.remoteUrl', [remoteUrl]],
    [`remote.${remote}.url`, [remoteUrl]],
    [`remote.${remote}.fetch`, [`+refs/heads/*:refs/remotes/${remote}/*`]],
    [`credential.${remoteUrl}.helper`, helpersOf(credentialHelper)],
    [`credential.${remoteUrl}.useHttpPath`, ['true']],
    [`http.${origin}/.sslVerify`, ['true']],
    // No proxy reaches this computer for itself.
    [`http.${origin}/.sslCAInfo`, certificate ? [certificate] : []],
    [`http.${origin}/.proxy`, certificate ? [''] : []],
    // Last: then all else is there.
    ['vostrel.managed', ['true']],
  ];
}

/** As git lists it: only what stands between the first and the last dot keeps its letters. */
const listedKey = (key: string) =>
  key.replace(/^[^.]+|[^.]+$/g, (part) => part.toLocaleLowerCase('en'));

type Git = (...args: string[]) => Promise<string>;

/** Leaves alone what is right already. */
async function setLocally(
  git: Git,
  present: readonly CheckoutSetting[],
  key: string,
  values: readonly string[],
): Promise<void> {
  const found = present.filter((one) => one.isLocal && one.key === listedKey(key));
  const isRight =
    found.length === values.length && found.every(({ value }, place) => value === values[place]);
  if (isRight) return;
  const [first, ...others] = values;
  if (first === undefined) await git('config', '--local', '--unset-all', key);
  else await git('config', '--local', '--replace-all', key, first);
  for (const value of others) await git('config', '--local', '--add', key, value);
}

/** The empty one keeps the user's own helpers out. */
const helpersOf = (credentialHelper: string) => (credentialHelper ? ['', credentialHelper] : ['']);

/**
 * Git starts the helper by its path, which is gone where a new version lies in another folder: the user's own
 * `git pull` would fail until the project is backed up again.
 */
export async function renewCredentialHelper(root: string, credentialHelper: string): Promise<void> {
  const gitFolder = gitFolderOf(root);
  const config = gitFolder && join(await commonGitFolderOf(gitFolder), 'config');
  const text = (config && (await readFileIfPresent(config))) || '';
  // Git writes it down as it is, but for its quotation marks.
  const isRight = credentialHelper.split('"').every((part) => text.includes(part));
  if (isRight || !text.includes('[vostrel]')) return;
  const settings = await readCheckoutSettings(root);
  const url = findSettingValue(settings, 'vostrel.remoteurl');
  if (!url) return;
  const git: Git = (...args) => runGit(args, root);
  await setLocally(git, settings, `credential.${url}.helper`, helpersOf(credentialHelper));
}

/**
 * Makes the checkout know its repository on Vostrel Git, and how to sign in there. Settings that are
 * right already are left alone. Answers the remote's name.
 */
export async function configureManagedRemote(
  root: string,
  connection: ManagedGitConnection,
  gitPath = resolvedGitPath,
  settings?: readonly CheckoutSetting[],
): Promise<string> {
  const git = (...args: string[]) => runGit(args, root, { gitPath });
  const present = settings ?? (await readCheckoutSettings(root, gitPath));
  const remote = chooseRemoteName(present, connection.remoteUrl);
  for (const [key, values] of managedSettings(remote, connection)) {
    await setLocally(git, present, key, values);
  }
  const former = formerUrl(present, connection.remoteUrl);
  if (former) {
    await git('config', '--remove-section', `credential.${former}`).catch(() => {});
    // The next repository may have no main yet, which the user's own `git pull` would ask for.
    if (findSettingValue(present, 'branch.main.remote') === remote) {
      await git('config', '--unset-all', 'branch.main.remote');
    }
  }
  return remote;
}

/** Lets the user's own `git pull` bring in what is merged, unless he has set the branch up himself. */
export async function followRemote(
  git: (args: readonly string[]) => Promise<string>,
  remote: string,
  branch: string,
): Promise<void> {
  if (await git(['config', '--get', `branch.${branch}.remote`]).catch(returnOnGitError(''))) return;
  await git(['config', `branch.${branch}.merge`, `refs/heads/${branch}`]);
  await git(['config', `branch.${branch}.remote`, remote]);
}

/**
 * Takes the address, the certificate and the sign-in of a project's repository out of its checkout,
 * which stays one that is backed up when it is opened again. The caller holds its git lock.
 */
export async function releaseManagedRemote(root: string, projectId: string): Promise<void> {
  const settings = (await readCheckoutSettings(root)).filter(({ isLocal }) => isLocal);
  const setting = (name: string) => findSettingValue(settings, name);
  const [remote, url] = [setting('vostrel.remote'), setting('vostrel.remoteurl')];
  // The folder may be another project's by now.
  const isOurs = `${setting('vostrel.repository')}.git` === forgeRepositoryPath(projectId);
  if (!isOurs || !remote || !url) return;
  const git = (...args: string[]) => runGit(args, root);
  const has = (section: string) => settings.some(({ key }) => key.startsWith(`${section}.`));
  if (sameRemote(setting(`remote.${remote}.url`) ?? '', url)) await git('remote', 'remove', remote);
  for (const section of [`credential.${url}`, `http.${new URL(url).origin}/`]) {
    if (has(section)) await git('config', '--local', '--remove-section', section);
  }
  // Last: until then they tell whose the others are.
  for (const name of ['remoteUrl', 'remote', 'repository']) {
    await git('config', '--local', '--unset-all', `vostrel.${name}`);
  }
}
