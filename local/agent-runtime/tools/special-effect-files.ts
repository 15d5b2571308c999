import { realpath } from 'node:fs/promises';
import { basename, dirname, resolve } from 'node:path';
import { IGNORE_CHANGE_WARNING } from '../../../base/common/collaborator-permissions';
import { RULES_FILE } from '../../../base/common/rules-file';
import { isCollaboratorWorktree, returnOnGitError, runGit } from '../../../base/node/git';
import { isInside, resolvePathInside } from './contained-path';
import { getGitPath } from './runtime-git-path';

/** Some tools let git call a folder "_" of their own, whose files only call those beside it. */
const CALLERS = '_';

/** Whether git would run the file as one of the repository's own hooks. */
async function isHookFile(folder: string, path: string): Promise<boolean> {
  const ask = ['config', '--type=path', '--get', 'core.hooksPath'];
  const configured = await runGit(ask, folder, { gitPath: getGitPath() }).catch(
    returnOnGitError(''),
  );
  if (!configured) return false;
  const place = resolve(folder, configured);
  const hooks = await realpath(place).catch(() => place);
  const file = await resolvePathInside(folder, path);
  return isInside(basename(hooks) === CALLERS ? dirname(hooks) : hooks, file);
}

/** Whether the file is, or could become, the one that agents take for the user's own words. */
async function isRulesFile(folder: string, path: string): Promise<boolean> {
  const file = await resolvePathInside(folder, path);
  // A link that leads nowhere yet may lead to this very file.
  const rules = await resolvePathInside(folder, RULES_FILE).catch(() => file);
  // Some file systems take small letters for capital ones.
  return file.toUpperCase() === rules.toUpperCase();
}

/** Whether guests could read more once the file is another one. */
async function showsFiles(folder: string, path: string): Promise<boolean> {
  const file = await resolvePathInside(folder, path);
  return basename(file).toLowerCase() === '.gitignore' && !(await isCollaboratorWorktree(folder));
}

/** What a change of the file does beyond the file, in a sentence for the user; empty for most. */
export async function describeSpecialEffectOfFile(
  folder: string,
  path: string,
  isForGuest: boolean,
): Promise<string> {
  if (await isHookFile(folder, path)) return 'Git runs this file by itself.';
  if (isForGuest && (await isRulesFile(folder, path))) {
    return 'Agents follow what this file says, in your own prompts, too.';
  }
  if (isForGuest && (await showsFiles(folder, path))) {
    return IGNORE_CHANGE_WARNING;
  }
  return '';
}
