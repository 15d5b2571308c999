import { getBranchName, readCurrentBranch } from '../../../../../base/node/git';
import { run, textOrNull } from './run';

/** Returns whether the name is valid for certain, so that git needn't be asked. */
const isPlainName = (name: string): boolean =>
  /^\w[\w-]*(\/\w[\w-]*)*$/.test(name) && name !== 'HEAD';

/**
 * Returns the branch name without surrounding spaces, or throws if it is invalid. Call this for every name from a user
 * or another program before you pass it to git.
 */
export async function validateBranchName(
  folder: string,
  branchName: string,
  label = 'Branch',
): Promise<string> {
  const name = branchName.trim();
  if (!name) throw new Error(`${label} is required`);
  if (!isPlainName(name)) await run('git', ['check-ref-format', '--branch', name], folder);
  return name;
}

/** Returns null if no branch is checked out. */
export async function checkedOutBranch(folder: string): Promise<string | null> {
  const ref =
    (await readCurrentBranch(folder))?.ref ??
    (await textOrNull(run('git', ['symbolic-ref', '--quiet', 'HEAD'], folder)));
  return ref && getBranchName(ref);
}
