import { getGitHubAddresses } from '../../../../../../base/common/github-addresses';
import { withGitSettings } from '../../../../../../base/node/git';
import {
  type GitSetting,
  readGitSettingsFromEnvironment,
} from '../../../../../../base/node/git/git-settings';
import {
  getGitHubHttpsAddress,
  parseGitHubRepositoryFullName,
} from '../../../../../../base/node/github-repository-name';
import type { GitIdentity } from '../../publishing/commit';
import type { GitHubCommandCredential } from './github-integration';

const getGitHubOrigin = () => `https://${getGitHubAddresses(process.env).host}`;

const createAuthorVariables = (identity: GitIdentity | undefined) =>
  identity && {
    GIT_AUTHOR_NAME: identity.name,
    GIT_AUTHOR_EMAIL: identity.email,
    GIT_COMMITTER_NAME: identity.name,
    GIT_COMMITTER_EMAIL: identity.email,
  };

/** Throws if git can't use a token for this address. */
export function assertSupportedGitHubTransport(address: string): void {
  if (parseGitHubRepositoryFullName(address)) return;
  const { host } = getGitHubAddresses(process.env);
  throw new Error(
    `This GitHub URL cannot use the selected credentials. Use HTTPS or a standard git@${host} SSH URL with port 22.`,
  );
}

/**
 * Returns git settings that replace these addresses with GitHub's HTTPS address, the only one for which git uses
 * tokens.
 */
const createHttpsSettings = (addresses: readonly string[]): GitSetting[] =>
  addresses.flatMap((address) => {
    const { cloneUrl } = getGitHubAddresses(process.env);
    const isSecure = /^https:/i.test(address) || address.startsWith(cloneUrl);
    const secureAddress = getGitHubHttpsAddress(address);
    if (isSecure || !secureAddress) return [];
    return { key: `url.${secureAddress}.insteadOf`, value: address };
  });

/**
 * Returns an environment in which git uses the user's own sign-in, such as an SSH key. Addresses with unencrypted HTTP
 * are replaced with HTTPS.
 */
export const createGitEnvironmentWithUserCredentials = (
  baseEnvironment: NodeJS.ProcessEnv,
  remoteUrls: readonly string[],
): NodeJS.ProcessEnv =>
  withGitSettings(
    baseEnvironment,
    createHttpsSettings(remoteUrls.filter((address) => /^http:/i.test(address))),
  );

const headerSetting = () => `http.${getGitHubOrigin()}/.extraheader`;

/**
 * Returns an environment in which git and `gh` use this token and no other credential, whatever the user's own settings
 * are.
 */
export function githubTokenEnvironment(
  base: NodeJS.ProcessEnv,
  { token, managed, identity, repository }: GitHubCommandCredential & { token: string },
  addresses: readonly string[],
): NodeJS.ProcessEnv {
  const { host } = getGitHubAddresses(process.env);
  const origin = getGitHubOrigin();
  // Removes variables that Vostrel has set for another credential, because they may be wrong for this token.
  const {
    VOSTREL_GITHUB_IDENTITY_ONLY: _,
    VOSTREL_GITHUB_MANAGED: _managed,
    VOSTREL_GITHUB_REPOSITORY_ID: _id,
    ...env
  } = base;
  const header = headerSetting();
  const insteadOf = `url.${origin}/.insteadOf`;
  const basic = Buffer.from(`x-access-token:${token}`).toString('base64');
  return withGitSettings(
    {
      ...env,
      GH_HOST: host,
      GH_TOKEN: token,
      GITHUB_TOKEN: token,
      ...(repository && { GH_REPO: repository.fullName }),
      ...createAuthorVariables(identity),
      ...(managed && { VOSTREL_GITHUB_MANAGED: '1' }),
      ...(managed && repository && { VOSTREL_GITHUB_REPOSITORY_ID: repository.id }),
    },
    [
      // An empty value makes git discard the headers that the user's own settings add for this host.
      { key: header, value: '' },
      { key: header, value: `AUTHORIZATION: basic ${basic}` },
      { key: `credential.${origin}.helper`, value: '' },
      // Makes git replace SSH addresses with HTTPS, because it uses the token only for HTTPS.
      { key: insteadOf, value: `git@${host}:` },
      { key: insteadOf, value: `ssh://git@${host}/` },
      { key: insteadOf, value: `ssh://git@${host}:22/` },
      ...createHttpsSettings(addresses),
    ],
  );
}

/** Returns an environment that sets the author of commits, but gives no access to GitHub. */
export function createCommitAuthorEnvironment(
  baseEnvironment: NodeJS.ProcessEnv,
  identity: GitIdentity | undefined,
): NodeJS.ProcessEnv {
  const { GH_TOKEN: _, GITHUB_TOKEN: _other, ...env } = baseEnvironment;
  return {
    ...env,
    ...createAuthorVariables(identity),
    GH_HOST: getGitHubAddresses(process.env).host,
    GH_REPO: '',
    VOSTREL_GITHUB_IDENTITY_ONLY: '1',
  };
}

/**
 * A credential helper for git that asks `gh`. It ignores git's requests to store or erase a password, which `gh`
 * doesn't need.
 */
export const GH_HELPER = '!f() { test $1 != get || gh auth git-credential get; }; f';

export function addGhCredentialHelper(env: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const hasToken = readGitSettingsFromEnvironment(env).some(({ key }) => key === headerSetting());
  if (hasToken) return env;
  return withGitSettings(env, [
    { key: `credential.${getGitHubOrigin()}.helper`, value: GH_HELPER },
  ]);
}
