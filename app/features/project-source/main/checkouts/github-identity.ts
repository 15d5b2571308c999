/*
 * Asks GitHub which repository a full name belongs to and reduces the answer to an identity with
 * id, current name, visibility and fingerprint. Requests go straight to the API with a token or
 * through `gh`, and both kinds of answer end in the same parser. The strict lookup follows a
 * renamed repository and reports failures as typed errors, while the other ways insist on the
 * requested name. Nothing is cached, so each call asks again.
 */
import { getGitHubAddresses } from '../../../../../base/common/github-addresses';
import { isRecord } from '../../../../../base/common/is-record';
import { hasText } from '../../../../../base/common/non-empty-text';
import { isSameRepositoryName } from '../../../../../base/common/repository-name';
import { parseGitHubRepositoryFullName } from '../../../../../base/node/github-repository-name';
import type { GitHubRepositoryIdentity } from '../../contract/checkouts';
import { createRepositoryFingerprint } from './checkout-fingerprints';
import { runTool, ToolFailure } from './run-tool';

/**
 * Applies to direct requests and to `gh` runs. The managed lookup passes its own, longer limit
 * instead.
 */
const LOOKUP_TIMEOUT_MS = 10_000;
const MANAGED_TIMEOUT_MS = 15_000;
const MAX_OUTPUT_BYTES = 1024 * 1024;

/**
 * The keys double as the error kinds, so a new kind exists as soon as it has a message here.
 */
const MESSAGES = {
  auth: 'Connect a GitHub account in Vostrel, then try again.',
  access:
    'The connected GitHub account cannot access this repository. Check its access and try again.',
  rate_limit: 'GitHub is limiting requests. Wait a few minutes, then try again.',
  network: 'Vostrel could not reach GitHub. Check your connection and try again.',
  invalid: 'Vostrel could not verify this repository on GitHub. Try again.',
};

export class GithubIdentityError extends Error {
  override readonly name = 'GithubIdentityError';

  /**
   * Callers can branch on `kind`. The message depends on it alone and carries nothing from
   * GitHub's response.
   */
  constructor(readonly kind: keyof typeof MESSAGES) {
    super(MESSAGES[kind]);
  }
}

const textOf = (value: unknown) => (hasText(value) ? value.trim() : null);

/**
 * Brings both forms of an id to text, because ids are compared as strings later: 42 and "42" both
 * give "42", while 0, -1, 1.5 and "4a" give null.
 */
function idOf(value: unknown): string | null {
  if (typeof value === 'number') return Number.isInteger(value) && value > 0 ? `${value}` : null;
  const text = textOf(value);
  return text && /^\d+$/.test(text) ? text : null;
}

/**
 * A value outside this list becomes 'unknown' below instead of making the whole answer invalid.
 */
const VISIBILITIES = ['public', 'private', 'internal'] as const;

/** Returns the repository that a response from GitHub describes, or null if it describes none. */
function describeRepository(answer: unknown): GitHubRepositoryIdentity | null {
  if (!isRecord(answer)) return null;
  const { host } = getGitHubAddresses(process.env);
  const id = idOf(answer.id);
  const fullName = textOf(answer.full_name);
  // Only the id and the name are required. A missing owner id or default branch becomes null in
  // the result.
  if (!id || !fullName) return null;
  const visibility = textOf(answer.visibility)?.toLowerCase();
  return {
    provider: 'github',
    provider_host: host,
    provider_repository_id: id,
    repository_full_name: fullName,
    repository_owner_id: isRecord(answer.owner) ? idOf(answer.owner.id) : null,
    default_branch: textOf(answer.default_branch),
    visibility: VISIBILITIES.find((known) => known === visibility) ?? 'unknown',
    canonical_clone_url_hash: createRepositoryFingerprint(host, fullName),
  };
}

/** Parses a response from GitHub. Returns null unless it describes the expected repository. */
export function repositoryIdentityFromGithubApi(
  raw: string,
  expectedFullName: string,
): GitHubRepositoryIdentity | null {
  let answer: unknown;
  try {
    answer = JSON.parse(raw);
  } catch {
    return null;
  }
  const identity = describeRepository(answer);
  // GitHub redirects a former name to the renamed repository, so asking for ada/old can yield
  // ada/new. That counts as a different repository here, unlike in
  // `lookupGithubRepositoryIdentity`.
  return identity && isSameRepositoryName(identity.repository_full_name, expectedFullName)
    ? identity
    : null;
}

/** Returns the path of a repository in GitHub's API, or null if the name has no owner. */
export function getRepositoryApiPath(fullName: string): string | null {
  // Encoding both parts keeps characters such as "?" or "#" from changing the request. "ada/shop"
  // gives "/repos/ada/shop", and "ada" alone gives null.
  const [owner, name] = fullName.split('/');
  return owner && name ? `/repos/${encodeURIComponent(owner)}/${encodeURIComponent(name)}` : null;
}

/**
 * `more` is spread last, so a caller's `signal` replaces the default time limit. Passing `headers`
 * would also replace the authorization as a whole.
 */
const askGithub = (path: string, token: string, more: RequestInit = {}) =>
  fetch(getGitHubAddresses(process.env).apiUrl + path, {
    headers: { Authorization: `Bearer ${token}`, Accept: 'application/vnd.github+json' },
    signal: AbortSignal.timeout(LOOKUP_TIMEOUT_MS),
    ...more,
  });

/**
 * The order matters: a 403 with no requests remaining is a rate limit, and only the other 403s
 * mean missing access. A status that isn't named here, such as 500, counts as 'network'.
 */
