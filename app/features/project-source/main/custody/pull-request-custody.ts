import { sameRemote } from '../../../../../base/common/vostrel-git-addresses';
import {
  findSettingValue,
  parseGitSettings,
  returnOnGitError,
  runGit,
} from '../../../../../base/node/git';
import {
  findOriginAddress,
  parseGitHubRepositoryFullName,
  readGitHubOrigin,
} from '../../../../../base/node/github-repository-name';

/**
 * The host of a checkout's pull requests. It is "vostrel" also for a repository without a remote, which has no other
 * host.
 */
type PullRequestHost = 'vostrel' | 'github' | 'elsewhere';

const SETTING_NAMES =
  '^(vostrel\\.(managed|remoteurl)|remote\\.origin\\.url|url\\..*\\.insteadof)$';

export async function findPullRequestCustody(checkout: string): Promise<PullRequestHost> {
  const read = ['config', '--null', '--get-regexp', SETTING_NAMES];
  const listing = await runGit(read, checkout, { preserveOutput: true }).catch(
    returnOnGitError(''),
  );
  const settings = parseGitSettings(listing);
  const setting = (key: string) => findSettingValue(settings, key);
  const origin = setting('remote.origin.url');
  const own = setting('vostrel.remoteurl');
  // The origin may still be missing while the checkout is being connected with Vostrel Git, or if that was interrupted.
  if (!origin || (own && sameRemote(origin, own))) return 'vostrel';
  const address = await findOriginAddress(
    settings,
    async () => (await readGitHubOrigin(checkout)).url,
  );
  if (!parseGitHubRepositoryFullName(address)) return 'elsewhere';
  return own && setting('vostrel.managed') === 'true' ? 'vostrel' : 'github';
}
