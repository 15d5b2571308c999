import { basename } from 'node:path';
import { findSettingValue, parseGitSettings } from '../../../../../base/node/git';
import { run } from './run-command';
import { WORKTREE_BRANCH_PREFIX } from './worktrees/worktree-names';

/**
 * Returns the name of the git setting that stores a branch's base. Git deletes the setting together with the branch.
 */
const keyOf = (branch: string) => `branch.${branch}.vostrelbase`;

/** Matches the git settings that store a base branch, for the whole repository or for a single branch. */
export const BASE_SETTINGS = '^(vostrel\\.basebranch|branch\\..*\\.vostrelbase)$';

/** Stores the base of a chat's branch. Commits of the base branch then don't count as the chat's. */
export const storeBranchBase = (folder: string, branch: string, base: string): Promise<unknown> =>
  run('git', ['config', '--local', keyOf(branch), base], folder);

interface BaseBranchSettings {
  /** The default base branch, for branches that have no base of their own. */
  ofRepository: string | undefined;
  /** Returns the base branch that the git settings store for this branch. */
  of: (branch: string) => string | undefined;
  hasBranchSettings: boolean;
}

/** Parses the output of `git config` for the settings that match `BASE_SETTINGS`. */
export function parseBaseBranchSettings(gitConfigOutput: string): BaseBranchSettings {
  const settings = parseGitSettings(gitConfigOutput);
  return {
    ofRepository: findSettingValue(settings, 'vostrel.basebranch'),
    of: (branch: string) => findSettingValue(settings, keyOf(branch)),
    hasBranchSettings: settings.some(({ key }) => key.startsWith('branch.')),
  };
}

/** Returns the user's branch that a chat is based on, directly or through other chats. Empty if it is unknown. */
export function findUserBranch(
  { of: getBase }: BaseBranchSettings,
  chatWorktree: string,
  currentBranch: string,
): string {
  const isOfChat = (name: string) => name.startsWith(WORKTREE_BRANCH_PREFIX);
  // If the agent has renamed the chat's branch, git has also renamed the setting with its base.
  const hasBase = isOfChat(currentBranch) || getBase(currentBranch);
  let branch = hasBase ? currentBranch : WORKTREE_BRANCH_PREFIX + basename(chatWorktree);
  const visited = new Set<string>();
  do {
    visited.add(branch);
    branch = getBase(branch) ?? '';
  } while (isOfChat(branch) && !visited.has(branch));
  return isOfChat(branch) ? '' : branch;
}
