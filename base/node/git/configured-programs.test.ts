/*
 * Runs the settings check on real repositories in temporary folders. The first test compares its
 * answer with what git does: each configured program leaves a marker file when it runs, so the
 * reported keys can be matched with the programs that were started. The other tests put a setting
 * in one of the places that git may read, or try values that must be reported or left out. They
 * all change the repository that `beforeEach` creates.
 */
import {
  copyFile,
  mkdir,
  mkdtemp,
  readdir,
  realpath,
  rename,
  rm,
  symlink,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { removeFolderWithRetries } from '../remove-folder-fixture';
import { findProgramsRunByGitSettings } from './configured-programs';
import { runGit } from './run-git-fixture';

let home: string;
let project: string;
let started: string;

const git = (folder: string, ...args: string[]) =>
  runGit(['-c', 'user.name=Ada', '-c', 'user.email=ada@example.com', ...args], folder);

async function makeRepository(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true });
  await runGit(['init', '-qb', 'main'], folder);
  // Assigns the filter and the diff driver `own` to text files. Without this, git would never run
  // the `filter.own` and `diff.own` programs for `a.txt`.
  await writeFile(join(folder, '.gitattributes'), '*.txt filter=own diff=own\n');
  await writeFile(join(folder, 'a.txt'), 'a');
  await git(folder, 'add', '.');
  await git(folder, 'commit', '-qm', 'Begin');
}

/**
 * Creates a program that first leaves an empty file with its own name in `started`, then runs
 * `then`. Filters need a body such as `cat`, which passes the content on.
 */
async function makeProgram(name: string, then: string): Promise<string> {
  const path = join(home, name);
  await writeFile(path, `#!/bin/sh\ntouch ${join(started, name)}\n${then}\n`, { mode: 0o755 });
  return path;
}

beforeEach(async () => {
  home = await realpath(await mkdtemp(join(tmpdir(), 'programs-')));
  onTestFinished(() => removeFolderWithRetries(home));
  [project, started] = [join(home, 'project'), join(home, 'started')];
  await mkdir(started);
  await makeRepository(project);
});

it('findProgramsRunByGitSettings lists all programs that git would run to read files or to fetch, without running them', async () => {
  const source = join(home, 'source');
  await makeRepository(source);
  await runGit(['remote', 'add', 'origin', source], project);
  // Borrows objects from the other repository, because git runs `core.alternateRefsCommand` only
  // if there are alternates.
  await writeFile(join(project, '.git/objects/info/alternates'), join(source, '.git/objects'));
  // The settings from `core.fsmonitor` on must be neither reported nor run by the git commands
  // below.
  const settings = {
    'filter.own.clean': 'cat',
    'filter.own.smudge': 'cat',
    'diff.own.textconv': 'cat "$1"',
    'core.sshCommand': 'exit 1',
    'core.gitProxy': 'exit 1',
    'core.alternateRefsCommand': 'exit 0',
    'remote.origin.uploadpack': 'git-upload-pack "$@"',
    'core.fsmonitor': 'exit 1',
    'core.pager': 'cat',
    'core.editor': 'exit 1',
    'diff.external': 'exit 0',
    'gpg.program': 'exit 1',
    'merge.own.driver': 'exit 1',
    'alias.status': 'exit 1',
  };
  for (const [key, then] of Object.entries(settings)) {
    // Git reports section and variable names in lower case, so the marker files need lower-case
    // names to match the reported keys.
    await runGit(['config', key, await makeProgram(key.toLowerCase(), then)], project);
  }
  const command = `ext::touch ${join(started, 'remote.other.url')}`;
  await runGit(['config', 'remote.other.url', command], project);
  await runGit(['config', 'protocol.ext.allow', 'always'], project);

  const named = (await findProgramsRunByGitSettings(project)).map(({ key }) => key);
  // Must come before the git commands below, which start the programs on purpose.
  expect(await readdir(started)).toEqual([]);

  await writeFile(join(source, 'a.txt'), 'b');
  await git(source, 'commit', '-qam', 'Go on');
  // The changed content forces `status` and `diff` to read the file through the configured
  // programs.
  await writeFile(join(project, 'a.txt'), 'b');
  await runGit(['status', '--porcelain'], project);
  await runGit(['diff', '--no-ext-diff'], project);
  // Each address reaches another setting: the upload pack program, the `ext::` command, the SSH
  // command and the proxy. A fetch may fail, because only the marker files matter.
  for (const from of ['origin', 'other', 'ssh://127.0.0.1/a', 'git://127.0.0.1/a']) {
    await runGit(['fetch', from], project).catch(() => {});
  }
  // `protocol.ext.allow` is reported but is no program that could leave a marker, so it is added
  // by hand.
  expect([...(await readdir(started)), 'protocol.ext.allow'].sort()).toEqual(named.sort());
});

