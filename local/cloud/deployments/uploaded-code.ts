import { basename } from 'node:path';
import { hasGitEntry, runCommand } from '../../../base/node/git';
import type { ProjectFiles } from '../../../base/node/project/project-files';
import { getGitExecutablePath } from '../git-host/host-git';
import { listFilesWithGit } from './saved-files';

/** Matches code that visitors may upload. JavaScript is missing, because the app may have compiled it when it started. */
export const UPLOADABLE = /\.(?:sql|py|rb|pl|php|[cm]?ts|go|java|cs|rs|kt)$/i;

/** Matches the committed programs that may write backups. */
const PROGRAMS = ['*js', '*ts', '*.py', '*.rb', '*.php', '*.go', '*.sh', '*package.json'];

/** Finds the code files that an app has saved in its folder: those that are neither committed nor built. */
export async function findSavedCode(
  appFolder: string,
  isBuiltFile: ProjectFiles['has'],
): Promise<string[]> {
  const savedCode: string[] = [];
  // If git fails, no file counts as saved by the app, so that visitors can't read committed code.
  const uncommittedFiles = await listFilesWithGit(
    appFolder,
    'ls-files',
    '--others',
    '--exclude=node_modules',
  ).catch(() => []);
  for (const path of uncommittedFiles) {
    if (UPLOADABLE.test(path) && !(await isBuiltFile(path))) savedCode.push(path);
  }
  return savedCode;
}

/**
 * Returns whether a file that the app has saved is code from a visitor. If the server or another committed program
 * contains the file's name, it may be a backup instead. Names can be composed, such as `backup-${date}.sql`, so this
 * function searches for the first word and the extension, close to each other in the same statement.
 */
export async function isUploadedCode(
  appFolder: string,
  path: string,
  serverCode: ReadonlyMap<string, string>,
): Promise<boolean> {
  if (!UPLOADABLE.test(path)) return false;
  const [, word, extension] = /^[^a-z]*([a-z]*).*(\.\w+)$/i.exec(basename(path)) ?? [];
  const name = new RegExp(`(?<=${word}[^;\\n]{0,99})\\${extension}\\b`, 'i');
  if ([...serverCode.values()].some((text) => name.test(text))) return false;
  if (!hasGitEntry(appFolder)) return true;
  const pattern = `${word}[^;]{0,99}\\${extension}($|[^[:alnum:]_])`;
  const args = ['grep', '-qiIE', '-e', pattern, '--', ...PROGRAMS];
  const { code, spawnError } = await runCommand(getGitExecutablePath(), args, appFolder);
  // Exit code 1 means that git has found nothing. If git fails, the file stays private.
  return code === 1 && spawnError === undefined;
}
