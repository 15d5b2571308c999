import { getGitHubAddresses } from '../../../../../../base/common/github-addresses';
import { type ConnectedAccount, profile } from './account-checks';

const TIMEOUT_MS = 15_000;

/**
 * Returns the account of a personal access token. Throws an error with a message for the user if it can't be verified.
 */
export async function fetchAccountOfToken(token: string): Promise<ConnectedAccount> {
  const response = await fetch(`${getGitHubAddresses(process.env).apiUrl}/user`, {
    headers: { Authorization: `Bearer ${token}`, Accept: 'application/vnd.github+json' },
    signal: AbortSignal.timeout(TIMEOUT_MS),
  }).catch(() => {
    throw new Error('Could not reach GitHub. Check your connection and refresh.');
  });
  if (response.status === 401) {
    throw new Error(
      'This personal access token is invalid, expired, or revoked. Enter a new token.',
    );
  }
  if (!response.ok) throw new Error('Could not verify GitHub access. Try refreshing.');
  return profile(
    await response.json().catch(() => {
      throw new Error('GitHub returned an invalid response. Try refreshing.');
    }),
  );
}
