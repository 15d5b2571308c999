import { lstatSync, statSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { dirname, isAbsolute, join, parse, relative, sep } from 'node:path';
import { mapWithConcurrency } from '../../common/map-with-concurrency';
import { returnOnGitError } from './git-failures';
import { findGitFolder, resolveCommonGitFolder } from './git-folder';
import { createOfflineGitEnvironment, type GitSetting } from './git-settings';
import { parseGitSettings, parseWorktrees } from './parse-git-output';
import { runGit } from './run-git';

/**
 * Matches the settings that make git or Git LFS run a program while it reads a repository's files or fetches. File
 * system monitors and external diffs are missing here, because the application disables them.
 */
const STARTS_PROGRAM = new RegExp(
  `^(?:${[
    'filter\\..*\\.(?:clean|smudge|process)',
    'diff\\..*\\.textconv',
    'core\\.(?:sshcommand|askpass|gitproxy|alternaterefscommand)',
    'credential\\.(?:.*\\.)?helper',
    'remote\\..*\\.(?:uploadpack|vcs)',
    // This setting can allow URLs that run a command, such as "ext::sh -c …".
    'protocol\\.(?:ext\\.)?allow',
    'gc\\.recentobjectshook',
    'lfs\\.extension\\..*\\.(?:clean|smudge)',
    'lfs\\.customtransfer\\..*\\.path',
  ].join('|')})$`,
  's',
);
const COMMAND_URL = /^(?:url\.)?ext::/;

const LFS_COMMAND =
  /^git[- ]lfs (?:clean|smudge(?: --skip)?|filter-process(?: --skip)?)(?: --)?(?: %f)?$/;

export interface ConfiguredProgram extends GitSetting {
  /** The path of the file that contains the setting. */
  file: string;
}

const runsProgram = ({ key, value }: GitSetting): boolean =>
  COMMAND_URL.test(key) ||
  COMMAND_URL.test(value) ||
  (value !== '' && STARTS_PROGRAM.test(key) && !LFS_COMMAND.test(value));

const INCLUDE_KEYS = '^include(if\\..*)?\\.path$';

/**
 * Throws an error if a path isn't valid UTF-8, because this code couldn't open such a file to check it, but git would
 * still use it.
 */
function assertText(path: string): void {
  if (!path.includes('\ufffd')) return;
  throw new Error(
    `This path contains invalid characters: ${path}. Rename the file or folder, then try again.`,
  );
}

/** Joins two paths without resolving "..", which has to be left to the operating system if there are symbolic links. */
const joinPaths = (folder: string, path: string) => (isAbsolute(path) ? path : `${folder}/${path}`);

/** Returns whether a file is inside the folder, but not in a `.git` folder. A `git pull` could change such a file. */
async function canPullChangeFile(folder: string, path: string): Promise<boolean> {
  const realFilePath = await realpath(path).catch(() => null);
  if (!realFilePath) return dirname(path) !== path && canPullChangeFile(folder, dirname(path));
  const relativePath = relative(folder, realFilePath);
  const names = relativePath.split(sep);
  return !isAbsolute(relativePath) && names[0] !== '..' && !names.includes('.git');
}

interface CheckState {
  /** The path of the folder that is being checked, with symbolic links resolved. */
  folder: string;
  seen: Set<string>;
}

/**
 * Finds the programs that git would run because of a settings file or any file that it includes. This also covers files
 * that git includes only under a condition, such as on a certain branch.
 */
async function findProgramsInSettingsFile(
  path: string,
  state: CheckState,
): Promise<ConfiguredProgram[]> {
  const { folder, seen } = state;
  assertText(path);
  const file = await realpath(path).catch(() => null);
  if (!file || seen.has(file)) return [];
  seen.add(file);

  const readFromFile = async (...options: string[]) => {
    // Runs git in the root folder of the file system, so that git doesn't read the settings of the repository that is
    // being checked.
    const gitArguments = ['config', '--file', file, '--null', ...options];
    const output = await runGit(gitArguments, parse(file).root, { preserveOutput: true });
    return parseGitSettings(output);
  };
  const settings = await readFromFile('--list');
  const programs = settings.map((setting) => ({ ...setting, file })).filter(runsProgram);

  const hasIncludes = settings.some(({ key }) => /^include(?:if\..*)?\.path$/s.test(key));
  if (!hasIncludes) return programs;
  for (const setting of await readFromFile('--type=path', '--get-regexp', INCLUDE_KEYS)) {
    const includedPath = joinPaths(dirname(file), setting.value);
    // Also reports a setting that includes another settings file from the project. A later `git pull` could change that
    // file so that git runs a program.
    if (await canPullChangeFile(folder, includedPath)) programs.push({ ...setting, file });
    programs.push(...(await findProgramsInSettingsFile(includedPath, state)));
  }
  return programs;
}

const MAX_INDEX_BYTES = 512 * 1024 * 1024;
const SUBMODULE = '160000';
const SUBMODULES = /(?<![^\0])160000 [^\t]+\t([^\0]+)/g;

/** Lists the paths of all submodules, even if `.gitmodules` doesn't name them. */
async function listSubmodules(checkout: string): Promise<string[]> {
  const list = (...args: string[]) =>
    runGit(['ls-files', ...args], checkout, {
      env: createOfflineGitEnvironment(),
      preserveOutput: true,
      maxOutputBytes: MAX_INDEX_BYTES,
      encoding: 'latin1',
    });
  // Lists only the object modes first, to see whether there are any submodules. This is much faster than listing all
  // paths of a large repository. Versions of git without `--format` list everything.
  const objectModes = await list('--format=%(objectmode)').catch(returnOnGitError(SUBMODULE));
  if (!objectModes.includes(SUBMODULE)) return [];
  const index = await list('--stage', '-z').catch(returnOnGitError(''));
  return Array.from(index.matchAll(SUBMODULES), ([, path = '']) =>
    join(checkout, Buffer.from(path, 'latin1').toString()),
  );
}

/** Lists the paths of all worktrees of a repository, including the main one. */
async function listWorktreesOf(checkout: string): Promise<string[]> {
  const run = { env: createOfflineGitEnvironment(), preserveOutput: true };
  const list = ['worktree', 'list', '--porcelain', '-z'];
  const listing = await runGit(list, checkout, run).catch(returnOnGitError(''));
  return parseWorktrees(listing).map(({ path }) => path);
}

/**
 * How many checkouts are read at the same time. A project can have many, because each chat may have its own worktree.
 */
const CHECKOUTS_AT_ONCE = 4;

/**
 * Returns whether a checkout has a repository of its own. Without one, git would use the repository that surrounds it.
 */
function hasRepository(checkout: string): boolean {
  assertText(checkout);
  const entry = join(checkout, '.git');
  if (statSync(entry, { throwIfNoEntry: false })?.isFile()) return true;
  // In old repositories, `HEAD` may be a symbolic link to a file that doesn't exist yet. `statSync` wouldn't find such
  // a link.
  return lstatSync(join(entry, 'HEAD'), { throwIfNoEntry: false }) !== undefined;
}

/** Returns the paths of all files from which git could read settings for a checkout, even if they don't exist yet. */
async function listSettingFiles(checkout: string): Promise<string[]> {
  const list = ['config', '--list', '--show-scope', '--show-origin', '--null'];
  const read = runGit(list, checkout, { preserveOutput: true });
  const words = (await read.catch(returnOnGitError(''))).split('\0');
  const files = words.flatMap((scope, index) => {
    const isOwn = index % 3 === 0 && (scope === 'local' || scope === 'worktree');
    return isOwn ? [joinPaths(checkout, (words[index + 1] ?? '').replace(/^file:/, ''))] : [];
  });
  const gitFolder = findGitFolder(checkout);
  if (!gitFolder) return files;
  const common = await resolveCommonGitFolder(gitFolder);
  return [...new Set(files), join(common, 'config'), join(gitFolder, 'config.worktree')];
}

/**
 * Finds the settings in a folder that make git run programs, now or after a pull. The folder may come from an untrusted
 * source, so none of these programs is run. Leaves out the user's own settings, which apply to all folders.
 */
export async function findProgramsRunByGitSettings(folder: string): Promise<ConfiguredProgram[]> {
  const state: CheckState = { folder: await realpath(folder), seen: new Set() };
  const programs: ConfiguredProgram[] = [];
  const checked = new Set<string>();
  const worktrees = hasRepository(folder) ? await listWorktreesOf(folder) : [];
  let nextCheckouts = [...new Set([folder, ...worktrees])];
  while (nextCheckouts.length > 0) {
    for (const checkout of nextCheckouts) checked.add(checkout);
    const results = await mapWithConcurrency(
      CHECKOUTS_AT_ONCE,
      nextCheckouts.filter(hasRepository),
      (checkout) => Promise.all([listSettingFiles(checkout), listSubmodules(checkout)]),
    );
    // Reads the files in a fixed order, so that the same folder always gives the same result.
    for (const file of results.flatMap(([files]) => files)) {
      programs.push(...(await findProgramsInSettingsFile(file, state)));
    }
    const foundSubmodules = new Set(results.flatMap(([, submodules]) => submodules));
    nextCheckouts = [...foundSubmodules].filter((checkout) => !checked.has(checkout));
  }
  return programs;
}
