import { sameRemote } from '../../../../../base/common/vostrel-git-addresses';
import { findSettingValue } from '../../../../../base/node/git';
import { readCheckoutSettings } from './managed-remote';

/** Returns whether the checkout has a remote on another computer. Vostrel Git runs on this one. */
export async function hasOtherHost(root: string): Promise<boolean> {
  const settings = await readCheckoutSettings(root);
  const isManaged = findSettingValue(settings, 'vostrel.managed') === 'true';
  const own = (isManaged && findSettingValue(settings, 'vostrel.remoteurl')) || '';
  return settings.some(
    ({ key, value }) => /^remote\..+\.(?:push)?url$/.test(key) && !sameRemote(value, own),
  );
}

/**
 * Returns whether the project's commits can leave this computer, now or as soon as its repository on GitHub is created.
 */
export const leavesComputer = async (
  root: string,
  readProvider: () => Promise<string | null | undefined>,
): Promise<boolean> => (await hasOtherHost(root)) || (await readProvider()) === 'github';
