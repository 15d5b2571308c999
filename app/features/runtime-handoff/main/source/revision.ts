import { isCommitId } from '../../../../../base/common/commit-id';
import { isRepositoryName } from '../../../../../base/common/repository-name';
import type { HandoffRevision } from '../../../../shared/runtime-handoff';
import { throwHandoffError } from './handoff-error';

/** Returns whether this is a branch that the cloud uses for chats without a branch of their own. */
export const isCloudGeneratedBranchName = (name: string): boolean =>
  /^vostrel\/handoff-[0-9a-f]{32}$/.test(name);

const LONGEST_BRANCH = 1024;
// biome-ignore lint/suspicious/noControlCharactersInRegex: git allows no control characters in a branch's name
const FORBIDDEN = /^-|\.$|\.\.|@\{|[\x00-\x20\x7f~^:?*[\\]/;
// biome-ignore lint/suspicious/noControlCharactersInRegex: an author's name must be a single line
const ENDS_LINE = /[\r\n\x00]/;

export function validHandoffBranch(name: unknown): name is string {
  if (typeof name !== 'string' || !name || name.length > LONGEST_BRANCH) return false;
  if (name === 'HEAD' || name === '@' || FORBIDDEN.test(name)) return false;
  return name.split('/').every((part) => part && !part.startsWith('.') && !part.endsWith('.lock'));
}

export const isValidAuthor = (name: unknown, email: unknown): boolean =>
  typeof name === 'string' &&
  typeof email === 'string' &&
  name !== '' &&
  email !== '' &&
  !ENDS_LINE.test(name + email);

export function validateRevision(revision: HandoffRevision): void {
  const { repository, branch, base_branch: base, sha, author_name, author_email } = revision;
  const hasBranches = base
    ? validHandoffBranch(branch) && validHandoffBranch(base)
    : typeof branch === 'string' && isCloudGeneratedBranchName(branch);
  const isValid =
    isRepositoryName(repository) &&
    hasBranches &&
    isCommitId(sha) &&
    isValidAuthor(author_name, author_email);
  if (!isValid) throwHandoffError('Invalid GitHub handoff revision.');
}
