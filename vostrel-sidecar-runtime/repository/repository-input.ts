/*
 * Checks untyped tool arguments and rebuilds them as a `RepositoryInput`, or throws the same
 * `INVALID_ARGUMENT` error whichever rule is broken.
 */
import { isRecord } from '../../base/common/is-record';
import type { RepositoryInput } from './command-line-result';
import { RepositoryFailure } from './repository-failure';

const LARGEST_BYTES = 65_536;
const MEMBERS = ['provider', 'argv', 'stdin'];

const isWord = (value: unknown) => typeof value === 'string' && !value.includes('\0');

/** Returns the arguments of the agents' `repository` tool. Throws an error if they are invalid. */
export function repositoryInput(value: unknown): RepositoryInput {
  // A value that isn't a record becomes `{}`, so the provider test fails first and `Object.keys`
  // isn't reached.
  const { provider, argv, stdin } = isRecord(value) ? value : {};
  const isLine =
    (provider === 'github' || provider === 'managed') &&
    Array.isArray(argv) &&
    argv.every(isWord) &&
    (stdin === undefined || typeof stdin === 'string') &&
    Object.keys(value as object).every((name) => MEMBERS.includes(name)) &&
    Buffer.byteLength(JSON.stringify(value)) <= LARGEST_BYTES;
  // An absent `stdin` leaves no key behind, while an empty string is kept.
  if (isLine) return { provider, argv, ...(stdin !== undefined && { stdin }) };
  const message = 'Expected provider github or managed, argv, and optional literal stdin.';
  throw new RepositoryFailure('INVALID_ARGUMENT', message);
}
