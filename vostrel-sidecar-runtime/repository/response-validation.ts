import { isCommitId } from '../../base/common/commit-id';
import { isRecord } from '../../base/common/is-record';
import { RepositoryFailure } from './repository-failure';

export type ProviderRecord = Readonly<Record<string, unknown>>;

export const unavailable = (message: string) =>
  new RepositoryFailure('SERVICE_UNAVAILABLE', message);

const incomplete = () => unavailable('The provider response is incomplete.');

/**
 * Returns the value if it is an object, and throws an error otherwise. The functions below do the same for other types.
 */
export function record(value: unknown): ProviderRecord {
  if (!isRecord(value)) throw incomplete();
  return value;
}

export function string(value: unknown): string {
  if (typeof value !== 'string') throw incomplete();
  return value;
}

export const readStringOrEmpty = (value: unknown): string => (value == null ? '' : string(value));

export function positive(value: unknown): number {
  if (!Number.isSafeInteger(value) || Number(value) < 1) throw incomplete();
  return Number(value);
}

export function sha(value: unknown): string {
  if (!isCommitId(string(value))) throw unavailable('The provider head identity is incomplete.');
  return string(value);
}
