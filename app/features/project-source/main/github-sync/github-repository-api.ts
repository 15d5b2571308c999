import { createSignalWithTimeout } from '../../../../../base/common/deadline';
import { getGitHubAddresses } from '../../../../../base/common/github-addresses';
import { isRecord } from '../../../../../base/common/is-record';

/** The error for a checkout that couldn't be connected to a repository on GitHub. */
export class GithubRepositoryCreationError extends Error {
  override readonly name = 'GithubRepositoryCreationError';

  constructor(
    readonly code: string,
    message: string,
    /** Set if the repository was created before a later step failed. */
    readonly createdRepository?: { fullName: string },
    cause?: unknown,
  ) {
    super(message, { cause });
  }
}

const READ_TIMEOUT_MS = 15_000;
const GITHUB_MUTATION_TIMEOUT_MS = 60_000;
const SAVED = 'Your changes are saved locally.';

export const createNotSignedInError = () =>
  new GithubRepositoryCreationError(
    'GITHUB_AUTH_REQUIRED',
    `${SAVED} Connect the Vostrel GitHub App in Settings > Code Backup, then try again.`,
  );

const createUnavailableError = (advice: string) =>
  new GithubRepositoryCreationError(
    'GITHUB_SERVICE_UNAVAILABLE',
    `GitHub is temporarily unavailable. ${advice}`,
  );

const unconfirmed = () =>
  new GithubRepositoryCreationError(
    'GITHUB_REPOSITORY_CREATE_UNCONFIRMED',
    'GitHub did not confirm whether the repository was created. Check your GitHub repositories and connect it if it exists. Create another repository only after confirming none was created.',
  );

/** Creates the error for a name that another repository of the account already has. */
export const createNameTakenError = (cause?: unknown) =>
  new GithubRepositoryCreationError(
    'GITHUB_REPOSITORY_NAME_TAKEN',
    'A repository with that name already exists on your GitHub account.',
    undefined,
    cause,
  );

export const NAME_TAKEN = /name already exists/i;

/** Turns an error response of GitHub's API into an error that tells the user what to do. */
function createResponseError(
  { status, headers }: Response,
  answer: unknown,
): GithubRepositoryCreationError {
  const hasReachedLimit =
    headers.has('retry-after') || headers.get('x-ratelimit-remaining') === '0';
  const isLimited = status === 429 || (status === 403 && hasReachedLimit);
  if (status >= 500 || isLimited) return createUnavailableError('Retry shortly.');
  if (status === 401 || status === 403) {
    return new GithubRepositoryCreationError(
      'GITHUB_AUTH_REQUIRED',
      `${SAVED} Connect the Vostrel GitHub App or update its repository access, then try again.`,
    );
  }
  if (NAME_TAKEN.test(JSON.stringify(answer))) return createNameTakenError();
  return new GithubRepositoryCreationError(
    'GITHUB_REPOSITORY_CREATE_FAILED',
    `${SAVED} GitHub could not create the repository. If it already exists, connect that repository. Otherwise check permissions and choose an available name.`,
  );
}

/**
 * Sends a request to GitHub's API. Never repeats a request with a body, because it could create a second repository.
 */
async function sendRequest(
  path: string,
  env: NodeJS.ProcessEnv,
  { body, signal }: { body?: object; signal?: AbortSignal },
): Promise<Record<string, unknown>> {
  const token = env.GH_TOKEN || env.GITHUB_TOKEN;
  if (!token) throw createNotSignedInError();
  const timeoutMs = body ? GITHUB_MUTATION_TIMEOUT_MS : READ_TIMEOUT_MS;
  const response = await fetch(`${getGitHubAddresses(process.env).apiUrl}/${path}`, {
    headers: {
      Authorization: `Bearer ${token}`,
      Accept: 'application/vnd.github+json',
      'Content-Type': 'application/json',
    },
    signal: createSignalWithTimeout(body ? undefined : signal, timeoutMs),
    ...(body && { method: 'POST', body: JSON.stringify(body) }),
  }).catch(() => {
    throw body ? unconfirmed() : createUnavailableError('Check your connection and retry.');
  });
  const answer: unknown = await response.json().catch(() => null);
  const isReadable = isRecord(answer);
  const mayHaveSucceeded = response.status >= 500 || (response.ok && !isReadable);
  if (body && mayHaveSucceeded) throw unconfirmed();
  if (!response.ok || !isReadable) throw createResponseError(response, answer);
  return answer;
}

export const fetchGitHubUsername = async (
  env: NodeJS.ProcessEnv,
  signal?: AbortSignal,
): Promise<unknown> => (await sendRequest('user', env, { signal })).login;

export const readGitHubRepository = (
  fullName: string,
  env: NodeJS.ProcessEnv,
  signal?: AbortSignal,
) => sendRequest(`repos/${fullName}`, env, { signal });

/** Creates a private repository for the account to which the environment's token belongs. */
export const createGitHubRepository = (name: string, env: NodeJS.ProcessEnv) =>
  sendRequest('user/repos', env, { body: { name, private: true } });
