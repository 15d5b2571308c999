import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { getErrorMessage } from '../../common/message-of';
import { readFileIfPresent } from '../private-file';
import { findGitFolder, getCheckoutRoot, resolveCommonGitFolder } from './git-folder';
import { type GitRunOptions, runGit } from './run-git';

/**
 * Turns off git's setting `core.ignorecase` if the disk distinguishes upper case from lower case. Git chooses the
 * setting's value only when it creates a repository, so the value can be wrong after the repository was copied from
 * another computer. If a user then renames `Logo.png` to `logo.png`, the next commit would lack this file.
 */
export async function correctIgnoreCaseSetting(
  checkout: string,
  gitOptions: GitRunOptions = {},
): Promise<void> {
  const gitFolder = findGitFolder(checkout);
  if (!gitFolder || existsSync(join(getCheckoutRoot(checkout), '.GIT'))) return;
  const settings = await readFileIfPresent(join(await resolveCommonGitFolder(gitFolder), 'config'));
  if (!/^\s*ignorecase\s*=\s*true\s*$/im.test(settings ?? '')) return;
  const correct = ['config', '--replace-all', 'core.ignorecase', 'false'];
  await runGit(correct, checkout, gitOptions).catch((error) =>
    console.warn('[git]', getErrorMessage(error)),
  );
}
