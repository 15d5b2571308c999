import { lstatSync, statSync } from 'node:fs';
import { realpath } from 'node:fs/promises';
import { dirname, isAbsolute, join, parse, relative, sep } from 'node:path';
import { someAtOnce } from '../../common/some-at-once';
import { ifNothing } from './git-answers';
import { commonFolderOf, gitFolderOf } from './git-folder';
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

/**
 * What `git lfs install` writes, in all its versions. All else is asked about once, also where many have it: by its
 * wording alone nobody can tell what a command does.
 */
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

/** Where a name stands for bytes that are no text, nobody here would find what git does. */
function assertText(path: string): void {
  if (!path.includes('\ufffd')) return;
  throw new Error(`Git uses a name here that is no text: ${path}. Rename it, then try again.`);
}

/** As the system goes there: behind a link, ".." is not where the path alone says. */
const below = (folder: string, path: string) => (isAbsolute(path) ? path : `${folder}/${path}`);

/** Whether a pull may write it into the folder, and so name programs later. */
async function mayComeInto(folder: string, path: string): Promise<boolean> {
  const found = await realpath(path).catch(() => null);
  if (!found) return dirname(path) !== path && mayComeInto(folder, dirname(path));
  const way = relative(folder, found);
  const names = way.split(sep);
  return !isAbsolute(way) && names[0] !== '..' && !names.includes('.git');
}

interface Look {
  /** The real path of what is opened. */
  folder: string;
  /** Each file is read once. */
  seen: Set<string>;
}

/** From a mere file, and from all that it may include: which of it counts can change with the branch. */
async function readSettings(path: string, look: Look): Promise<NamedProgram[]> {
  const { folder, seen } = look;
  assertText(path);
  const file = await realpath(path).catch(() => null);
  if (!file || seen.has(file)) return [];
  seen.add(file);
  const read = async (...args: string[]) => {
    const ask = ['config', '--file', file, '--null', ...args];
    return parseGitSettings(await runGit(ask, parse(file).root, { preserveOutput: true }));
  };
  const settings = (await read('--list')).map((setting) => ({ ...setting, file }));
  const hasIncludes = settings.some(({ key }) => /^include(?:if\..*)?\.path$/s.test(key));
  const included = hasIncludes ? await read('--type=path', '--get-regexp', INCLUDES) : [];
  const found = settings.filter(namesProgram);
  for (const setting of included) {
    const place = below(dirname(file), setting.value);
    if (await mayComeInto(folder, place)) found.push({ ...setting, file });
    found.push(...(await readSettings(place, look)));
  }
  return found;
}

const LONGEST_INDEX = 512 * 1024 * 1024;
const SUBMODULE = '160000';
const SUBMODULES = /(?<![^\0])160000 [^\t]+\t([^\0]+)/g;

/** By their places, also those that no `.gitmodules` names. */
async function listSubmodules(checkout: string): Promise<string[]> {
  const list = (...args: string[]) =>
    runGit(['ls-files', ...args], checkout, {
      env: offlineGitEnvironment(),
      preserveOutput: true,
      maxOutputBytes: LONGEST_INDEX,
      encoding: 'latin1',
    });
  // There may be half a million files, whose names take long to read. Older versions of git tell no kinds alone.
  const kinds = await list('--format=%(objectmode)').catch(ifNothing(SUBMODULE));
  if (!kinds.includes(SUBMODULE)) return [];
  const index = await list('--stage', '-z').catch(ifNothing(''));
  return Array.from(index.matchAll(SUBMODULES), ([, path = '']) =>
    join(checkout, Buffer.from(path, 'latin1').toString()),
  );
}

/** With its own. */
async function listWorktreesOf(checkout: string): Promise<string[]> {
  const run = { env: offlineGitEnvironment(), preserveOutput: true };
  const list = ['worktree', 'list', '--porcelain', '-z'];
  const listing = await runGit(list, checkout, run).catch(ifNothing(''));
  return parseWorktrees(listing).map(({ path }) => path);
}

/** A project has a worktree for each of its chats. */
const CHECKOUTS_AT_ONCE = 4;

/** Without one of its own, git takes the repository around it. */
function hasRepository(checkout: string): boolean {
  assertText(checkout);
  const entry = join(checkout, '.git');
  if (statSync(entry, { throwIfNoEntry: false })?.isFile()) return true;
  // In an early repository it may be a link to a branch that is not there yet.
  return lstatSync(join(entry, 'HEAD'), { throwIfNoEntry: false }) !== undefined;
}

/** Those that git reads there now, and those that it may come to read. */
async function listSettingFiles(checkout: string): Promise<string[]> {
  const list = ['config', '--list', '--show-scope', '--show-origin', '--null'];
  const read = runGit(list, checkout, { preserveOutput: true });
  const words = (await read.catch(ifNothing(''))).split('\0');
  const files = words.flatMap((scope, place) => {
    const isOwn = place % 3 === 0 && (scope === 'local' || scope === 'worktree');
    return isOwn ? [below(checkout, (words[place + 1] ?? '').replace(/^file:/, ''))] : [];
  });
  const gitFolder = gitFolderOf(checkout);
  if (!gitFolder) return files;
  const common = await commonFolderOf(gitFolder);
  return [...new Set(files), join(common, 'config'), join(gitFolder, 'config.worktree')];
}

/**
 * The settings by which a folder that comes from elsewhere would have git start programs, now or after a pull. Nothing
 * of them is started to find out. The user's own settings, which hold for all folders, are not among them.
 */
export async function findNamedPrograms(folder: string): Promise<NamedProgram[]> {
  const look: Look = { folder: await realpath(folder), seen: new Set() };
  const found: NamedProgram[] = [];
  const known = new Set<string>();
  const worktrees = hasRepository(folder) ? await listWorktreesOf(folder) : [];
  let next = [...new Set([folder, ...worktrees])];
  while (next.length > 0) {
    for (const checkout of next) known.add(checkout);
    const looks = await someAtOnce(CHECKOUTS_AT_ONCE, next.filter(hasRepository), (checkout) =>
      Promise.all([listSettingFiles(checkout), listSubmodules(checkout)]),
    );
    // In their order, so that the same folder always gets the same answer.
    for (const file of looks.flatMap(([files]) => files)) {
      found.push(...(await readSettings(file, look)));
    }
    const others = new Set(looks.flatMap(([, submodules]) => submodules));
    next = [...others].filter((checkout) => !known.has(checkout));
  }
  return found;
}
