import { isCommitId } from '../../base/common/commit-id';
import { RepositoryFailure } from './repository-failure';

const LARGEST_INPUT_BYTES = 65_536;
const MOST_ITEMS = 200;
const LONGEST_TITLE = 255;

type Test = (value: unknown) => boolean;

const isCount: Test = (value) => Number.isSafeInteger(value) && Number(value) >= 1;

/** Accepts branch names, but not options, ranges or other git expressions for commits. */
const isBranch: Test = (value) =>
  typeof value === 'string' && /^(?!-)[^\s~^:?*[\\]+$/.test(value) && !/\.\.|@\{/.test(value);

const MEMBERS: Readonly<Record<string, Test>> = {
  pr_number: isCount,
  page: isCount,
  limit: (value) => isCount(value) && Number(value) <= MOST_ITEMS,
  expected_head: isCommitId,
  head: isBranch,
  base: isBranch,
  title: (value) => typeof value === 'string' && /\S/.test(value) && value.length <= LONGEST_TITLE,
};

/**
 * Rejects texts that other programs would change: a text can be cut off at a NUL character, and half a surrogate pair
 * would be replaced.
 */
const isTransferable: Test = (value) =>
  typeof value !== 'string' || (!value.includes('\0') && Buffer.from(value).toString() === value);

export function validateProductInput(input: object): void {
  const isValid =
    Buffer.byteLength(JSON.stringify(input)) <= LARGEST_INPUT_BYTES &&
    Object.entries(input).every(
      ([name, value]) =>
        isTransferable(value) && (!Object.hasOwn(MEMBERS, name) || MEMBERS[name]?.(value)),
    );
  if (!isValid) throw new RepositoryFailure('INVALID_ARGUMENT', 'Invalid repository input.');
}
