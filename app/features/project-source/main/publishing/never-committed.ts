import {
  type GitRunOptions,
  isPrivateEnvFile,
  runGitListCommand,
  splitAtNul,
} from '../../../../../base/node/git';
import { listCarriedSubmodules } from './open-submodule';

/** Matches a newly added and staged file in the output of `git status --porcelain=v2`. */
const ADDED = /^1 A. (?:\S+ ){6}(.+)$/s;

/**
 * Lists entries of a git status that no commit will include: submodules in which only the user's copied changes are
 * uncommitted, and staged files with secrets.
 */
export async function listNeverCommitted(
  root: string,
  gitStatus: string,
  run: GitRunOptions = {},
): Promise<string[]> {
  const added = /(?:^|\0)1 A[^\0]*\.env/i.test(gitStatus)
    ? splitAtNul(gitStatus).flatMap((record) => ADDED.exec(record)?.[1] ?? [])
    : [];
  const secrets = added.filter(isPrivateEnvFile);
  const ignored = ['ls-files', '--cached', '--ignored', '--exclude-standard', '-z', '--'];
  const [carried, leftOut] = await Promise.all([
    listCarriedSubmodules(root, gitStatus, run),
    secrets.length > 0
      ? runGitListCommand(['--literal-pathspecs', ...ignored, ...secrets], root, run)
      : [],
  ]);
  return [...carried, ...leftOut];
}
