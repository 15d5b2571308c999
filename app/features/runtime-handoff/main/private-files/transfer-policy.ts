/*
 * Reads the optional policy file in the project root and answers whether a path is excluded by it.
 * `readPolicy` checks the file strictly and returns lists that `policyExcludes` can compare as
 * plain text.
 */
import { getRecordOrEmptyObject } from '../../../../../base/common/is-record';
import { throwHandoffError } from '../source/handoff-error';
import type { HandoffWorkspace } from '../source/workspace';
import { readOwnedFile } from './owned-file';
import { safePath, validateProjectSecretPaths } from './safe-path';

const FILE = 'vostrel-handoff.json';

/** The project's rules that determine which of its ignored files are transferred. */
interface ProjectTransferPolicy {
  version: 1;
  include: string[];
  /** An entry that ends with "/" stands for a folder. */
  exclude: string[];
}

const withoutSlash = (path: string) => path.replace(/\/$/, '');
const isList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((entry) => typeof entry === 'string');

function parse(text: string): ProjectTransferPolicy {
  const value: unknown = JSON.parse(text);
  // Collects unknown keys, so that a misspelled one is refused instead of silently ignored.
  const { version, include = [], exclude = [], ...others } = getRecordOrEmptyObject(value);
  const isKnown = version === 1 && Object.keys(others).length === 0;
  if (!isKnown || !isList(include) || !isList(exclude)) throw new Error('Not a policy.');
  validateProjectSecretPaths(include);
  // The slash would leave an empty last part, which the validation refuses. The returned list
  // keeps it, because it marks a folder.
  validateProjectSecretPaths(exclude.map(withoutSlash));
  return { version, include, exclude };
}

export async function readPolicy({ root }: HandoffWorkspace): Promise<ProjectTransferPolicy> {
  const file = await readOwnedFile(await safePath(root, FILE));
  // A missing file is no error and means that there are no extra rules.
  if (!file) return { version: 1, include: [], exclude: [] };
  try {
    return parse(file.bytes.toString());
  } catch (error) {
    return throwHandoffError(
      'Invalid vostrel-handoff.json. Use version 1 with include (exact ignored file paths) and exclude (exact paths, ending in / for directories). Wildcards are literal filenames.',
      error,
    );
  }
}

/**
 * With the entry `a/`, both `a` and `a/b` are excluded, but `ab` isn't, since `ab/` doesn't start
 * with `a/`.
 */
export const policyExcludes = (path: string, { exclude }: ProjectTransferPolicy): boolean =>
  exclude.some((entry) => (entry.endsWith('/') ? `${path}/`.startsWith(entry) : path === entry));
