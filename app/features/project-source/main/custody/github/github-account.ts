import { getGitHubAddresses } from '../../../../../../base/common/github-addresses';
import type { GitHubAccount } from './github-integration';

const LOGIN = /^[A-Za-z0-9][A-Za-z0-9_-]{0,38}$/;

export const isGitHubLogin = (value: unknown): value is string =>
  typeof value === 'string' && LOGIN.test(value);

export const isGitHubAccountId = (value: unknown): value is number =>
  Number.isSafeInteger(value) && Number(value) > 0;

/**
 * Returns an email address for commits. GitHub can match this address to the account, but it doesn't reveal the user's
 * real address.
 */
export const getNoReplyEmail = ({ accountId, login }: GitHubAccount): string =>
  `${accountId}+${login}@${getGitHubAddresses(process.env).noReplyDomain}`;
