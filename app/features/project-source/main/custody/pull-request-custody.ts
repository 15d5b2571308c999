import { sameRemote } from '../../../../../base/common/forge-remote';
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
 * Who keeps a checkout's pull requests: Vostrel also where a repository has no remote, and so no
 * other place for them.
 */
type PullRequestCustody = 'vostrel' | 'github' | 'elsewhere';

const FACTS = '^(vostrel\\.(managed|remoteurl)|remote\\.origin\\.url|url\\..*\\.insteadof)$';

export async function findPullRequestCustody(checkout: string): Promise<PullRequestCustody> {
  const read = ['config', '--null', '--get-regexp', FACTS];
  const listing = await runGit(read, checkout, { preserveOutput: true }).catch(
    returnOnGitError(''),
  );
  const settings = parseGitSettings(listing);
  const setting = (key: string) => findSettingValue(settings, key);
  const origin = setting('remote.origin.url');
  const own = setting('vostrel.remoteurl');
  // Also while the checkout is still being set up, or when that was cut off.
  if (!origin || (own && sameRemote(origin, own))) return 'vostrel';
  const address = await findOriginAddress(
    settings,
    async () => (await readGitHubOrigin(checkout)).url,
  );
  if (!parseGitHubRepositoryFullName(address)) return 'elsewhere';
  return own && setting('vostrel.managed') === 'true' ? 'vostrel' : 'github';
}
