/*
 * Finds out whether a GitHub repository can be read, and with which identity, before anything is
 * downloaded. A given token decides the result alone. Otherwise git must run, an environment with
 * the credential is prepared, and the repository is looked up either with the app credential in
 * that environment or through `gh`. Each step turns its own errors into a failure, so that the
 * user learns which requirement is missing.
 */
import { getGitHubAddresses } from '../../../../../base/common/github-addresses';
import { getErrorMessage } from '../../../../../base/common/message-of';
import { normalizeSharedProjectRepositoryFullName } from '../../../../../base/common/repository-name';
import { resolvedGitPath } from '../../../../../base/node/git';
import type { GitHubRepositoryIdentity } from '../../contract/checkouts';
import { type GitHubConnection, hasGitHubAppCredential } from './github-connection';
import {
  GithubIdentityError,
  getRepositoryApiPath,
  lookupGithubRepositoryIdentity,
  managedGithubCheckoutIdentity,
  repositoryIdentityFromGithubApi,
} from './github-identity';
import { runTool } from './run-tool';
import {
  classifyAccessError,
  createSharedCheckoutFailure,
  joinErrorDetails,
  type KnownFailure,
  type SharedCheckoutFailure,
  sharedCheckoutFailure,
} from './shared-checkout-failure';

/**
 * Applies to each command, not to the whole check. The path through `gh` can run five commands in
 * a row, so it may take much longer than 15 seconds.
 */
export const COMMAND_TIMEOUT_MS = 15_000;
/**
 * 4 MiB, which is 4,194,304 bytes.
 */
export const MAX_COMMAND_OUTPUT = 4 * 1024 * 1024;

export interface SharedRepositoryAccess {
  success: true;
  repository_full_name: string;
  repository: GitHubRepositoryIdentity;
}

export interface AccessOptions {
  cwd: string;
  /** A token that can read the repository. If set, no other credential is tried. */
  githubToken?: string | null;
  /**
   * Supplies the credential for git and `gh` if no token is given.
   */
  github?: GitHubConnection;
}

export const createInvalidRepositoryFailure = () =>
  sharedCheckoutFailure(
    'invalid_repository',
    'This project is not connected to a valid GitHub repository. Ask the project owner to reconnect it, then try again.',
  );

const createAccessResult = (repository: GitHubRepositoryIdentity): SharedRepositoryAccess => ({
  success: true,
  repository_full_name: repository.repository_full_name,
  repository,
});

/**
 * The record type requires a code for each kind, so a new kind doesn't compile until it is added
 * here.
 */
const CODES: Record<GithubIdentityError['kind'], string> = {
  auth: 'github_auth_required',
  rate_limit: 'github_rate_limited',
  network: 'github_network_unavailable',
  access: 'github_repository_inaccessible',
  invalid: 'github_repository_inaccessible',
};

/**
 * Uses neither git nor `gh`, so it works on a computer that has neither.
 */
async function checkWithToken(fullName: string, token: string) {
  try {
    return createAccessResult(await lookupGithubRepositoryIdentity(fullName, token));
  } catch (error) {
    // An error of another type is treated as a network failure, which makes it retryable. Its own
    // message isn't passed on.
    const { kind, message } =
      error instanceof GithubIdentityError ? error : new GithubIdentityError('network');
    return sharedCheckoutFailure(CODES[kind], message, {
      retryable: kind === 'network' || kind === 'rate_limit',
    });
  }
}

/**
 * Returns the environment for reading the repository. It contains the connection's credential. Without a connection,
 * git uses the user's own sign-in.
 */
export async function getEnvironmentForReadingRepository(
  repositoryFullName: string,
  github?: GitHubConnection,
  repositoryId?: string,
): Promise<NodeJS.ProcessEnv> {
  const { host, cloneUrl } = getGitHubAddresses(process.env);
  // A copy, so that the app's own environment stays unchanged. The prompts are turned off because
  // a question from git or `gh` would otherwise wait for an answer until the command times out.
  const base = {
    ...process.env,
    GH_HOST: host,
    GH_PROMPT_DISABLED: '1',
    GIT_TERMINAL_PROMPT: '0',
  };
  const address = `${cloneUrl}/${repositoryFullName}.git`;
  return github ? github.commandEnvironment(base, address, repositoryId) : base;
}

/**
 * The error can be any thrown value, even null. Only the code "SERVICE_UNAVAILABLE" makes the
 * failure retryable, since a later attempt may then succeed without a new sign-in.
 */
