import { isRecord } from '../../base/common/is-record';
import { getTextOrNull, hasText } from '../../base/common/non-empty-text';
import { RepositoryFailure } from './repository-failure';

/** The repository of a session, as described by the cloud service. */
export interface RepositoryContext {
  /** The repository's URL for git, which ends in ".git". */
  canonical_url: string;
  repositoryId: string;
  /** The git host: "github" for GitHub, and any other value for Vostrel Git. */
  provider: string;
  /** The login name of the GitHub account that is used. */
  provider_login?: string;
  /** The base URL of Vostrel Git's web pages. */
  product_url_base?: string;
  /** The user's role in the project: "host" for the user who shares it, and any other value for collaborators. */
  role?: string;
}

/** Reads the repository from a response of the cloud service. Throws an error if the response is incomplete. */
export function readContext(response: unknown): RepositoryContext {
  const context = isRecord(response) ? response.repository_context : null;
  if (
    !isRecord(context) ||
    !hasText(context.canonical_url) ||
    !URL.canParse(context.canonical_url)
  ) {
    const message = 'The cloud service sent incomplete information about the repository.';
    throw new RepositoryFailure('EXECUTION_UNAVAILABLE', message);
  }
  const { canonical_url, repositoryId, provider, provider_login, product_url_base, role } = context;
  return {
    canonical_url,
    repositoryId: String(repositoryId),
    provider: String(provider),
    provider_login: getTextOrNull(provider_login) ?? '',
    product_url_base: getTextOrNull(product_url_base) ?? '',
    role: getTextOrNull(role) ?? '',
  };
}

export const isOnGitHub = ({ provider }: RepositoryContext): boolean => provider === 'github';

/** Returns the repository's name, such as "owner/name". It consists of the last two parts of the URL. */
export const getRepositoryName = ({ canonical_url }: RepositoryContext): string =>
  new URL(canonical_url).pathname
    .replace(/\.git$/, '')
    .split('/')
    .slice(-2)
    .join('/');

/** Returns all forms of the repository's URL that a checkout's remote may have. */
export function remoteSpellings(canonicalUrl: string): string[] {
  const { protocol, host, port, pathname } = new URL(canonicalUrl);
  if (protocol !== 'https:' || port) return [canonicalUrl];
  return [
    canonicalUrl,
    canonicalUrl.slice(0, -'.git'.length),
    `git@${host}:${pathname.slice(1)}`,
    `ssh://git@${host}${pathname}`,
  ];
}
