import type { RepositoryClient } from 'vostrel-sidecar-runtime/repository/repository-client';
import { getGitHubAddresses } from '../../../../../../base/common/github-addresses';
import type { GitEnvironmentProvider } from '../../../../../../base/node/git/network-environment';
import { describeRunFailure } from '../../../../../../base/node/git/run-command';
import { parseGitHubRepositoryFullName } from '../../../../../../base/node/github-repository-name';
import { runProgram } from '../../../../../../base/node/run-program';
import { findRemoteUrlsOfGitCommand } from './git-command-addresses';
import type { GitHubCommandPurpose, GitHubCredentialSource } from './github-integration';
import {
  addGhCredentialHelper,
  assertSupportedGitHubTransport,
  createCommitAuthorEnvironment,
  createGitEnvironmentWithUserCredentials,
  githubTokenEnvironment,
} from './token-environment';

interface EnvironmentRequest {
  /** The environment to extend, by default that of this process. It isn't modified. */
  base?: NodeJS.ProcessEnv;
  /** The checkout's folder. */
  folder?: string;
  /** By default "write". */
  purpose?: GitHubCommandPurpose;
  repositoryId?: string;
}

interface GhOptions {
  env: NodeJS.ProcessEnv;
  signal?: AbortSignal;
  /** The size limit for each output stream. `gh` is killed if it writes more. */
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

/** Runs the user's `gh` and returns its output. Throws a `GhError` with its error message if it fails. */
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
  // A wrapper script exits with the code 127 if the real program is missing.
  throw new GhError(words, result.reason === 'ENOENT' || result.code === 127);
}

/** Returns the full names of the GitHub repositories at these addresses, without duplicates. */
const parseRepositoryNames = (addresses: readonly string[]): string[] => {
  const names = addresses.map((address) => parseGitHubRepositoryFullName(address));
  return [...new Set(names.filter((name) => name !== null))];
};

export interface GitHubCommands {
  /** Returns the environment variables with which git and `gh` can access the given addresses. */
  githubCommandEnvironment(
    addresses: readonly string[],
    request?: EnvironmentRequest,
  ): Promise<NodeJS.ProcessEnv>;
  /** Returns the environment variables with which a git command can access the remote repositories in its arguments. */
  githubGitCommandEnvironment: GitEnvironmentProvider;
}

/**
 * Returns the repository session for a checkout, or null if its project isn't stored in the given GitHub repository.
 */
type FindRepositorySession = (
  folder: string,
  repository: string,
) => Promise<Pick<RepositoryClient, 'environment'> | null>;

/**
 * Creates the functions that give git and `gh` credentials for GitHub. The credentials are never saved in git's
 * configuration files.
 */
export function createGitHubCommands(
  { commandCredential }: Pick<GitHubCredentialSource, 'commandCredential'>,
  findSession: FindRepositorySession = async () => null,
): GitHubCommands {
  const environmentOfSession = async (folder: string, repository: string) =>
    (await findSession(folder, repository))?.environment(process.env);

  const commands: GitHubCommands = {
    async githubCommandEnvironment(
      addresses,
      { base = process.env, folder, purpose = 'write', repositoryId } = {},
    ) {
      const repositories = parseRepositoryNames(addresses);
      const onlyRepository = repositories.length === 1 ? repositories[0] : undefined;
      if (purpose === 'link' && (!onlyRepository || addresses.length !== 1)) {
        throw new Error('Repository linking requires one explicit GitHub destination.');
      }
      const credential = await commandCredential({
        purpose,
        ...(folder && { cwd: folder }),
        ...(repositoryId && { repositoryId }),
        ...(onlyRepository && { repository: onlyRepository }),
      });
      const { token, managed, identity } = credential;
      if (managed && repositories.length > 1) {
        throw new Error('Run GitHub operations for one repository at a time.');
      }
      if (!token && managed) return createCommitAuthorEnvironment(base, identity);
      if (!token) return createGitEnvironmentWithUserCredentials(base, addresses);
      addresses.forEach(assertSupportedGitHubTransport);
      return githubTokenEnvironment(base, { ...credential, token }, addresses);
    },

    async githubGitCommandEnvironment(args, folder, gitPath) {
      const addresses = await findRemoteUrlsOfGitCommand(args, folder, gitPath, process.env);
      const [repository, ...otherRepositories] = parseRepositoryNames(addresses);
      if (!repository) return process.env;
      if (otherRepositories.length === 0) {
        const sessionEnvironment = await environmentOfSession(folder, repository).catch(() => null);
        if (sessionEnvironment) return sessionEnvironment;
      }
      const purpose = args[0] === 'push' ? 'write' : 'read';
      const env = await commands.githubCommandEnvironment(addresses, { folder, purpose });
      return addGhCredentialHelper(env);
    },
  };
  return commands;
}

/** Returns the arguments that make `gh api` send a request to the configured GitHub host. */
export const getHostnameOptionForGitHubCli = () => [
  '--hostname',
  getGitHubAddresses(process.env).host,
];
