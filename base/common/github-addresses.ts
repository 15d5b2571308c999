import { type Environment, SETTING } from './setting-names';

export interface GitHubAddresses {
  /** Where people and git find it. */
  host: string;
  apiUrl: string;
  /** Before the paths by which a device is signed in. */
  loginUrl: string;
  /** Without the slash before a repository's full name. */
  cloneUrl: string;
  /** Where the pictures of accounts lie. */
  avatarOrigin: string;
  /** Of the addresses that GitHub gives accounts for their commits. */
  noReplyDomain: string;
}

/** Where people get GitHub's program. */
export const GITHUB_CLI_WEBSITE = 'https://cli.github.com';

const withoutSlash = (url: string) => url.replace(/\/+$/, '');

export function githubAddresses(env: Environment): GitHubAddresses {
  const host = (env[SETTING.githubHost] || 'github.com').toLowerCase();
  return {
    host,
    apiUrl: withoutSlash(env[SETTING.githubApiUrl] || 'https://api.github.com'),
    loginUrl: withoutSlash(env[SETTING.githubLoginUrl] || `https://${host}`),
    cloneUrl: withoutSlash(env[SETTING.githubCloneUrl] || `https://${host}`),
    avatarOrigin: 'https://avatars.githubusercontent.com',
    noReplyDomain: `users.noreply.${host}`,
  };
}
