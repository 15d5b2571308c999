import { githubAddresses } from '../../../../../base/common/github-addresses';
import { canonicalFolder } from '../../../../../base/node/canonical-path';
import {
  branchNameOf,
  type CommandResult,
  findSettingValue,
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
  /** The GitHub account that is connected to Vostrel, if there is one. */
  getGitHubAppIdentity?: () => Promise<{ login: string } | null>;
}

const probeEnvironment = (): NodeJS.ProcessEnv => ({
  ...isolatedFromInheritedRepository(),
  GIT_TERMINAL_PROMPT: '0',
  GH_PROMPT_DISABLED: '1',
  GH_HOST: githubAddresses(process.env).host,
});

const answerOf = ({ code, stdout }: CommandResult) => (code === 0 ? stdout.trim() : null);

type Run = (program: string, ...args: string[]) => Promise<CommandResult>;

/** Who is signed in to GitHub, with the app or with the user's own `gh`. */
async function probeGitHub(run: Run, { getGitHubAppIdentity }: CustodyProbeFacts) {
  const app = (await getGitHubAppIdentity?.()) ?? null;
  if (app) return { hasApp: true, ghAccount: app.login };
  const { host } = githubAddresses(process.env);
  // Its own word for who is signed in depends on its version.
  const answer = await run('gh', 'api', '--hostname', host, 'user', '--jq', '.login');
  return { hasApp: false, ghAccount: answerOf(answer) || null };
}

/** Looks at a folder, and changes nothing. */
export async function gatherCustodyProbe(
  path: string,
  facts: CustodyProbeFacts = {},
): Promise<CustodyProbe> {
  const folder = canonicalFolder(path);
  const env = probeEnvironment();
  const run: Run = (program, ...args) => runCommand(program, args, folder, { env });
  const git = (...args: string[]) => run(resolvedGitPath, ...args);
  const [listing, state] = await Promise.all([
    git('config', '--list', '--null'),
    // Before the first commit git answers with its folder, and then fails.
    git('rev-parse', '--git-dir', 'HEAD', '--symbolic-full-name', 'HEAD'),
  ]);
  const settings = listing.code === 0 ? parseGitSettings(listing.stdout) : [];
  const setting = (name: string) => findSettingValue(settings, name) || null;

  const [gitDir = null, ...told] = state.stdout.split('\n').filter(Boolean);
  const [head = null, ref = ''] = state.code === 0 ? told : [];
  const branch = ref.startsWith('refs/heads/') ? branchNameOf(ref) : null;
  const isPlainFolder =
    state.code === 128 &&
    state.stderr.startsWith('fatal: not a git repository') &&
    !hasGitEntry(folder);
  const originRemoteUrl = setting('remote.origin.url');
  const origin = await findOriginAddress(
    settings,
    async () => answerOf(await git('remote', 'get-url', 'origin')) ?? '',
  );
  const existingGitHubRepo = parseGitHubRepositoryFullName(origin);
  // That it is managed is written last: a first backup may be at it, or have been cut short.
  const isManagedCheckout =
    setting('vostrel.managed') === 'true' || setting('vostrel.repository') !== null;
  const { sourceProvider = 'github' } = facts;
  const hasNoOwnHistory = !head || head === setting('vostrel.starterbaseline');
  const isElsewhere = originRemoteUrl !== null && !existingGitHubRepo;
  const mayBeOnGitHub =
    sourceProvider === 'github' ||
    existingGitHubRepo !== null ||
    (gitDir !== null && !isManagedCheckout && !hasNoOwnHistory);
  // Each chat that opens asks for this: GitHub is asked only where its answer counts.
  const { hasApp, ghAccount } =
    mayBeOnGitHub && !isElsewhere
      ? await probeGitHub(run, facts)
      : { hasApp: false, ghAccount: null };
  return {
    ghAccount,
    gitIdentityConfigured: hasApp || Boolean(setting('user.name') && setting('user.email')),
    gitDir,
    repositoryUnreadable: listing.spawnError !== undefined || (gitDir === null && !isPlainFolder),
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
