import { getGitHubAddresses } from '../../../../../base/common/github-addresses';
import { getCanonicalFolder } from '../../../../../base/node/canonical-path';
import {
  type CommandResult,
  findSettingValue,
  getBranchName,
  hasGitEntry,
  isolatedFromInheritedRepository,
  parseGitSettings,
  resolvedGitPath,
  runCommand,
} from '../../../../../base/node/git';
import {
  findOriginAddress,
  parseGitHubRepositoryFullName,
} from '../../../../../base/node/github-repository-name';
import type { SourceStorageProvider } from '../../contract/custody';
import { type CustodyProbe, suggestedRepositoryName } from './custody-route';

export interface CustodyProbeFacts {
  custodyDeclined?: boolean;
  managedCustodyAvailable?: boolean;
  sourceProvider?: SourceStorageProvider;
  /** Returns the GitHub account that is connected through the GitHub App, or null. */
  getGitHubAppIdentity?: () => Promise<{ login: string } | null>;
}

const probeEnvironment = (): NodeJS.ProcessEnv => ({
  ...isolatedFromInheritedRepository(),
  GIT_TERMINAL_PROMPT: '0',
  GH_PROMPT_DISABLED: '1',
  GH_HOST: getGitHubAddresses(process.env).host,
});

const outputOf = ({ code, stdout }: CommandResult) => (code === 0 ? stdout.trim() : null);

type Run = (program: string, ...args: string[]) => Promise<CommandResult>;

/**
 * Finds the GitHub account that is connected through the GitHub App. If there is none, finds the account that is signed
 * in to the user's own `gh`.
 */
async function probeGitHub(run: Run, { getGitHubAppIdentity }: CustodyProbeFacts) {
  const app = (await getGitHubAppIdentity?.()) ?? null;
  if (app) return { hasApp: true, ghAccount: app.login };
  const { host } = getGitHubAddresses(process.env);
  // Asks GitHub's API, because the output of `gh auth status` depends on the version of `gh`.
  const answer = await run('gh', 'api', '--hostname', host, 'user', '--jq', '.login');
  return { hasApp: false, ghAccount: outputOf(answer) || null };
}

/** Collects the facts by which `decideCustodyRoute` decides where a folder's code is stored. Changes nothing. */
export async function gatherCustodyProbe(
  path: string,
  facts: CustodyProbeFacts = {},
): Promise<CustodyProbe> {
  const folder = getCanonicalFolder(path);
  const env = probeEnvironment();
  const run: Run = (program, ...args) => runCommand(program, args, folder, { env });
  const git = (...args: string[]) => run(resolvedGitPath, ...args);
  const [configList, revision] = await Promise.all([
    git('config', '--list', '--null'),
    // Before the first commit, this command fails, but still prints the git folder.
    git('rev-parse', '--git-dir', 'HEAD', '--symbolic-full-name', 'HEAD'),
  ]);
  const settings = configList.code === 0 ? parseGitSettings(configList.stdout) : [];
  const setting = (name: string) => findSettingValue(settings, name) || null;

  const [gitDir = null, ...headLines] = revision.stdout.split('\n').filter(Boolean);
  const [head = null, ref = ''] = revision.code === 0 ? headLines : [];
  const branch = ref.startsWith('refs/heads/') ? getBranchName(ref) : null;
  const isPlainFolder =
    revision.code === 128 &&
    revision.stderr.startsWith('fatal: not a git repository') &&
    !hasGitEntry(folder);
  const originRemoteUrl = setting('remote.origin.url');
  const origin = await findOriginAddress(
    settings,
    async () => outputOf(await git('remote', 'get-url', 'origin')) ?? '',
  );
  const existingGitHubRepo = parseGitHubRepositoryFullName(origin);
  // Also check `vostrel.repository`, because `vostrel.managed` isn't set until the first backup.
  const isManagedCheckout =
    setting('vostrel.managed') === 'true' || setting('vostrel.repository') !== null;
  const { sourceProvider = 'github' } = facts;
  const hasNoOwnHistory = !head || head === setting('vostrel.starterbaseline');
  const isElsewhere = originRemoteUrl !== null && !existingGitHubRepo;
  const mayBeOnGitHub =
    sourceProvider === 'github' ||
    existingGitHubRepo !== null ||
    (gitDir !== null && !isManagedCheckout && !hasNoOwnHistory);
  // Asks GitHub only if the decision depends on it, because this function runs each time a chat is opened.
  const { hasApp, ghAccount } =
    mayBeOnGitHub && !isElsewhere
      ? await probeGitHub(run, facts)
      : { hasApp: false, ghAccount: null };
  return {
    ghAccount,
    gitIdentityConfigured: hasApp || Boolean(setting('user.name') && setting('user.email')),
    gitDir,
    repositoryUnreadable:
      configList.spawnError !== undefined || (gitDir === null && !isPlainFolder),
    originRemoteUrl,
    existingGitHubRepo,
    isManagedCheckout,
    hasNoOwnHistory,
    pushEligible: Boolean(head && branch),
    pushBranch: branch,
    suggestedName: suggestedRepositoryName(folder),
    managedCustodyAvailable: facts.managedCustodyAvailable ?? false,
    sourceProvider,
    custodyDeclined: facts.custodyDeclined ?? false,
  };
}