export const createGitHubSignInFailure = (credentialError: unknown): SharedCheckoutFailure =>
  sharedCheckoutFailure(
    'github_auth_required',
    credentialError instanceof Error
      ? credentialError.message
      : 'Check your GitHub connection in Settings > Code Backup.',
    (credentialError as { code?: unknown } | null)?.code === 'SERVICE_UNAVAILABLE'
      ? { retryable: true }
      : {},
  );

/**
 * Throws if `gh` isn't signed in. Older versions of `gh` have no `--active` option, so the check is retried without it.
 */
async function checkSignIn(run: (args: string[]) => Promise<string>): Promise<void> {
  const ofHost = ['--hostname', getGitHubAddresses(process.env).host];
  try {
    await run(['auth', 'status', '--active', ...ofHost]);
  } catch (error) {
    // Any other error is the actual result of the check, so it must reach the caller instead of
    // being hidden by a second attempt.
    if (!getErrorMessage(error).includes('unknown flag')) throw error;
    await run(['auth', 'status', ...ofHost]);
  }
}

/**
 * Determines why the sign-in check failed. This check needs a response from GitHub, so it can fail even if the user is
 * signed in.
 */
function classifySignInError(error: unknown): KnownFailure {
  const failure = classifyAccessError(error);
  // Keeps the causes that say nothing about the sign-in. All others become `signedOut`: a response
  // with "HTTP 403" is first classified as `noAccess`, which would wrongly blame the repository,
  // as none has been requested yet.
  return ['limited', 'slowAccess', 'noNetwork'].includes(failure) ? failure : 'signedOut';
}

/** Returns a failure if `gh` isn't installed or isn't signed in, and null otherwise. */
async function findGhProblem(
  runGh: (args: string[]) => Promise<string>,
): Promise<SharedCheckoutFailure | null> {
  // Runs first, so that a missing program isn't reported as a missing sign-in. Any failure of this
  // command counts as `noCli`, even a timeout.
  try {
    await runGh(['--version']);
  } catch (error) {
    return createSharedCheckoutFailure('noCli', joinErrorDetails(error));
  }
  try {
    await checkSignIn(runGh);
  } catch (error) {
    return createSharedCheckoutFailure(classifySignInError(error), joinErrorDetails(error));
  }
  return null;
}

/**
 * Checks whether this computer can read the repository, and returns its details. Returns failures instead of throwing.
 */
export async function checkSharedProjectRepositoryAccess(
  value: unknown,
  { cwd, githubToken, github }: AccessOptions,
): Promise<SharedRepositoryAccess | SharedCheckoutFailure> {
  const name = normalizeSharedProjectRepositoryFullName(value);
  if (!name) return createInvalidRepositoryFailure();
  if (githubToken) return checkWithToken(name.fullName, githubToken);

  // `run` reads this variable at each call. The git check therefore runs with the app's
  // environment, and later commands with the one that contains the credential.
  let env: NodeJS.ProcessEnv = process.env;
  const run = (program: string, args: string[]) =>
    runTool(program, args, {
      cwd,
      env,
      timeoutMs: COMMAND_TIMEOUT_MS,
      maxOutputBytes: MAX_COMMAND_OUTPUT,
    });
  try {
    await run(resolvedGitPath, ['--version']);
  } catch (error) {
    return createSharedCheckoutFailure('noGit', joinErrorDetails(error));
  }
  try {
    env = await getEnvironmentForReadingRepository(name.fullName, github);
  } catch (error) {
    return createGitHubSignInFailure(error);
  }
  try {
    // With this credential `gh` isn't needed, so its installation and sign-in aren't checked.
    if (hasGitHubAppCredential(env)) {
      return createAccessResult(await managedGithubCheckoutIdentity(name.fullName, env));
    }
    const ghProblem = await findGhProblem((args) => run('gh', args));
    if (ghProblem) return ghProblem;
    const { host } = getGitHubAddresses(process.env);
    const path = getRepositoryApiPath(name.fullName) ?? '';
    const answer = await run('gh', ['api', '--hostname', host, path]);
    const repository = repositoryIdentityFromGithubApi(answer, name.fullName);
    // The command succeeded, but its answer didn't yield an identity. The answer goes into the
    // details, with credentials removed.
    return repository
      ? createAccessResult(repository)
      : createSharedCheckoutFailure('unverified', joinErrorDetails(answer));
  } catch (error) {
    return createSharedCheckoutFailure(classifyAccessError(error), joinErrorDetails(error));
  }
}
