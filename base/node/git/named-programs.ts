import { lstatSync } from 'node:fs';
import { dirname, join, parse, resolve } from 'node:path';
import { isThere } from '../is-there';
import { ifNothing } from './git-answers';
import { commonFolderOf, gitFolderOf, hasGitEntry } from './git-folder';
import { parseGitSettings, parseWorktrees } from './git-lists';
import { type GitSetting, offlineGitEnvironment } from './git-settings';
import { runGit } from './run-git';

/**
 * The settings of a repository by which git, or its extension for large files, starts a program as soon as somebody
 * looks at the files or fetches. Others do so only while somebody works there, or never when we run git: monitors
 * and external diffs are off.
 */
const STARTS_PROGRAM = new RegExp(
  `^(?:${[
    'filter\\..*\\.(?:clean|smudge|process)',
    'diff\\..*\\.textconv',
    'core\\.(?:sshcommand|askpass|gitproxy|alternaterefscommand)',
    'credential\\.(?:.*\\.)?helper',
    'remote\\..*\\.(?:uploadpack|vcs)',
    // These let an address be a command, such as "ext::sh -c …".
    'protocol\\.(?:ext\\.)?allow',
    'gc\\.recentobjectshook',
    'lfs\\.extension\\..*\\.(?:clean|smudge)',
    'lfs\\.customtransfer\\..*\\.path',
  ].join('|')})$`,
  's',
);
const IS_COMMAND = /^(?:url\.)?ext::/;

/** What `git lfs install` writes, in all its versions. */
const OF_LFS =
  /^git[- ]lfs (?:clean|smudge(?: --skip)?|filter-process(?: --skip)?)(?: --)?(?: %f)?$/;

export interface NamedProgram extends GitSetting {
  /** In which it stands. */
  file: string;
}

const namesProgram = ({ key, value }: GitSetting): boolean =>
  IS_COMMAND.test(key) ||
  IS_COMMAND.test(value) ||
  (value !== '' && STARTS_PROGRAM.test(key) && !OF_LFS.test(value));

const INCLUDES = '^include(if\\..*)?\\.path$';

/** From a mere file, and from all that it may include: which of it counts can change with the branch. */
async function readSettings(file: string, seen: Set<string>): Promise<NamedProgram[]> {
  if (seen.has(file) || !(await isThere(file))) return [];
  seen.add(file);
  const read = async (...args: string[]) => {
    const ask = ['config', '--file', file, '--null', ...args];
    return parseGitSettings(await runGit(ask, parse(file).root, { preserveOutput: true }));
  };
  const settings = (await read('--list')).map((setting) => ({ ...setting, file }));
  const hasIncludes = settings.some(({ key }) => /^include(?:if\..*)?\.path$/s.test(key));
  const included = hasIncludes ? await read('--type=path', '--get-regexp', INCLUDES) : [];
  for (const { value } of included) {
    settings.push(...(await readSettings(resolve(dirname(file), value), seen)));
  }
  return settings;
}

const LONGEST_INDEX = 512 * 1024 * 1024;
const SUBMODULES = /(?<![^\0])160000 [^\t]+\t([^\0]+)/g;

/** Into which git looks, too: submodules, also those that no `.gitmodules` names, and other worktrees. */
async function listCheckoutsOf(checkout: string): Promise<string[]> {
  const run = { env: offlineGitEnvironment(), preserveOutput: true };
  // Of all files there are, which may be half a million.
  const whole = { ...run, maxOutputBytes: LONGEST_INDEX, encoding: 'latin1' } as const;
  const [index, worktrees] = await Promise.all([
    runGit(['ls-files', '--stage', '-z'], checkout, whole).catch(ifNothing('')),
    runGit(['worktree', 'list', '--porcelain', '-z'], checkout, run).catch(ifNothing('')),
  ]);
  const submodules = Array.from(index.matchAll(SUBMODULES), ([, path = '']) =>
    join(checkout, Buffer.from(path, 'latin1').toString()),
  );
  return [...submodules, ...parseWorktrees(worktrees).map(({ path }) => path)];
}

/** In an early repository it may be a link to a branch that is not there yet. */
const isRepository = (gitFolder: string): boolean =>
  lstatSync(join(gitFolder, 'HEAD'), { throwIfNoEntry: false }) !== undefined;

/**
 * The settings by which a folder that comes from elsewhere would have git start programs. Nothing of them is
 * started to find out. The user's own settings, which hold for all folders, are not among them.
 */
export async function findNamedPrograms(folder: string): Promise<NamedProgram[]> {
  const seen = new Set<string>();
  const found: NamedProgram[] = [];
  const checkouts = [folder];
  // It grows meanwhile.
  for (const checkout of checkouts) {
    const gitFolder = hasGitEntry(checkout) ? gitFolderOf(checkout) : null;
    if (!gitFolder || seen.has(gitFolder) || !isRepository(gitFolder)) continue;
    seen.add(gitFolder);
    const files = [
      join(await commonFolderOf(gitFolder), 'config'),
      join(gitFolder, 'config.worktree'),
    ];
    for (const file of files) found.push(...(await readSettings(file, seen)).filter(namesProgram));
    checkouts.push(...(await listCheckoutsOf(checkout)));
  }
  return found;
}
