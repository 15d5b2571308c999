import { sameRemote } from '../../../../../base/common/vostrel-git-addresses';
import { findSettingValue } from '../../../../../base/node/git';
import { readCheckoutSettings } from './managed-remote';

/**
 * Returns whether the checkout has a remote on another computer. Vostrel Git doesn't count, because it runs on this
 * computer.
 */
export async function hasExternalRemote(root: string): Promise<boolean> {
  const settings = await readCheckoutSettings(root);
  const isManaged = findSettingValue(settings, 'vostrel.managed') === 'true';
  const vostrelGitUrl = (isManaged && findSettingValue(settings, 'vostrel.remoteurl')) || '';
  const remoteUrls = settings.filter(({ key }) => /^remote\..+\.(?:push)?url$/.test(key));
  return remoteUrls.some(({ value }) => !sameRemote(value, vostrelGitUrl));
}

/**
 * Returns whether the project's commits can leave this computer, now or as soon as its repository on GitHub is created.
 */
export async function usesExternalGitHost(
  root: string,
  readSourceProvider: () => Promise<string | null | undefined>,
): Promise<boolean> {
  if (await hasExternalRemote(root)) return true;
  const provider = await readSourceProvider();
  return provider === 'github';
}
