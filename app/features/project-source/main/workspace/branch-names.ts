import { branchNameOf, readCurrentBranch } from '../../../../../base/node/git';
import { run, textOrNull } from './run';

/** Names about which git need not be asked. */
const isPlainName = (name: string): boolean =>
  /^\w[\w-]*(\/\w[\w-]*)*$/.test(name) && name !== 'HEAD';

/** Every branch name that comes from outside passes here before git sees it. */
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

/** Null while no branch is checked out. */
export async function checkedOutBranch(folder: string): Promise<string | null> {
  const ref =
    (await readCurrentBranch(folder))?.ref ??
    (await textOrNull(run('git', ['symbolic-ref', '--quiet', 'HEAD'], folder)));
  return ref && branchNameOf(ref);
}
