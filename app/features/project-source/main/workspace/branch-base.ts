import { findSettingValue, parseGitSettings } from '../../../../../base/node/git';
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
    ofRepository: findSettingValue(settings, 'vostrel.basebranch'),
    of: (branch: string) => findSettingValue(settings, keyOf(branch)),
    hasNotes: settings.some(({ key }) => key.startsWith('branch.')),
  };
}
