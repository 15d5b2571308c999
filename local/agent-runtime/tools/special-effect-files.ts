import { realpath } from 'node:fs/promises';
import { basename, dirname, resolve } from 'node:path';
import { IGNORE_CHANGE_WARNING } from '../../../base/common/collaborator-permissions';
import { RULES_FILE } from '../../../base/common/rules-file';
import { isCollaboratorWorktree, returnOnGitError, runGit } from '../../../base/node/git';
import { isPathInside, resolvePathInside } from './contained-path';
import { getGitPath } from './runtime-git-path';

/**
 * Some tools, such as Husky, set `core.hooksPath` to a folder named `_`, whose scripts only call the hooks in its
 * parent folder.
 */
const HOOK_CALLERS_FOLDER = '_';

/** Returns whether git would run the file as a hook of the repository. */
async function isHookFile(folder: string, path: string): Promise<boolean> {
  const readSetting = ['config', '--type=path', '--get', 'core.hooksPath'];
  const configuredPath = await runGit(readSetting, folder, { gitPath: getGitPath() }).catch(
    returnOnGitError(''),
  );
  if (!configuredPath) return false;

  const hooksPath = resolve(folder, configuredPath);
  const realHooksPath = await realpath(hooksPath).catch(() => hooksPath);
  const hasCallersOnly = basename(realHooksPath) === HOOK_CALLERS_FOLDER;
  const hooksFolder = hasCallersOnly ? dirname(realHooksPath) : realHooksPath;
  return isPathInside(hooksFolder, await resolvePathInside(folder, path));
}

async function isRulesFile(folder: string, path: string): Promise<boolean> {
  const file = await resolvePathInside(folder, path);
  const rules = await resolvePathInside(folder, RULES_FILE).catch(() => file);
  // Ignores upper and lower case when comparing the paths, because some file systems don't distinguish between them.
  return file.toUpperCase() === rules.toUpperCase();
}

async function revealsFiles(folder: string, path: string): Promise<boolean> {
  const file = await resolvePathInside(folder, path);
  return basename(file).toLowerCase() === '.gitignore' && !(await isCollaboratorWorktree(folder));
}

export async function getWarningAboutFileChange(
  folder: string,
  path: string,
  isRequestedByCollaborator: boolean,
): Promise<string> {
  if (await isHookFile(folder, path))
    return 'This file is a git hook: git will run it on your computer without asking you.';
  if (isRequestedByCollaborator && (await isRulesFile(folder, path))) {
    return 'Agents follow the instructions in this file for everyone’s prompts, including yours.';
  }
  if (isRequestedByCollaborator && (await revealsFiles(folder, path))) {
    return IGNORE_CHANGE_WARNING;
  }
  return '';
}
