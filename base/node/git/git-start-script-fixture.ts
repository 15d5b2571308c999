/*
 * Writes a copy of scripts/git.sh that starts a given git, by default the one that the shell
 * finds. It can also pass that copy to the git setup of this process as VOSTREL_GIT_BIN.
 */
import { execFile } from 'node:child_process';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { bootstrapGitEnvironment } from './git-environment';

export async function installGitWrapper(folder: string, realGitPath?: string): Promise<string> {
  const { stdout } = await promisify(execFile)('sh', ['-c', 'command -v git']);
  const script = await readFile(join(import.meta.dirname, '../../../scripts/git.sh'), 'utf8');
  const path = join(folder, 'our-git');
  await writeFile(path, script.replace('@git@', `'${realGitPath ?? stdout.trim()}'`), {
    mode: 0o755,
  });
  return path;
}

export async function installGitWrapperForThisProcess(
  folder: string,
  realGitPath?: string,
): Promise<void> {
  const env = {
    PATH: process.env.PATH,
    VOSTREL_GIT_BIN: await installGitWrapper(folder, realGitPath),
  };
  bootstrapGitEnvironment(folder, folder, env);
}
