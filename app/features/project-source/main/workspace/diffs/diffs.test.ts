/*
 * Tests the diff readers, the file actions and their channels against real git repositories in
 * temporary folders. Before each test, a new repository with one committed readme.md is made, and
 * the shared variables for its folder, path and trusted root are set; the small helpers read these
 * when they are called. Most of the earlier tests call the readers directly, while the channel
 * tests go through a fake desktop shell, so they also cover the project check and the error texts.
 * The last tables cover the normalising of paths, which needs no repository.
 */
import {
  appendFile,
  chmod,
  mkdir,
  readdir,
  readFile,
  rename,
  rm,
  symlink,
  utimes,
  writeFile,
} from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { runGit } from '../../../../../../base/node/git/run-git-fixture';
import {
  makeIndexLockLookStale,
  startCommitThatKeepsIndexLocked,
} from '../../../../../../base/node/git/unfinished-commit-fixture';
import { createFakeDesktopShell } from '../../../../../shell/fake';
import { PROJECT_SOURCE_IPC } from '../../../contract';
import { readRealPathAndInode, type TrustedProjectRoot } from '../../files/trusted-project-root';
import { commitFile, createTemporaryFolder, makeRepository } from '../../project-fixture';
import { storeBranchBase } from '../branch-base';
import { runGitForAllowedProject } from './allowed-git';
import { setupGitActionsIpc, setupGitDiffIpc } from './diff-channels';
import { readGitDiff, readGitDiffFile, readGitDiffList, readGitDiffStatus } from './git-diffs';
import { normaliseRelativeGitPath } from './relative-git-path';

let folder: string;
let project: string;
let roots: TrustedProjectRoot[];
const git = (...args: string[]) => runGit(args, project);
/**
 * A file's text defaults to its own name without a line break at the end. Later tests use this to
 * recognise a file's contents in a diff.
 */
const write = (name: string, text: string | Buffer = name) => writeFile(join(project, name), text);

beforeEach(async () => {
  folder = await createTemporaryFolder(onTestFinished);
  project = join(folder, 'shop');
  await mkdir(project);
  await makeRepository(project);
  // The root is identified by its real path and inode, so it has to be read after the folder
  // exists, and it stops matching if another folder takes over the path.
  roots = [readRealPathAndInode(project) as TrustedProjectRoot];
});

const list = async (mode: 'unstaged' | 'staged' | 'committed') =>
  (await readGitDiffList(project, mode, roots)).files;

