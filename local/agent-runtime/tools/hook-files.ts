import { realpath } from 'node:fs/promises';
import { basename, dirname, resolve } from 'node:path';
import { SETTING } from '../../../base/common/setting-names';
import { runGit } from '../../../base/node/git';
import { isInside, resolveInside } from './contained-path';

/** Some tools let git call a folder "_" of their own, whose files only call those beside it. */
const CALLERS = '_';

/** Whether git would run the file as one of the repository's own hooks. */
export async function isHookFile(folder: string, path: string): Promise<boolean> {
  const gitPath = process.env[SETTING.gitPath] || 'git';
  const ask = ['config', '--type=path', '--get', 'core.hooksPath'];
  const configured = await runGit(ask, folder, { gitPath }).catch(() => '');
  if (!configured) return false;
  const place = resolve(folder, configured);
  const hooks = await realpath(place).catch(() => place);
  const file = await resolveInside(folder, path);
  return isInside(basename(hooks) === CALLERS ? dirname(hooks) : hooks, file);
}
