import {
  type GitRunOptions,
  isPrivateEnvFile,
  listWithGit,
  splitAtNul,
} from '../../../../../base/node/git';
import { listCarriedSubmodules } from './open-submodule';

/** In the long form of git's status, a new file that is staged. */
const ADDED = /^1 A. (?:\S+ ){6}(.+)$/s;

/**
 * Of what a status tells all that lies open for good: what came to a chat with its submodules, and files with
 * secrets that are still staged after a commit has left them out.
 */
export async function listNeverCommitted(
  root: string,
  status: string,
  run: GitRunOptions = {},
): Promise<string[]> {
  const added = /(?:^|\0)1 A[^\0]*\.env/i.test(status)
    ? splitAtNul(status).flatMap((record) => ADDED.exec(record)?.[1] ?? [])
    : [];
  const secrets = added.filter(isPrivateEnvFile);
  const ignored = ['ls-files', '--cached', '--ignored', '--exclude-standard', '-z', '--'];
  const [carried, leftOut] = await Promise.all([
    listCarriedSubmodules(root, status, run),
    secrets.length > 0
      ? listWithGit(['--literal-pathspecs', ...ignored, ...secrets], root, run)
      : [],
  ]);
  return [...carried, ...leftOut];
}
