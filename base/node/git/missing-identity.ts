import { hasText } from '../../common/non-empty-text';
import { returnOnGitError } from './git-failures';
import { findSettingValue, parseGitSettings } from './parse-git-output';
import { type GitRunOptions, runGit } from './run-git';

export type IdentityPart = 'name' | 'email';

/**
 * Returns which parts of the author's identity are missing for a commit in this folder. They can be set by environment
 * variables or by git's settings.
 */
export async function findMissingGitIdentityFields(
  folder: string,
  gitOptions: GitRunOptions = {},
): Promise<IdentityPart[]> {
  const { env = process.env } = gitOptions;
  const read = ['config', '--null', '--get-regexp', '^user\\.(name|email)$'];
  const settings = parseGitSettings(
    await runGit(read, folder, gitOptions).catch(returnOnGitError('')),
  );
  const name = env.GIT_AUTHOR_NAME ?? findSettingValue(settings, 'user.name');
  const email = env.GIT_AUTHOR_EMAIL ?? findSettingValue(settings, 'user.email');
  const identity = { name, email };
  return (['name', 'email'] as const).filter((part) => !hasText(identity[part]));
}
