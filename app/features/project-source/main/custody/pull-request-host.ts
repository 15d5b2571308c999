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

/** The host of a checkout's pull requests. A repository without an origin counts as “vostrel”. */
type PullRequestHost = 'vostrel' | 'github' | 'elsewhere';

const SETTING_NAMES =
  '^(vostrel\\.(managed|remoteurl)|remote\\.origin\\.url|url\\..*\\.insteadof)$';

/** Determines from a checkout's git settings which host has its pull requests. */
export async function findPullRequestHost(checkout: string): Promise<PullRequestHost> {
  const read = ['config', '--null', '--get-regexp', SETTING_NAMES];
  const listing = await runGit(read, checkout, { preserveOutput: true }).catch(
    returnOnGitError(''),
  );
  const settings = parseGitSettings(listing);
  const setting = (key: string) => findSettingValue(settings, key);
  const origin = setting('remote.origin.url');
  const vostrelGitUrl = setting('vostrel.remoteurl');
  // The origin may be missing while the checkout is being connected to Vostrel Git.
  if (!origin || (vostrelGitUrl && sameRemote(origin, vostrelGitUrl))) return 'vostrel';
  const address = await findOriginAddress(
    settings,
    async () => (await readGitHubOrigin(checkout)).url,
  );
  if (!parseGitHubRepositoryFullName(address)) return 'elsewhere';
  // If a project is stored on Vostrel Git, its pull requests are there too, even if its origin is on GitHub.
  const isManaged = vostrelGitUrl && setting('vostrel.managed') === 'true';
  return isManaged ? 'vostrel' : 'github';
}