describe('list of changed files', () => {
  it('includes a submodule that contains only new files', async () => {
    const library = join(folder, 'library');
    await mkdir(library);
    await makeRepository(library);
    // Git refuses to clone a submodule from a local path by default, so the file protocol is
    // allowed for this one command.
    const add = ['-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add'];
    await git(...add, library, 'lib');
    await git('commit', '-qm', 'Library');
    await write('lib/new.txt');
    expect(await list('unstaged')).toEqual([{ path: 'lib', status: 'modified' }]);
    // Without the m flag, ^ and $ match only the start and end of the whole text. The diff must
    // therefore begin with the header for lib and end with the line that git marks as -dirty.
    const named = {
      diff: expect.stringMatching(/^diff --git a\/lib b\/lib\n(?:.*\n)*.*-dirty\n$/),
    };
    expect(await readGitDiffFile(project, 'lib', 'unstaged', roots)).toMatchObject(named);
    expect(await readGitDiff(project, 'unstaged', roots)).toMatchObject(named);
    const withoutSubmoduleFiles = true;
    expect((await readGitDiff(project, 'unstaged', roots, { withoutSubmoduleFiles })).diff).toBe(
      '',
    );
    const isHidden = (path: string) => path === 'lib';
    expect((await readGitDiff(project, 'unstaged', roots, { isHidden })).diff).toBe('');
  });

  it('contains the requested changes (staged or unstaged), and has a different version string after each edit', async () => {
    await commitFile(project, 'a.txt', 'one\ntwo\nthree\n');
    await commitFile(project, 'b.txt', 'b');
    // The move is staged with unchanged content, so git pairs both names as a rename. The edit of
    // b.txt and the new file stay out of the index, so they belong to the unstaged list only.
    await git('mv', 'a.txt', 'moved.txt');
    await write('b.txt', 'changed');
    await write('new file.txt');
    expect(await list('staged')).toEqual([
      { path: 'moved.txt', oldPath: 'a.txt', status: 'renamed' },
    ]);
    expect(await list('unstaged')).toEqual([
      { path: 'b.txt', status: 'modified' },
      { path: 'new file.txt', status: 'untracked' },
    ]);

    const version = async () => (await readGitDiffList(project, undefined, roots)).version;
    const first = await version();
    // The readme has no changes, so a new modification time must not alter the version. For b.txt,
    // which is in the list, the time alone must alter it, even though its text stays the same.
    await utimes(join(project, 'readme.md'), 0, 0);
    expect(await version()).toBe(first);
    await utimes(join(project, 'b.txt'), 0, 0);
    expect(await version()).not.toBe(first);
    expect(await readGitDiffStatus(project, './b.txt', 'unstaged', roots)).toEqual({
      changed: true,
      status: 'modified',
    });
    expect(await readGitDiffStatus(project, 'b.txt', 'staged', roots)).toEqual({ changed: false });
  });

  it('compares the index with the last commit, and the folder with the index', async () => {
    const lines = 'one\ntwo\nthree\n';
    for (const name of ['both.txt', 'far.txt', 'here.txt']) await commitFile(project, name, lines);
    await git('checkout', '-qb', 'other');
    // Both branches add new.txt and change both.txt in different ways, so the merge stops with two
    // kinds of conflict: added on both sides, and modified on both sides. Each must appear once,
    // as conflicted, and only in the unstaged list.
    for (const name of ['new.txt', 'both.txt']) await commitFile(project, name, 'theirs');
    await git('checkout', '-q', 'main');
    for (const name of ['new.txt', 'both.txt']) await commitFile(project, name, 'ours');
    await expect(git('merge', '-q', 'other')).rejects.toThrow();
    await git('mv', 'far.txt', 'a far.txt');
    // The index holds the renamed file with three lines and the folder has a fourth one. The same
    // file is therefore renamed in the staged list and modified in the unstaged list.
    await write('a far.txt', `${lines}four`);
    await write('gone.txt');
    await git('add', 'gone.txt');
    await rm(join(project, 'gone.txt'));
    await rename(join(project, 'here.txt'), join(project, 'there.txt'));
    // Intent-to-add stages the name without the content. Compared with the index, the folder lacks
    // here.txt and has there.txt with the same lines, which makes an unstaged rename and leaves
    // nothing staged.
    await git('add', '--intent-to-add', 'there.txt');
    expect(await list('staged')).toEqual([
      { path: 'a far.txt', oldPath: 'far.txt', status: 'renamed' },
      { path: 'gone.txt', status: 'added' },
    ]);
    expect(await list('unstaged')).toEqual([
      { path: 'a far.txt', status: 'modified' },
      { path: 'gone.txt', status: 'deleted' },
      { path: 'there.txt', oldPath: 'here.txt', status: 'renamed' },
      { path: 'both.txt', status: 'conflicted' },
      { path: 'new.txt', status: 'conflicted' },
    ]);
  });

  it('contains the changes since the branch left its base', async () => {
    await git('checkout', '-qb', 'work');
    await commitFile(project, 'a.txt', 'a');
    // The branch develop points at the commit of a.txt, one commit before the end of work. Counted
    // from main there are two commits, counted from develop there is one, so the count shows which
    // base was used.
    await git('branch', 'develop');
    await commitFile(project, 'b.txt', 'b');
    expect(await readGitDiffList(project, 'committed', roots)).toMatchObject({
      files: [
        { path: 'a.txt', status: 'added' },
        { path: 'b.txt', status: 'added' },
      ],
      commitCount: 2,
      baseRef: 'refs/heads/main',
    });
    const isOfOrigin = { commitCount: 1, baseRef: 'refs/remotes/origin/develop' };
    await git('update-ref', 'refs/remotes/origin/develop', 'develop');
    // Once the remote's default branch is known, it is preferred to the local main, and the count
    // drops from 2 to 1.
    await git('symbolic-ref', 'refs/remotes/origin/HEAD', 'refs/remotes/origin/develop');
    expect(await readGitDiffList(project, 'committed', roots)).toMatchObject(isOfOrigin);
    await git('config', 'vostrel.baseBranch', 'develop');
    const { diff, commitCount } = await readGitDiff(project, 'committed', roots);
    expect(commitCount).toBe(1);
    expect(diff).toContain('+++ b/b.txt');
    expect(diff).not.toContain('a.txt');
    // A configured base that doesn't exist must cause an error. Falling back to another base would
    // show the wrong changes without a hint.
    await git('config', 'vostrel.baseBranch', 'gone');
    await expect(list('committed')).rejects.toThrow('comparison base is unavailable');
    // An orphan branch has no commit yet, so the result is empty even though the configured base
    // is still missing.
    await git('checkout', '-q', '--orphan', 'new');
    expect(await readGitDiffList(project, 'committed', roots)).toEqual({
      files: [],
      version: 'empty',
      commitCount: 0,
    });
    // The orphan checkout kept the index, so the first commit also contains readme.md, a.txt and
    // b.txt. It shares no ancestor with main, yet the list shows just what main lacks: readme.md
    // is the same in both.
    await git('config', 'vostrel.baseBranch', 'main');
    await commitFile(project, 'c.txt', 'c');
    const { files } = await readGitDiffList(project, 'committed', roots);
    expect(files.map(({ path }) => path)).toEqual(['a.txt', 'b.txt', 'c.txt']);
  });
});

