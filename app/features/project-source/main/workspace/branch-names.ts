import { getBranchName, readCurrentBranch } from '../../../../../base/node/git';
import { getOutputOrNull, run } from './run-command';

/** Returns whether the name is certainly valid, so that it needn't be checked with git. */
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
export async function readCheckedOutBranch(folder: string): Promise<string | null> {
  const currentBranch = await readCurrentBranch(folder);
  if (currentBranch) return getBranchName(currentBranch.ref);
  const ref = await getOutputOrNull(run('git', ['symbolic-ref', '--quiet', 'HEAD'], folder));
  return ref && getBranchName(ref);
}
