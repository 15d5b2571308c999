/**
 * Returns whether a value consists of an owner and a name, such as "ann/notes", and can be used in a URL or a command.
 */
export const isRepositoryName = (value: unknown): value is string =>
  typeof value === 'string' && /^[\w.-]+\/[\w.-]+$/.test(value);

export const isSameRepositoryName = (first: string, second: string): boolean =>
  first.toLowerCase() === second.toLowerCase();

const OWNER = /^[a-z\d](?:[a-z\d-]{0,37}[a-z\d])?$/i;
const NAME = /^[\w.-]+$/;

export interface RepositoryName {
  owner: string;
  repo: string;
  fullName: string;
}

/**
 * Splits the full name of a repository into owner and name, or returns null if it is invalid. The check is strict,
 * because both become part of commands and paths.
 */
export function normalizeSharedProjectRepositoryFullName(value: unknown): RepositoryName | null {
  if (typeof value !== 'string') return null;
  const [owner = '', repo = '', ...more] = value.trim().split('/');
  const isName = NAME.test(repo) && !/^\.\.?$|\.git$/.test(repo);
  if (!OWNER.test(owner) || !isName || more.length > 0) return null;
  return { owner, repo, fullName: `${owner}/${repo}` };
}
