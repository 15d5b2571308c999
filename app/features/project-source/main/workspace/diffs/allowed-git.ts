import {
  createGitEnvironment,
  GIT_LIST_MAX_OUTPUT_BYTES,
  GitUnanswered,
  getCheckoutRoot,
  getFsyncSettingsNotSetByUser,
  resolvedGitPath,
  withGitSettings,
} from '../../../../../../base/node/git';
import { describeRunFailure } from '../../../../../../base/node/git/run-command';
import { withRevalidatedAllowedProjectDirectory } from '../../files/allowed-directory';
import type { AllowedRoot } from '../../files/allowed-roots';
import { runInVerifiedFolder } from '../../files/verified-folder';

const GIT_DIFF_TIMEOUT_MS = 60_000;

/** Runs git and returns its output, untrimmed. */
export type GitReader = (...args: string[]) => Promise<string>;

export interface AllowedProject {
  /** The folder's path, with all symbolic links resolved. */
  root: string;
  /** The top-level folder of the repository, to which git's paths are relative. It may be a parent of `root`. */
  topLevel: string;
  /** The entries in the list of trusted folders that refer to this folder. */
  trustedRoots: AllowedRoot[];
  git: GitReader;
}

/**
 * Calls `read` with functions that run git in a trusted folder. Throws if the folder is replaced by another one in the
 * meantime.
 */
export const withAllowedProject = <Result>(
  directory: string,
  allowedRoots: Iterable<AllowedRoot>,
  read: (project: AllowedProject) => Promise<Result>,
): Promise<Result> =>
  withRevalidatedAllowedProjectDirectory(
    directory,
    allowedRoots,
    ({ path, stat, matchingRoots }) => {
      const topLevel = getCheckoutRoot(path);
      const inTopLevel = topLevel === path ? [] : ['-C', topLevel];
      return read({
        root: path,
        topLevel,
        trustedRoots: matchingRoots,
        async git(...args) {
          const env = withGitSettings(
            process.env,
            await getFsyncSettingsNotSetByUser(path, resolvedGitPath),
          );
          const result = await runInVerifiedFolder(
            path,
            stat,
            [resolvedGitPath, ...inTopLevel, ...args],
            {
              // Keeps git from locking the index, because agents and the user must be able to commit at the same time.
              env: { ...createGitEnvironment(env), GIT_OPTIONAL_LOCKS: '0' },
              timeoutMs: GIT_DIFF_TIMEOUT_MS,
              maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES,
            },
          );
          if (result.code === 0) return result.stdout.toString();
          const message = result.stderr || describeRunFailure('Git', result);
          throw result.failure ? new GitUnanswered(message) : new Error(message);
        },
      });
    },
  );

export const runGitForAllowedProject = (
  args: readonly string[],
  directory: string,
  trustedRoots: Iterable<AllowedRoot>,
): Promise<string> => withAllowedProject(directory, trustedRoots, ({ git }) => git(...args));
