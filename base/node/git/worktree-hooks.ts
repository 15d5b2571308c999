import { existsSync } from 'node:fs';
import { basename, dirname, join, normalize } from 'node:path';
import { succeeds } from '../../common/succeeds';
import { readFileIfPresent, writePrivateFileAtomically } from '../private-file';
import { runProgram } from '../run-program';
import { findGitFolder, resolveCommonGitFolder } from './git-folder';
import { areGitHooksDisabled, type GitSetting, withGitSettings } from './git-settings';

const TIMEOUT_MS = 10_000;

/** Matches the git commands that run hooks, and the option `--git-path`, which prints the path of the hooks. */
const MAY_RUN_HOOKS =
  /^(?:am|branch|checkout|cherry-pick|commit|fetch|hook|merge|pull|push|rebase|reset|revert|switch|tag|update-ref|worktree|--git-path)$/;

export const canGitCommandRunHooks = (gitArguments: readonly string[]): boolean =>
  gitArguments.some((word) => MAY_RUN_HOOKS.test(word));

/** Escapes the special characters of git's patterns. */
const escapePattern = (path: string) => path.replace(/[\\*?[\]]/g, '\\$&');
const quoteValue = (text: string) => `"${text.replace(/[\\"]/g, '\\$&')}"`;

/**
 * Returns the settings with which git finds a repository's hooks in linked worktrees. If `core.hooksPath` is a relative
 * path such as `.git/hooks`, git finds no hooks there, because `.git` is a file in a linked worktree. The settings
 * therefore contain the absolute path. They apply only to this repository's worktrees, so that they don't affect other
 * repositories that the same command uses.
 */
export async function getHookPathSettings(
  folder: string,
  gitPath: string,
  env: NodeJS.ProcessEnv = process.env,
): Promise<GitSetting[]> {
  const gitFolder = areGitHooksDisabled() ? null : findGitFolder(folder);
  // Only the git folder of a linked worktree contains the file `commondir`.
  if (!gitFolder || !existsSync(join(gitFolder, 'commondir'))) return [];
  const commonGitFolder = await resolveCommonGitFolder(gitFolder);
  // The path `.git/hooks` only works if the git folder is called `.git`, which isn't so in a bare repository, for
  // example.
  if (basename(commonGitFolder) !== '.git') return [];
  const query = ['config', '--type=path', '--null', '--get', 'core.hooksPath'];
  // Ignores a failure of this query, because the caller's git command will fail for the same reason and report it.
  const { stdout } = await runProgram(gitPath, query, { cwd: folder, env, timeoutMs: TIMEOUT_MS });
  const hooksSetting = normalize(stdout.toString().replace(/\0$/, ''));
  if (!/^\.git(?:\/|$)/.test(hooksSetting)) return [];
  const hooks = join(dirname(commonGitFolder), hooksSetting);
  const file = join(gitFolder, 'vostrel-hooks');
  const text = `[core]\n\thooksPath = ${quoteValue(hooks)}\n`;
  let isFileReady = (await readFileIfPresent(file).catch(() => null)) === text;
  if (!isFileReady) isFileReady = await succeeds(writePrivateFileAtomically(file, text));
  // If the settings file can't be written, passes the path of the hooks directly to git. The path then also applies to
  // other repositories that the command uses.
  if (!isFileReady) return [{ key: 'core.hooksPath', value: hooks }];
  const worktrees = `${escapePattern(join(commonGitFolder, 'worktrees'))}/*`;
  return [{ key: `includeIf.gitdir:${worktrees}.path`, value: file }];
}

/** Returns the environment in which a git command finds the hooks that it may run. */
export async function getGitEnvironmentWithAllowedHooks(
  gitArguments: readonly string[],
  folder: string,
  gitPath: string,
  env: NodeJS.ProcessEnv = process.env,
): Promise<NodeJS.ProcessEnv> {
  if (!canGitCommandRunHooks(gitArguments)) return env;
  const settings = await getHookPathSettings(folder, gitPath, env);
  return settings.length > 0 ? withGitSettings(env, settings) : env;
}
