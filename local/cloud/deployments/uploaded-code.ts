import { basename, extname } from 'node:path';
import { runCommand } from '../../../base/node/git';
import type { ProjectFiles } from '../../../base/node/project/project-files';
import { getGitExecutablePath } from '../git-host/host-git';
import { listFilesWithGit } from './saved-files';

/** Matches code that visitors may upload. JavaScript is missing, because the app may have compiled it when it started. */
export const UPLOADABLE = /\.(?:sql|py|rb|pl|php|[cm]?ts|go|java|cs|rs|kt)$/i;

/** The committed programs that may write backups. */
const PROGRAMS = ['*js', '*ts', '*.py', '*.rb', '*.php', '*.go', '*.sh', '*package.json'];
/** Matches lists of the extensions that an app accepts, such as `['.py', '.sql']`. */
const EXTENSION_LIST = /\[(?:\s*["'`]\.\w+["'`],?)+\s*\]/g;
/** Matches the fixed beginning of a file name in code: `backup-` in `backup-${date}.sql`, but nothing in `${date}.sql`. */
const FIXED_BEGINNING = /^[a-z\d*][\w.*-]*(?=[$%{]|$)/;
/** Matches the beginning of a variable extension: `.${format}` in JavaScript, or `.{format}` in Python. */
const VARIABLE_EXTENSION = String.raw`\.\$?\{[a-z]`;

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
 * Returns whether a file that the app has saved is code from a visitor. It may be a copy instead if one of the app's
 * own files has the same name. It may also be a backup if a committed program contains a name with the same or a
 * variable extension, unless all these names begin differently.
 */
export async function isUploadedCode(
  appFolder: string,
  path: string,
  ownFiles: ReadonlySet<string>,
): Promise<boolean> {
  if (!UPLOADABLE.test(path)) return false;
  const name = basename(path).toLowerCase();
  if ([...ownFiles].some((file) => basename(file).toLowerCase() === name)) return false;
  const extension = extname(name);
  const searched = [extension, '.${', '.{'].flatMap((text) => ['-e', text]);
  const args = ['grep', '--no-color', '-hiIF', ...searched, '--', ...PROGRAMS];
  const { code, stdout, spawnError } = await runCommand(getGitExecutablePath(), args, appFolder);
  // Exit code 1 means that git has found nothing. If git fails, the file stays private.
  if (code > 1 || spawnError !== undefined) return false;
  const text = stdout.toLowerCase().replace(EXTENSION_LIST, '');
  const ending = `(?:\\${extension}\\b|${VARIABLE_EXTENSION})`;
  const names = text.match(new RegExp(`(?<![\\w.*$%{}-])[\\w.*$%{}-]*${ending}`, 'g')) ?? [];
  return names.every((written) => {
    const [beginning] = FIXED_BEGINNING.exec(written) ?? [];
    return beginning !== undefined && !name.startsWith(beginning);
  });
}
