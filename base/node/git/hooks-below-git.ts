import { existsSync } from 'node:fs';
import { basename, dirname, join, normalize } from 'node:path';
import { succeeds } from '../../common/succeeds';
import { readFileIfPresent, writePrivateFileAtomically } from '../private-file';
import { runProgram } from '../run-program';
import { commonFolderOf, gitFolderOf } from './git-folder';
import { areHooksOff, type GitSetting, withGitSettings } from './git-settings';

const TIMEOUT_MS = 10_000;

/** Of git's commands those that run hooks; the option has git say where they are. */
const MAY_RUN_HOOKS =
  /^(?:am|branch|checkout|cherry-pick|commit|fetch|hook|merge|pull|push|rebase|reset|revert|switch|tag|update-ref|worktree|--git-path)$/;

export const mayRunHooks = (args: readonly string[]): boolean =>
  args.some((word) => MAY_RUN_HOOKS.test(word));

/** In a pattern of git's, the character itself. */
const literally = (path: string) => path.replace(/[\\*?[\]]/g, '\\$&');
const quoted = (text: string) => `"${text.replace(/[\\"]/g, '\\$&')}"`;

/**
 * In a linked worktree `.git` is a file, so that git finds no hooks in a folder that its settings name below
 * it, such as ".git/hooks". These settings name the whole path, and only to the worktrees of this
 * repository: what runs there may well use others.
 */
export async function settingsForHooks(
  folder: string,
  gitPath: string,
  env: NodeJS.ProcessEnv = process.env,
): Promise<GitSetting[]> {
  const own = areHooksOff() ? null : gitFolderOf(folder);
  // Nearly all commands go on at once: only a linked worktree has this file.
  if (!own || !existsSync(join(own, 'commondir'))) return [];
  const common = await commonFolderOf(own);
  if (basename(common) !== '.git') return [];
  const ask = ['config', '--type=path', '--null', '--get', 'core.hooksPath'];
  // Where git gives no answer, the command itself says why.
  const { stdout } = await runProgram(gitPath, ask, { cwd: folder, env, timeoutMs: TIMEOUT_MS });
  const named = normalize(stdout.toString().replace(/\0$/, ''));
  if (!/^\.git(?:\/|$)/.test(named)) return [];
  const hooks = join(dirname(common), named);
  const file = join(own, 'vostrel-hooks');
  const text = `[core]\n\thooksPath = ${quoted(hooks)}\n`;
  const isThere = (await readFileIfPresent(file).catch(() => null)) === text;
  if (!isThere && !(await succeeds(writePrivateFileAtomically(file, text)))) {
    // On a full disk, say. That other repositories then have the same hooks is better than none here.
    return [{ key: 'core.hooksPath', value: hooks }];
  }
  return [{ key: `includeIf.gitdir:${literally(join(common, 'worktrees'))}/*.path`, value: file }];
}

/** The environment in which a command finds the hooks that it may run. */
export async function withHooks(
  args: readonly string[],
  folder: string,
  gitPath: string,
  env: NodeJS.ProcessEnv = process.env,
): Promise<NodeJS.ProcessEnv> {
  if (!mayRunHooks(args)) return env;
  const settings = await settingsForHooks(folder, gitPath, env);
  return settings.length > 0 ? withGitSettings(env, settings) : env;
}
