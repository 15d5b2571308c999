import { isCommitId } from '../../base/common/commit-id';
import { RepositoryFailure } from './repository-failure';

const LARGEST_INPUT_BYTES = 65_536;
const MOST_ITEMS = 200;
const LONGEST_TITLE = 255;

type Test = (value: unknown) => boolean;

const isCount: Test = (value) => Number.isSafeInteger(value) && Number(value) >= 1;

/** Neither an option, nor a range or another way of git to name commits. */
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

/** A zero ends texts early elsewhere; half a surrogate pair would arrive as another character. */
const isWhole: Test = (value) =>
  typeof value !== 'string' || (!value.includes('\0') && Buffer.from(value).toString() === value);

/** Fails for whatever no provider should be asked. */
export function validateProductInput(input: object): void {
  const isValid =
    Buffer.byteLength(JSON.stringify(input)) <= LARGEST_INPUT_BYTES &&
    Object.entries(input).every(
      ([name, value]) =>
        isWhole(value) && (!Object.hasOwn(MEMBERS, name) || MEMBERS[name]?.(value)),
    );
  if (!isValid) throw new RepositoryFailure('INVALID_ARGUMENT', 'Invalid repository input.');
}