/** The locations from which git reads settings for a project, each with a function that writes settings there. */
const PLACES: [string, (settings: string) => Promise<unknown>][] = [
  ['an included file', (text) => include('include.path', text)],
  [
    'a file that is only included on another branch',
    (text) => include('includeIf.onbranch:other.path', text),
  ],
  [
    'the settings file of a single worktree',
    (text) => writeFile(join(project, '.git/config.worktree'), text),
  ],
  [
    'a repository in another folder',
    async (text) => {
      // Moves the existing git folder away and leaves a `.git` file that points to it.
      await git(home, 'init', '-q', '--separate-git-dir', join(home, 'elsewhere'), project);
      await writeFile(join(home, 'elsewhere/config'), text, { flag: 'a' });
    },
  ],
  ['a folder whose name has two lines', (text) => moveRepository('a\nb', 'a\nb', text)],
  [
    'a repository behind a symbolic link',
    async (text) => {
      await mkdir(join(project, 'a/b'), { recursive: true });
      await symlink('a/b', join(project, 'link'));
      // The system follows `link` to `a/b` first, so `link/../git` means `a/git`. Shortening the
      // text would give `git` in the project folder, which doesn't exist.
      await moveRepository('a/git', 'link/../git', text);
    },
  ],
  [
    'a common git folder whose name ends with a space',
    async (text) => {
      await rename(join(project, '.git'), join(project, 'git '));
      await mkdir(join(project, '.git'));
      await copyFile(join(project, 'git /HEAD'), join(project, '.git/HEAD'));
      // Only the line break may be removed from this path. Trimming the space as well would lead
      // to a folder that doesn't exist.
      await writeFile(join(project, '.git/commondir'), '../git \n');
      await writeFile(join(project, 'git /config'), text, { flag: 'a' });
    },
  ],
  [
    'a submodule that nothing else names',
    async (text) => {
      const inner = join(project, 'lib/größe');
      await makeRepository(inner);
      // Records the inner repository as a submodule without creating `.gitmodules`, so only the
      // index reveals it.
      await git(project, 'add', 'lib');
      await writeFile(join(inner, '.git/config'), text, { flag: 'a' });
    },
  ],
  [
    'another worktree',
    async (text) => {
      await runGit(['worktree', 'add', '-q', join(home, 'amber')], project);
      // Git reads this file only if `extensions.worktreeConfig` is on. Nothing here turns it on,
      // so the check has to find the file without git's help.
      await writeFile(join(project, '.git/worktrees/amber/config.worktree'), text);
    },
  ],
];

/**
 * `to` is where the git folder really goes, and `written` is how the `.git` file spells that path.
 */
async function moveRepository(to: string, written: string, text: string): Promise<void> {
  await rename(join(project, '.git'), join(project, to));
  await writeFile(join(project, '.git'), `gitdir: ${written}\n`);
  await writeFile(join(project, to, 'config'), text, { flag: 'a' });
}

async function include(key: string, text: string): Promise<void> {
  await writeFile(join(home, 'more'), text);
  // Relative to `project/.git/config`, this path means `more` in `home`. It lies outside the
  // project, so the include itself isn't reported.
  await runGit(['config', key, '../../more'], project);
}

it.each(PLACES)(
  'findProgramsRunByGitSettings also reads settings from %s',
  async (_place, write) => {
    await write('[filter "own"]\n\tclean = cat\n');
    // The arrays must have the same length, so an additional report would fail the test too.
    expect(await findProgramsRunByGitSettings(project)).toMatchObject([
      { key: 'filter.own.clean', value: 'cat' },
    ]);
  },
);

// Ordinary values are reported as well. The included files don't exist yet, but lie in the
// project, where a pull could create them. The last value begins like a Git LFS command, but its
// second line runs something else.
it.each([
  ['core.sshCommand', 'ssh -i ~/.ssh/id_work -o IdentitiesOnly=yes'],
  ['credential.https://github.com.helper', '!/usr/bin/gh auth git-credential'],
  ['filter.git-crypt.clean', '"git-crypt" clean'],
  ['include.path', '../.gitconfig'],
  ['includeIf.onbranch:main.path', '../new/settings'],
  ['filter.lfs.clean', 'git-lfs clean -- %f\n./run'],
])(
  'findProgramsRunByGitSettings reports the setting %s = %s, because it could run a program',
  async (key, value) => {
    await runGit(['config', key, value], project);
    expect(await findProgramsRunByGitSettings(project)).toMatchObject([
      { key: key.toLowerCase(), value },
    ]);
  },
);

it.runIf(process.platform === 'linux')(
  "findProgramsRunByGitSettings throws an error if the git configuration includes a file whose path isn't valid UTF-8",
  async () => {
    // In `latin1`, `\xff` becomes a single byte that is never valid in UTF-8. Decoding turns it
    // into the replacement character that the check rejects.
    const include = Buffer.from('[include]\n\tpath = \xff\n', 'latin1');
    await writeFile(join(project, '.git/config'), include, { flag: 'a' });
    await expect(findProgramsRunByGitSettings(project)).rejects.toThrow(
      'contains invalid characters',
    );
  },
);

it('findProgramsRunByGitSettings returns an empty list if the settings run only `git lfs`, or no program at all', async () => {
  for (const [key, value] of [
    ['filter.lfs.clean', 'git-lfs clean -- %f'],
    ['filter.lfs.smudge', 'git-lfs smudge --skip -- %f'],
    ['filter.lfs.process', 'git-lfs filter-process'],
    ['filter.lfs.required', 'true'],
    ['core.hooksPath', '.husky/_'],
    ['credential.helper', ''],
    ['protocol.file.allow', 'always'],
    ['include.path', '../../not-there'],
  ] as const) {
    await runGit(['config', key, value], project);
  }
  await runGit(['worktree', 'add', '-q', join(home, 'amber')], project);
  // Git still lists the deleted worktree, so the check has to skip it instead of running git in a
  // missing folder.
  await rm(join(home, 'amber'), { recursive: true });
  expect(await findProgramsRunByGitSettings(project)).toEqual([]);
  // `home` has no repository of its own, so there is nothing to list.
  expect(await findProgramsRunByGitSettings(home)).toEqual([]);
});