it("a chat's committed changes are those made since the chat's branch was created from the user's branch", async () => {
  const names = async () => (await list('committed')).map(({ path }) => path);
  await git('checkout', '-qb', 'spike');
  await commitFile(project, 'mine.txt', 'mine');
  await git('checkout', '-qb', 'chat');
  await storeBranchBase(project, 'chat', 'spike');
  await commitFile(project, 'work.txt', 'done');
  expect(await names()).toEqual(['work.txt']);
  // Without the stored base branch, the comparison falls back to main, so the commit made on spike
  // counts as well. This differs from a missing base in the git config, which is an error.
  await git('branch', '-D', 'spike');
  expect(await names()).toEqual(['mine.txt', 'work.txt']);
});

describe('diffs', () => {
  it("don't depend on the user's git settings for colors and prefixes", async () => {
    await commitFile(project, 'a.txt', 'one\n\nend\n');
    const commit = await git('rev-parse', 'HEAD');
    // Each setting would alter the text: the prefixes a/ and b/ would vanish or change, an
    // external program would replace git's own output, and color codes would be mixed in. The
    // blank line in a.txt is there for suppressBlankEmpty, which would drop the space in front of
    // it.
    for (const [name, value] of [
      ['diff.noprefix', 'true'],
      ['diff.mnemonicPrefix', 'true'],
      ['diff.external', '/bin/false'],
      ['diff.submodule', 'log'],
      ['diff.suppressBlankEmpty', 'true'],
      ['color.ui', 'always'],
    ]) {
      await git('config', String(name), String(value));
    }
    await write('a.txt', 'two\n\nend\n');
    const { diff } = await readGitDiff(project, undefined, roots);
    expect(diff).toContain('diff --git a/a.txt b/a.txt\n');
    expect(diff).toContain('+two\n \n end\n');
    expect((await readGitDiffFile(project, 'a.txt', 'unstaged', roots)).diff).toBe(diff);
    await git('add', '.');
    expect((await readGitDiff(project, 'staged', roots)).diff).toBe(diff);
    // Mode 160000 is how git records a submodule. Writing the entry straight into the index needs
    // no second repository, and any existing commit can serve as its id.
    await git('update-index', '--add', '--cacheinfo', `160000,${commit},part`);
    const submodule = await readGitDiffFile(project, 'part', 'staged', roots);
    expect(submodule.diff).toContain(`+Subproject commit ${commit}`);
    await expect(readGitDiff(project, 'x' as 'staged', roots)).rejects.toThrow('Unsupported');
  });

  // The limits matter here: a NUL byte makes a file binary, and so does a size of 1,048,577 bytes,
  // one more than 1 MiB. An empty file gets the two name lines but no hunk, and the carriage
  // return in “one” is kept.
  it.each<[string, string | Buffer, string]>([
    ['empty', '', '--- /dev/null\n+++ b/f\n'],
    [
      'without an end',
      'one\r\ntwo',
      '--- /dev/null\n+++ b/f\n@@ -0,0 +1,2 @@\n+one\r\n+two\n\\ No newline at end of file\n',
    ],
    ['binary', Buffer.from('a\0b'), 'Binary files /dev/null and b/f differ\n'],
    ['too long', Buffer.alloc(1024 * 1024 + 1, 'a'), 'Binary files /dev/null and b/f differ\n'],
  ])('show a new file that is %s', async (_name, content, expected) => {
    await write('f', content);
    await chmod(join(project, 'f'), 0o755);
    expect(await readGitDiffFile(project, 'f', undefined, roots)).toEqual({
      diff: `diff --git a/f b/f\nnew file mode 100755\n${expected}`,
      untracked: true,
    });
  });

  it('show untracked files in the same format as “git diff --cached” after “git add”', async () => {
    await write('grün.txt', 'one\ntwo');
    // Git stores a link as the path it points to. The diff has to show that path as the content,
    // and not the text of the file behind it.
    await symlink('/etc/passwd', join(project, 'link'));
    const { diff, untrackedPaths } = await readGitDiff(project, 'unstaged', roots);
    expect(untrackedPaths).toEqual(['grün.txt', 'link']);
    await git('add', '.');
    const ofGit = await git('diff', '--cached', '--no-ext-diff');
    // The lines with blob ids are removed because they aren't part of the comparison. Git also
    // shortens a one-line range to +1, where the reader writes +1,1; the link is the only file
    // here with one line.
    const comparable = (text: string) => text.replace(/^index .*\n/gm, '').trim();
    expect(comparable(diff)).toBe(comparable(ofGit).replace('+1 @@', '+1,1 @@'));
  });

  it('show a new file even while it is being written', async () => {
    await write('log.txt', 'begun\n');
    let isWriting = true;
    const writing = (async () => {
      while (isWriting) await appendFile(join(project, 'log.txt'), 'more\n');
    })();
    // Returning the promise makes vitest wait for the last append, even if an assertion failed, so
    // the loop doesn't outlive the test.
    onTestFinished(() => {
      isWriting = false;
      return writing;
    });
    for (let count = 0; count < 5; count++) {
      const { diff } = await readGitDiffFile(project, 'log.txt', 'unstaged', roots);
      expect(diff).toContain('+begun');
    }
  });
});

