import { isRecord } from '../../base/common/is-record';
import { hasText, nonEmptyText } from '../../base/common/non-empty-text';
import { RepositoryFailure } from './repository-failure';

/** To which repository a session is bound, as the cloud service says. */
export interface RepositoryContext {
  /** For git; it ends in ".git". */
  canonical_url: string;
  repositoryId: string;
  /** "github", or any other for Vostrel's own host. */
  provider: string;
  /** The account on GitHub that acts. */
  provider_login?: string;
  /** Below it Vostrel's own host shows its pages. */
  product_url_base?: string;
  /** "host" for the repository's owner. */
  role?: string;
}

export function readContext(answer: unknown): RepositoryContext {
  const found = isRecord(answer) ? answer.repository_context : null;
  if (!isRecord(found) || !hasText(found.canonical_url) || !URL.canParse(found.canonical_url)) {
    const message = 'The repository binding is incomplete.';
    throw new RepositoryFailure('EXECUTION_UNAVAILABLE', message);
  }
  const { canonical_url, repositoryId, provider, provider_login, product_url_base, role } = found;
  return {
    canonical_url,
    repositoryId: String(repositoryId),
    provider: String(provider),
    provider_login: nonEmptyText(provider_login) ?? '',
    product_url_base: nonEmptyText(product_url_base) ?? '',
    role: nonEmptyText(role) ?? '',
  };
}

export const isOnGitHub = ({ provider }: RepositoryContext): boolean => provider === 'github';

/** Such as "owner/name"; on Vostrel's own host the last two folders of its address. */
export const repositoryNameOf = ({ canonical_url }: RepositoryContext): string =>
  new URL(canonical_url).pathname
    .replace(/\.git$/, '')
    .split('/')
    .slice(-2)
    .join('/');

/** In all these ways a checkout may name the repository. */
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
