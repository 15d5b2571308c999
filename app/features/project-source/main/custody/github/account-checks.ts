import { getGitHubAddresses } from '../../../../../../base/common/github-addresses';
import { isRecord } from '../../../../../../base/common/is-record';
import type { GitHubAccountConnection, GitHubCliConnection } from '../../../contract/github';
import { isGitHubAccountId, isGitHubLogin } from './github-account';

export type ConnectedAccount = GitHubAccountConnection & {
  connected: true;
  login: string;
  accountId: number;
};

/** Returns the account that a response of GitHub's API describes. Throws if it is invalid. */
export function profile(response: unknown): ConnectedAccount {
  const { login, id, avatar_url } = isRecord(response) ? response : {};
  if (!isGitHubLogin(login) || !isGitHubAccountId(id)) {
    throw new Error('GitHub returned an invalid account.');
  }
  const pictures = `${getGitHubAddresses(process.env).avatarOrigin}/`;
  const hasPicture = typeof avatar_url === 'string' && avatar_url.startsWith(pictures);
  return { connected: true, login, accountId: id, ...(hasPicture && { avatarUrl: avatar_url }) };
}

const TOKEN_FORMS = [/^ghp_[A-Za-z0-9]+$/, /^github_pat_[A-Za-z0-9_]+$/, /^[0-9a-fA-F]{40}$/];
const LONGEST_TOKEN = 255;

export const isPersonalAccessToken = (value: unknown): value is string =>
  typeof value === 'string' &&
  value.length <= LONGEST_TOKEN &&
  TOKEN_FORMS.some((form) => form.test(value));

/**
 * Returns why another GitHub sign-in, such as the GitHub CLI, can't be used together with the connected GitHub App.
 * Returns null if it can.
 */
export function githubAccountRestriction(
  app: GitHubAccountConnection,
  other: GitHubAccountConnection & Pick<GitHubCliConnection, 'verificationFailed'>,
  label: string,
): string | null {
  if (other.verificationFailed) {
    return `Could not verify the ${label} account. Refresh GitHub settings before continuing.`;
  }
  if (!other.connected || other.accountId === app.accountId) return null;
  return `${label} is signed in as @${other.login}, but the Vostrel GitHub App is authorized as @${app.login}. GitHub operations are blocked until both use @${app.login}.`;
}

/**
 * Checks whether the saved token and the `gh` sign-in can be used together to create a repository. Returns the reason
 * if they can't, otherwise null.
 */
export function projectCreationCredentialRestriction(
  cli: GitHubAccountConnection,
  token: GitHubAccountConnection,
  label: string,
): string | null {
  if (!token.connected) {
    return (
      token.error ??
      `Could not verify the ${label} account. Reconnect it before creating a GitHub-backed project.`
    );
  }
  if (token.accountId === cli.accountId) return null;
  return `${label} is signed in as @${token.login}, but GitHub CLI is signed in as @${cli.login}. New GitHub projects are blocked until both use @${cli.login}.`;
}
