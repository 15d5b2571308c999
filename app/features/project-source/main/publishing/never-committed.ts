import {
  type GitRunOptions,
  isPrivateEnvFile,
  runGitAndSplitOutputAtNul,
  splitAtNul,
} from '../../../../../base/node/git';
import { listSubmodulesWithOnlyUserChanges } from './submodule-changes';

/** Matches a newly added and staged file in the output of `git status --porcelain=v2`. */
const ADDED = /^1 A. (?:\S+ ){6}(.+)$/s;

/** Lists the changes that Vostrel never commits, such as staged `.env` files. */
export async function listUncommittableChanges(
  root: string,
  gitStatus: string,
  gitOptions: GitRunOptions = {},
): Promise<string[]> {
  // Cheap check for newly added .env files, so that a long git status rarely has to be parsed.
  const mayHaveSecrets = /(?:^|\0)1 A[^\0]*\.env/i.test(gitStatus);
  const addedFiles = mayHaveSecrets
    ? splitAtNul(gitStatus).flatMap((record) => ADDED.exec(record)?.[1] ?? [])
    : [];
  const stagedEnvFiles = addedFiles.filter(isPrivateEnvFile);
  // Lists staged files that match git's ignore rules.
  const listIgnored = ['ls-files', '--cached', '--ignored', '--exclude-standard', '-z', '--'];
  const [submodules, ignoredEnvFiles] = await Promise.all([
    listSubmodulesWithOnlyUserChanges(root, gitStatus, gitOptions),
    stagedEnvFiles.length > 0
      ? runGitAndSplitOutputAtNul(
          ['--literal-pathspecs', ...listIgnored, ...stagedEnvFiles],
          root,
          gitOptions,
        )
      : [],
  ]);
  return [...submodules, ...ignoredEnvFiles];
}
