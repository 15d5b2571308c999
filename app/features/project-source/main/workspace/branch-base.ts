import { ifNothing, parseGitSettings, settingOf } from '../../../../../base/node/git';
import { run } from './run';

/** Git forgets it with the branch. */
const keyOf = (branch: string) => `branch.${branch}.vostrelbase`;

/** The settings that say with what a branch is compared. */
export const BASE_SETTINGS = '^(vostrel\\.basebranch|branch\\..*\\.vostrelbase)$';

/** Notes on which branch the work of a chat's own branch began: what that one has is none of the chat's. */
export const noteBranchBase = (folder: string, branch: string, base: string): Promise<unknown> =>
  run('git', ['config', '--local', keyOf(branch), base], folder);

/** From the settings that git lists by `BASE_SETTINGS`. */
export function readBranchBases(listing: string) {
  const settings = parseGitSettings(listing);
  return {
    /** For all branches of the repository. */
    ofRepository: settingOf(settings, 'vostrel.basebranch'),
    of: (branch: string) => settingOf(settings, keyOf(branch)),
    hasNotes: settings.some(({ key }) => key.startsWith('branch.')),
  };
}

/**
 * The commits that a chat's branch has from its user's, and that nobody has sent to the origin yet, by what
 * they are called. Empty for a repository that is not there at all.
 */
export async function findUnsentBase(
  worktree: string,
  branch: string,
): Promise<{ base: string; subjects: string[] }> {
  const git = (...args: string[]) => run('git', args, worktree);
  const settings = await git('config', '--null', '--get-regexp', BASE_SETTINGS).catch(
    ifNothing(''),
  );
  const base = readBranchBases(settings).of(branch) ?? '';
  const nothing = { base, subjects: [] };
  if (!base || !(await git('for-each-ref', '--count=1', 'refs/remotes/origin'))) return nothing;
  const begun = await git('merge-base', 'HEAD', `refs/heads/${base}`).catch(ifNothing(''));
  if (!begun) return nothing;
  const list = ['log', '--no-merges', '--format=%s', begun, '--not', '--remotes=origin', '--'];
  return { base, subjects: (await git(...list)).split('\n').filter(Boolean) };
}
