import type { RepositoryClient } from 'vostrel-sidecar-runtime/repository/repository-client';
import { githubAddresses } from '../../../../../../base/common/github-addresses';
import type { NetworkEnvironment } from '../../../../../../base/node/git/network-environment';
import { describeRunFailure } from '../../../../../../base/node/git/run-command';
import { parseGitHubRepositoryFullName } from '../../../../../../base/node/github-repository-name';
import { runProgram } from '../../../../../../base/node/run-program';
import type { GitHubCommandPurpose, GitHubCredentialSource } from './github-integration';
import { addressesOfCommand } from './remote-of-command';
import {
  assertSupportedGitHubTransport,
  githubIdentityEnvironment,
  githubTokenEnvironment,
  ownSignInEnvironment,
  withGhSignIn,
} from './token-environment';

interface EnvironmentRequest {
  /** Absent: the process's own. It is never changed. */
  base?: NodeJS.ProcessEnv;
  /** The checkout. */
  folder?: string;
  /** Absent: "write". */
  purpose?: GitHubCommandPurpose;
  repositoryId?: string;
}

interface GhOptions {
  env: NodeJS.ProcessEnv;
  signal?: AbortSignal;
  /** Of each stream; `gh` is ended when it writes more. */
  maxOutputBytes?: number;
}

export class GhError extends Error {
  override readonly name = 'GhError';

  constructor(
    message: string,
    readonly isMissing: boolean,
  ) {
    super(message);
  }
}

const TIMEOUT_MS = 60_000;
const OUTPUT_BYTES = 1024 * 1024;

/** What the user's `gh` prints, or a `GhError` with its own words. */
export async function runGithubCommand(
  args: readonly string[],
  cwd: string,
  { env, signal, maxOutputBytes = OUTPUT_BYTES }: GhOptions,
): Promise<string> {
  if (env.VOSTREL_GITHUB_IDENTITY_ONLY === '1') {
    throw new Error('Connect a GitHub repository before running this operation.');
  }
  const result = await runProgram('gh', args, {
    cwd,
    env: { ...env, GH_PROMPT_DISABLED: '1', GIT_TERMINAL_PROMPT: '0' },
    signal,
    timeoutMs: TIMEOUT_MS,
    maxOutputBytes,
  });
  if (result.code === 0) return result.stdout.toString().trim();
  const words = result.stderr.trim() || describeRunFailure('gh', result);
  // So ends what only stands in for a program that isn't there.
  throw new GhError(words, result.reason === 'ENOENT' || result.code === 127);
}

const repositoriesAt = (addresses: readonly string[]) => [
  ...new Set(addresses.map((one) => parseGitHubRepositoryFullName(one)).filter((name) => name)),
];

export interface GitHubCommands {
  /** The environment in which git and `gh` reach these addresses. */
  githubCommandEnvironment(
    addresses: readonly string[],
    request?: EnvironmentRequest,
  ): Promise<NodeJS.ProcessEnv>;
  /** The same for one git command, which says itself where it goes. */
  githubGitCommandEnvironment: NetworkEnvironment;
}

/** The session of a checkout whose project is kept in this very repository; null without one. */
type FindRepositorySession = (
  folder: string,
  repository: string,
) => Promise<Pick<RepositoryClient, 'environment'> | null>;

/** Signs commands in on GitHub. No credential is ever written into git's settings. */
export function createGitHubCommands(
  { commandCredential }: Pick<GitHubCredentialSource, 'commandCredential'>,
  findSession: FindRepositorySession = async () => null,
): GitHubCommands {
  /** Whatever is wrong with a session, the other ways to sign in are left. */
  const environmentOfSession = async (folder: string, repository: string) =>
    (await findSession(folder, repository))?.environment(process.env);

  const commands: GitHubCommands = {
    async githubCommandEnvironment(
      addresses,
      { base = process.env, folder, purpose = 'write', repositoryId } = {},
    ) {
      const repositories = repositoriesAt(addresses);
      const [repository] = repositories;
      const isOne = repositories.length === 1;
      if (purpose === 'link' && !(isOne && addresses.length === 1)) {
        throw new Error('Repository linking requires one explicit GitHub destination.');
      }
      const credential = await commandCredential({
        purpose,
        ...(folder && { cwd: folder }),
        ...(repositoryId && { repositoryId }),
        ...(isOne && repository && { repository }),
      });
      const { token, managed, identity } = credential;
      if (managed && repositories.length > 1) {
        throw new Error('Run GitHub operations for one repository at a time.');
      }
      if (!token && managed) return githubIdentityEnvironment(base, identity);
      if (!token) return ownSignInEnvironment(base, addresses);
      addresses.forEach(assertSupportedGitHubTransport);
      return githubTokenEnvironment(base, { ...credential, token }, addresses);
    },

    async githubGitCommandEnvironment(args, folder, gitPath) {
      const addresses = await addressesOfCommand(args, folder, gitPath, process.env);
      const [repository, ...more] = repositoriesAt(addresses);
      if (!repository) return process.env;
      const isOne = more.length === 0;
      const own = isOne && (await environmentOfSession(folder, repository).catch(() => null));
      if (own) return own;
      const purpose = args[0] === 'push' ? 'write' : 'read';
      return withGhSignIn(await commands.githubCommandEnvironment(addresses, { folder, purpose }));
    },
  };
  return commands;
}

/** Where `gh` asks; every one of its commands about an account needs it. */
export const atGitHub = () => ['--hostname', githubAddresses(process.env).host];
