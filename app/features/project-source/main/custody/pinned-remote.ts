import { sameRemote } from '../../../../../base/common/vostrel-git-addresses';
import {
  findSettingValue,
  type GitSetting,
  GitUnanswered,
  runGitCommand,
} from '../../../../../base/node/git';

/** The remote on Vostrel Git that stores a checkout's code. */
export interface PinnedRemote {
  name: string;
  /** The address as it is written in the git settings. */
  url: string;
}

/** Runs git in a checkout that is stored on Vostrel Git, and returns the output. */
export async function managedGit(root: string, args: readonly string[]): Promise<string> {
  const { code, stdout, stderr, spawnError } = await runGitCommand(args, root, {
    env: { ...process.env, GIT_TERMINAL_PROMPT: '0' },
  });
  if (code === 0) return stdout.trim();
  const message = stderr.trim() || 'Managed Git operation failed.';
  throw spawnError ? new GitUnanswered(message) : new Error(message);
}

const isSameUrl = (first: string, second: string) => sameRemote(first, second, { exactPath: true });

/**
 * Returns whether an address belongs to the repository: its path must be the repository's name. If the cloud service
 * has authorized the address, the path only has to end with this name.
 */
function isAddressOfRepository(
  address: string,
  repository: string,
  isAuthorized: boolean,
): boolean {
  const { protocol, pathname } = new URL(address);
  if (protocol !== 'https:') return false;
  const path = pathname.replace(/^\/+/, '').replace(/\.git\/?$/, '');
  return path === repository || (isAuthorized && path.endsWith(`/${repository}`));
}

/**
 * Returns the remote that was recorded when the checkout was connected with Vostrel Git. Throws if the checkout's
 * settings now lead to another repository.
 */
export function findVostrelGitRemote(
  settings: readonly GitSetting[],
  repository: string,
  authorizedUrl?: string,
): PinnedRemote {
  const valuesOf = (key: string) =>
    settings.filter((setting) => setting.key === key).map(({ value }) => value);
  const name = findSettingValue(settings, 'vostrel.remote');
  const recordedUrl = findSettingValue(settings, 'vostrel.remoteurl');
  if (!name || !recordedUrl) throw new Error('The managed checkout has no pinned remote identity.');
  if (authorizedUrl !== undefined && !isSameUrl(authorizedUrl, recordedUrl)) {
    throw new Error('The managed checkout remote differs from the authorized Forge destination.');
  }
  const [url, ...otherUrls] = valuesOf(`remote.${name}.url`);
  const isUnchanged =
    url !== undefined &&
    otherUrls.length === 0 &&
    isSameUrl(url, recordedUrl) &&
    isAddressOfRepository(url, repository, authorizedUrl !== undefined);
  if (isUnchanged) return { name, url };
  throw new Error(
    'The managed checkout remote is missing, ambiguous, or points to a different repository.',
  );
}