describe('git commands for a project', () => {
  it('fail in an untrusted folder, even if a trusted folder used to have the same path', async () => {
    await mkdir(join(project, 'src'));
    const inFolder = (path: string) => runGitForAllowedProject(['status'], path, roots);
    // A folder inside a trusted root isn't a trusted root itself, so src is refused. The next call
    // uses the root, passes the check and gets as far as git's own error.
    await expect(readGitDiff(join(project, 'src'), 'staged', roots)).rejects.toThrow(
      'Project path is not registered',
    );
    await expect(runGitForAllowedProject(['nonsense'], project, roots)).rejects.toThrow(
      "'nonsense' is not a git command",
    );
    await rename(project, join(folder, 'moved'));
    // The new folder has the trusted path but another inode, which is why it must be refused.
    await mkdir(project);
    await expect(inFolder(project)).rejects.toThrow('Project path is not registered');
  });

  it('read diffs without modifying the git index', async () => {
    await commitFile(project, 'a.txt', 'a');
    // The changed time no longer matches the one in the index, so an ordinary git status would
    // refresh the index file. Reading must leave its bytes as they are and still report no
    // difference.
    await utimes(join(project, 'a.txt'), 0, 0);
    const index = () => readFile(join(project, '.git/index'));
    const before = await index();
    await list('unstaged');
    expect(await readGitDiff(project, 'unstaged', roots)).toEqual({ diff: '', untrackedPaths: [] });
    expect(await readGitDiffFile(project, 'a.txt', 'unstaged', roots)).toMatchObject({ diff: '' });
    expect(await index()).toEqual(before);
  });
});

