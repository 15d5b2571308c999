import { GIT_LIST_MAX_OUTPUT_BYTES, resolvedGitPath } from '../../../../../../base/node/git';
import { describeRunFailure } from '../../../../../../base/node/git/run-command';
import {
  matchingAllowedProjectRoots,
  withRevalidatedAllowedProjectDirectory,
} from '../../files/allowed-directory';
import type { AllowedRoot } from '../../files/allowed-roots';
import { runInVerifiedFolder } from '../../files/verified-folder';

const GIT_DIFF_TIMEOUT_MS = 60_000;

/** What git printed, untrimmed. */
export type GitReader = (...args: string[]) => Promise<string>;

/** Runs git in a folder that is itself trusted, and stays the same folder until git is done. */
export const runGitForAllowedProject = (
  args: readonly string[],
  directory: string,
  trustedRoots: Iterable<AllowedRoot>,
): Promise<string> =>
  withRevalidatedAllowedProjectDirectory(directory, trustedRoots, async ({ path, stat }) => {
    const result = await runInVerifiedFolder(path, stat, [resolvedGitPath, ...args], {
      // A reader must not keep an agent or the user from committing.
      env: { ...process.env, GIT_OPTIONAL_LOCKS: '0' },
      timeoutMs: GIT_DIFF_TIMEOUT_MS,
      maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES,
    });
    if (result.code === 0) return result.stdout.toString();
    throw new Error(result.stderr || describeRunFailure('Git', result));
  });

export interface AllowedProject {
  root: string;
  /** The trusted roots that are this very folder. */
  trustedRoots: AllowedRoot[];
  git: GitReader;
}

export async function openAllowedProject(
  root: string,
  allowedRoots: Iterable<AllowedRoot>,
): Promise<AllowedProject> {
  const trustedRoots = await matchingAllowedProjectRoots(root, allowedRoots);
  if (trustedRoots.length === 0) throw new Error('Project path is not registered');
  return {
    root,
    trustedRoots,
    git: (...args) => runGitForAllowedProject(args, root, trustedRoots),
  };
}
