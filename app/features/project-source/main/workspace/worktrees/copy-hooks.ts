import { existsSync } from 'node:fs';
import { devNull } from 'node:os';
import { isAbsolute, join, normalize } from 'node:path';
import {
  findGitFolder,
  parseGitSettings,
  resolveCommonGitFolder,
} from '../../../../../../base/node/git';
import { run } from '../run-command';
import { copyUncommittedFiles, readPathsFromGitOutput } from './carry-changes';

/** Matches git settings that can change where git looks for hooks. */
const HOOK_LOCATION_SETTINGS =
  /^(?:core\.hookspath|extensions\.worktreeconfig|hook\..*|includeif\..*)$/;

export interface ProjectHooks {
  /** The folder with the hooks if it is inside the project, otherwise null. */
  folder: string | null;
  /** False only if the project certainly has no post-checkout hook. */
  mayHavePostCheckoutHook: boolean;
}

/** Finds the folder with the project's hooks, and checks whether the project might have a post-checkout hook. */
export async function findProjectHooks(project: string): Promise<ProjectHooks> {
  const settings = parseGitSettings(await run('git', ['config', '--list', '--null'], project));
  // Ignores the null device, because Vostrel itself sets `core.hooksPath` to this value to disable hooks.
  const hooksSetting = settings.findLast(
    ({ key, value }) => key === 'core.hookspath' && value !== devNull,
  );
  const hooksFolder = normalize(hooksSetting?.value || '.');
  // Only hooks inside the project folder can be missing in a new worktree.
  const isInside = !isAbsolute(hooksFolder) && hooksFolder !== '.' && !hooksFolder.startsWith('..');
  const common = await resolveCommonGitFolder(findGitFolder(project) ?? project);
  return {
    folder: isInside ? hooksFolder : null,
    mayHavePostCheckoutHook:
      // With one of these settings, git may run hooks that aren't in the default folder `.git/hooks`.
      settings.some(({ key }) => HOOK_LOCATION_SETTINGS.test(key)) ||
      existsSync(join(common, 'hooks/post-checkout')),
  };
}

/**
 * Copies the project's hooks to a new worktree if git ignores their folder. Without them, the worktree would accept
 * commits that the project refuses.
 */
export async function copyHooksIgnoredByGit(
  project: string,
  worktree: string,
  { folder }: ProjectHooks,
): Promise<void> {
  if (!folder) return;
  const ignored = ['ls-files', '-z', '--others', '--ignored', '--exclude-standard', '--', folder];
  const toCopy = await readPathsFromGitOutput(project, '--literal-pathspecs', ...ignored);
  await copyUncommittedFiles(project, worktree, { gone: [], toCopy, submodules: [] });
}