it('readGitDiff lists new files without their contents when the wanted length is reached, and names these files', async () => {
  // The names run from 10.txt to 49.txt. With two digits each, their alphabetical order equals
  // their numerical order, so 49.txt is the last one and is reached after the 100 characters are
  // used up.
  const names = Array.from({ length: 40 }, (_, number) => `${10 + number}.txt`);
  for (const name of names) await write(name);
  const { diff, untrackedPaths, omittedPaths } = await readGitDiff(project, 'unstaged', roots, {
    wantedCharacters: 100,
  });
  expect(untrackedPaths).toEqual(names);
  expect(diff).toContain('+10.txt');
  expect(diff).toMatch(/b\/49\.txt\nnew file mode 100644\n$/);
  expect(diff).not.toContain('+49.txt');
  // The text +10.txt can only come from a file's contents, since the name line reads +++ b/10.txt.
  // Files without such a line must be exactly the omitted ones.
  expect(omittedPaths).toEqual(names.filter((name) => !diff.includes(`+${name}`)));
});

describe('diff and staging channels', () => {
  const shell = createFakeDesktopShell();
  const { gitDiffList, stageFile, revertFile } = PROJECT_SOURCE_IPC;
  beforeEach(() => {
    // Paths below the project count as registered too. The test with a missing folder and the one
    // with an inner folder need this to get past the registration check.
    const isRegistered = (path: string) => path.startsWith(project);
    onTestFinished(setupGitDiffIpc(shell.channels, isRegistered, () => roots));
    onTestFinished(setupGitActionsIpc(shell.channels, isRegistered));
    vi.spyOn(console, 'error').mockImplementation(() => {});
  });

  it("explain why the changes can't be read", async () => {
    const ask = (path: string) => shell.call(gitDiffList, path);
    const gone = join(project, 'gone');
    expect(await ask('')).toMatchObject({ error: 'Project path is required' });
    expect(await ask(gone)).toMatchObject({ error: `Directory does not exist: ${gone}` });
    expect(await ask(folder)).toMatchObject({ error: 'Project path is not registered' });
    await commitFile(project, 'a.txt', 'one');
    await write('.gitattributes', '*.txt filter=large');
    // The new text is as long as the old one. Otherwise, git would notice the change without running the filter.
    await write('a.txt', 'two');
    await git('config', 'filter.large.clean', 'no-such-filter %f');
    // A required filter makes git fail when the program is missing. Otherwise, git would carry on
    // with the unfiltered text and there would be no error to explain.
    await git('config', 'filter.large.required', 'true');
    expect(await ask(project)).toMatchObject({
      error: expect.stringContaining('Git needs “no-such-filter” for some files'),
    });
    await rename(join(project, '.git'), join(folder, 'git'));
    expect(await ask(project)).toMatchObject({ code: 'NOT_A_REPO' });
  });

  it('refuse to stage or revert files inside a submodule', async () => {
    const add = ['-c', 'protocol.file.allow=always', 'submodule', '--quiet', 'add'];
    // The project serves as its own submodule, which saves making a second repository. The
    // untracked file in it is enough to make the submodule count as changed.
    await git(...add, project, 'lib');
    await git('commit', '-qm', 'Library');
    await write('lib/new.txt');
    expect(await shell.call(stageFile, project, 'lib')).toMatchObject({
      error: 'The submodule lib has uncommitted changes. Commit them in the submodule first.',
    });
    expect(await shell.call(revertFile, project, 'lib')).toMatchObject({
      error: 'lib is a separate Git repository. Revert its files there.',
    });
    // After the commit, the submodule has no loose changes, and staging lib records its new
    // commit.
    await commitFile(join(project, 'lib'), 'new.txt', 'new');
    expect(await shell.call(stageFile, project, 'lib')).toMatchObject({ success: true });
  });

  it('stage a file with conflicts only after they have been resolved', async () => {
    await git('switch', '-qc', 'other');
    await commitFile(project, 'readme.md', 'theirs');
    await git('switch', '-q', '-');
    await commitFile(project, 'readme.md', 'ours');
    // A merge with conflicts exits with an error, which is expected here. The status UU below
    // shows that the refused request left the file unmerged.
    await git('merge', 'other').catch(() => {});
    expect(await shell.call(stageFile, project, 'readme.md')).toEqual({
      success: false,
      error: 'readme.md still has conflicts. Resolve them first.',
    });
    expect(await git('status', '--porcelain')).toBe('UU readme.md');
    await write('readme.md', 'both');
    expect(await shell.call(stageFile, project, 'readme.md')).toMatchObject({ success: true });
    expect(await git('status', '--porcelain')).toBe('M  readme.md');
  });

  it('stage and revert only the named file', async () => {
    // Read as a wildcard, [id].txt would match d.txt and i.txt. Both exist, so a command that
    // didn't take the name literally would show up in the index or in the folder.
    const names = ['[id].txt', 'd.txt', 'i.txt'];
    for (const name of names) await write(name);
    expect(await shell.call(stageFile, project, './[id].txt')).toMatchObject({ success: true });
    expect(await git('diff', '--cached', '--name-only')).toBe('[id].txt');
    await shell.call(revertFile, project, '[id].txt', 'staged');
    expect(await git('diff', '--cached', '--name-only')).toBe('');
    await shell.call(revertFile, project, '[id].txt', 'untracked');
    expect((await readdir(project)).sort()).toEqual(['.git', 'd.txt', 'i.txt', 'readme.md']);
    await write('readme.md', 'changed');
    await shell.call(revertFile, project, 'readme.md');
    expect(await readFile(join(project, 'readme.md'), 'utf8')).toBe('A project');
    // The readme has a version in HEAD, while d.txt exists only in the index. Both must return to
    // the text “staged”, because the index takes precedence over HEAD when there is staged
    // content.
    for (const name of ['readme.md', 'd.txt']) {
      await write(name, 'staged');
      await shell.call(stageFile, project, name);
      await write(name, 'changed later');
      expect(await shell.call(revertFile, project, name)).toMatchObject({ success: true });
      expect(await readFile(join(project, name), 'utf8')).toBe('staged');
    }
    // The project is a folder in a larger repository, so paths are relative to the top of that repository.
    const inner = join(project, 'inner');
    await mkdir(join(inner, 'inner'), { recursive: true });
    await commitFile(project, 'inner/a.txt', 'a');
    await commitFile(project, 'inner/inner/a.txt', 'b');
    await write('inner/a.txt', 'changed');
    await write('inner/inner/a.txt', 'changed');
    // If the path were taken relative to the inner folder, this would revert inner/inner/a.txt.
    // That file must be the one that is still changed.
    expect(await shell.call(revertFile, inner, 'inner/a.txt')).toMatchObject({ success: true });
    expect(await git('status', '--porcelain')).toBe('M inner/inner/a.txt');
    const kill = await startCommitThatKeepsIndexLocked(project);
    expect(await shell.call(stageFile, project, 'd.txt')).toMatchObject({
      success: false,
      error: expect.stringMatching(/^“git .*commit -a.*” \(process \d+\) is changing/),
    });
    await kill();
    // The killed commit can't release its lock. Once the lock looks stale, the same request
    // succeeds, because runOnFile has such locks removed before it starts git.
    await makeIndexLockLookStale(project);
    expect(await shell.call(stageFile, project, 'd.txt')).toMatchObject({ success: true });
    await expect(shell.call(stageFile, project, '../a')).rejects.toThrow('project-relative');
  });
});

// A backslash is kept, since it can be part of a file name. A leading slash means the top of the
// project, so /a/../b becomes b.
it.each([
  ['./a//b', 'a/b'],
  ['a\\b', 'a\\b'],
  ['/a/../b', 'b'],
])('normaliseRelativeGitPath turns %s into %s', (written, path) => {
  expect(normaliseRelativeGitPath(written)).toBe(path);
});
// The paths / and . name the project itself and not a file in it. In a/../../b, the first ..
// cancels a and the second one leaves the project.
it.each(['..', '/', '.', '../a', 'a/../../b'])(
  'normaliseRelativeGitPath throws for %s, which is outside the project',
  (path) => {
    expect(() => normaliseRelativeGitPath(path)).toThrow('File path must be project-relative');
  },
);
