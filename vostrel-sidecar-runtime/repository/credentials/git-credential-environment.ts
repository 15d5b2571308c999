import { type GitSetting, withGitSettings } from '../../../base/node/git';
import { getGitHubHttpsAddress } from '../../../base/node/github-repository-name';
import { RepositoryFailure } from '../repository-failure';
import type { RepositoryGitCredentialHelper } from './git-credential-helper';

const invalid = (message: string) => new RepositoryFailure('INVALID_ARGUMENT', message);

/**
 * Returns git settings that rewrite `spelling`, another way to write the repository's URL, to the canonical URL. Throws
 * an error if `spelling` is the URL of another repository.
 */
function settingsFor(spelling: string, canonical: URL, helperCommand: string): GitSetting[] {
  const { protocol, host, pathname, href } = canonical;
  const failure = invalid('Git destination does not match the canonical repository.');
  if (protocol !== 'https:') throw failure;

  const urlWithoutSuffix = href.replace(/\.git$/, '');
  // Git's setting `insteadOf` can't be used to add ".git" to this URL. It replaces prefixes, so a URL that already ends
  // in ".git" would get a second ".git".
  if (spelling === urlWithoutSuffix) {
    return [
      { key: `credential.${spelling}.helper`, value: helperCommand },
      { key: `http.${spelling}.extraHeader`, value: '' },
    ];
  }
  const sshUrls = [`git@${host}:${pathname.slice(1)}`, `ssh://git@${host}${pathname}`];
  if (sshUrls.includes(spelling)) return [{ key: `url.${href}.insteadOf`, value: spelling }];

  // Compares the URLs in lower case, because repository names on GitHub are case-insensitive.
  const httpsUrl = getGitHubHttpsAddress(spelling)?.toLowerCase();
  const equalUrl = [href, urlWithoutSuffix].find((url) => url.toLowerCase() === httpsUrl);
  if (!equalUrl) throw failure;
  return [{ key: `url.${equalUrl}.insteadOf`, value: spelling }];
}

/**
 * Returns environment variables that let git sign in to only this repository, and only with the application's
 * credential helper. They disable the user's own credential helpers, password prompts and HTTP headers.
 */
export function gitCredentialHelperEnvironment(
  {
    canonicalUrl,
    helperCommand,
  }: Pick<RepositoryGitCredentialHelper, 'canonicalUrl' | 'helperCommand'>,
  verifiedSpellings: readonly string[],
): NodeJS.ProcessEnv {
  if (!/^!exec [^\r\n\0]*$/.test(helperCommand) || verifiedSpellings.length === 0) {
    throw invalid('Verified Git authentication is required.');
  }
  const canonical = new URL(canonicalUrl);
  // Git compares URLs literally, so every alternative spelling of the repository's URL needs its own settings.
  const otherSpellings = [...new Set(verifiedSpellings)].filter(
    (spelling) => spelling !== canonicalUrl,
  );
  return withGitSettings(
    {
      GIT_CONFIG_PARAMETERS: '',
      GIT_TERMINAL_PROMPT: '0',
      GIT_ASKPASS: '/usr/bin/false',
      SSH_ASKPASS: '/usr/bin/false',
    },
    [
      { key: 'credential.helper', value: '' },
      { key: `credential.${canonicalUrl}.helper`, value: helperCommand },
      { key: 'credential.useHttpPath', value: 'true' },
      { key: 'core.askPass', value: '' },
      { key: 'http.extraHeader', value: '' },
      { key: `http.${canonicalUrl}.extraHeader`, value: '' },
      { key: 'http.followRedirects', value: 'false' },
      ...otherSpellings.flatMap((spelling) => settingsFor(spelling, canonical, helperCommand)),
    ],
  );
}