function getErrorKind({ ok, status, headers }: Response): keyof typeof MESSAGES | null {
  if (ok) return null;
  if (status === 401) return 'auth';
  // GitHub reports an exceeded rate limit with status 429 or 403.
  if (status === 429 || headers.get('x-ratelimit-remaining') === '0') return 'rate_limit';
  // GitHub answers 404 for a private repository that the token can't see, so it is treated like
  // 403.
  return status === 403 || status === 404 ? 'access' : 'network';
}

/** Looks a repository up on GitHub, also by a former name. Throws only `GithubIdentityError`. */
export async function lookupGithubRepositoryIdentity(
  fullName: string,
  token: string,
): Promise<GitHubRepositoryIdentity> {
  const path = getRepositoryApiPath(fullName);
  if (!path) throw new GithubIdentityError('invalid');
  // Only a failed connection or a timeout rejects here. An error status still gives a response,
  // which is judged next.
  const response = await askGithub(path, token).catch(() => {
    throw new GithubIdentityError('network');
  });
  const refusal = getErrorKind(response);
  if (refusal) throw new GithubIdentityError(refusal);
  // A body that isn't JSON becomes null and so ends as 'invalid' rather than as a syntax error.
  const identity = describeRepository(await response.json().catch(() => null));
  if (!identity) throw new GithubIdentityError('invalid');
  // Checks the name that GitHub returned, not the requested one. The two may differ, which is how
  // a former name is accepted.
  const address = `https://${identity.provider_host}/${identity.repository_full_name}`;
  if (!parseGitHubRepositoryFullName(address)) throw new GithubIdentityError('invalid');
  return identity;
}

/**
 * `requireGithubIdentity` has an effect only together with a token. It then selects the strict
 * lookup, without `gh`.
 */
export interface DiscoveryOptions {
  githubToken?: string | null;
  requireGithubIdentity?: boolean;
}

/**
 * `gh` prefers GH_TOKEN to GITHUB_TOKEN, so setting both keeps an inherited value from winning.
 * Without a token, the inherited variables stay as they are. Prompts are off because nobody could
 * answer them.
 */
const addTokenToEnvironment = (token?: string | null): NodeJS.ProcessEnv => ({
  ...process.env,
  GH_PROMPT_DISABLED: '1',
  ...(token && { GH_TOKEN: token, GITHUB_TOKEN: token }),
});

/**
 * A missing `gh`, a failed command, a timeout and empty output all give null, so callers can't
 * tell them apart.
 */
export const readGhToken = (cwd: string): Promise<string | null> =>
  runTool('gh', ['auth', 'token', '--hostname', getGitHubAddresses(process.env).host], {
    cwd,
    env: addTokenToEnvironment(),
    timeoutMs: LOOKUP_TIMEOUT_MS,
  }).then(
    (token) => token || null,
    () => null,
  );

/**
 * Looks a repository up with the token, or with the user's own `gh` sign-in. Returns null if GitHub returns a
 * repository with another name.
 */
export async function discoverGitHubRepositoryIdentity(
  cwd: string,
  fullName: string,
  { githubToken, requireGithubIdentity }: DiscoveryOptions = {},
): Promise<GitHubRepositoryIdentity | null> {
  const path = getRepositoryApiPath(fullName);
  if (!path) return null;
  if (githubToken && requireGithubIdentity) {
    return lookupGithubRepositoryIdentity(fullName, githubToken);
  }
  try {
    const answer = await runTool('gh', ['api', path], {
      cwd,
      env: addTokenToEnvironment(githubToken),
      timeoutMs: LOOKUP_TIMEOUT_MS,
      maxOutputBytes: MAX_OUTPUT_BYTES,
    });
    return repositoryIdentityFromGithubApi(answer, fullName);
  } catch (error) {
    const isGhMissing = error instanceof ToolFailure && error.isMissing;
    // Only a missing `gh` leads to the direct request. Other failures are passed on, because `gh`
    // did run and its error explains more.
    if (!githubToken || !isGhMissing) throw error;
    // Sends the request without `gh`, because it isn't installed.
    const response = await askGithub(path, githubToken);
    // An error status gives null here, whereas a failed connection still rejects.
    return response.ok ? repositoryIdentityFromGithubApi(await response.text(), fullName) : null;
  }
}

/**
 * Reads the identity of a repository from GitHub. Throws if the GitHub App's credential in `env` belongs to a different
 * repository.
 */
export async function managedGithubCheckoutIdentity(
  fullName: string,
  env: NodeJS.ProcessEnv,
): Promise<GitHubRepositoryIdentity> {
  // A renamed repository makes GitHub redirect, and `redirect: 'error'` turns that into a
  // rejection instead of following it.
  const response = await askGithub(`/repos/${fullName}`, env.GH_TOKEN ?? '', {
    redirect: 'error',
    signal: AbortSignal.timeout(MANAGED_TIMEOUT_MS),
  });
  if (!response.ok) throw new Error(`GitHub returned HTTP ${response.status}`);
  const identity = repositoryIdentityFromGithubApi(await response.text(), fullName);
  // The name alone isn't enough, because a repository that is deleted and created again under the
  // same name has a new id. Both sides are strings, and an unset variable never matches.
  if (!identity || identity.provider_repository_id !== env.VOSTREL_GITHUB_REPOSITORY_ID) {
    throw new Error('GitHub returned a different repository identity.');
  }
  return identity;
}
