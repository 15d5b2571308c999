/*
 * Builds a small Git repository in a temporary folder and checks how parseChangedFiles reads real
 * output of git diff. The first staged state becomes one tree, the edited files become a second,
 * and the two trees are compared without any commit. The parser gets both the NUL-separated list
 * and the plain diff of the same pair, so entries and sections have the same order.
 */
import { execFileSync } from 'node:child_process';
import { mkdtempSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { parseChangedFiles } from './changed-files';

it('parseChangedFiles recognizes every kind of change in the output of git diff', () => {
  const folder = mkdtempSync(join(tmpdir(), 'changed-'));
  const at = (name: string) => join(folder, name);
  const git = (...args: string[]) => execFileSync('git', args, { cwd: folder, encoding: 'utf8' });
  const lines = 'a line\n'.repeat(20);
  try {
    git('init', '--quiet');
    // The first line stays unchanged, so the diff shows it with a leading space. Only a "diff
    // --git " at the very start of a line may begin a new section.
    writeFileSync(at('changed.txt'), 'diff --git is no heading\nold\n');
    writeFileSync(at('gone.txt'), 'gone\n');
    writeFileSync(at('moved.txt'), lines);
    writeFileSync(at('turned'), 'text\n');
    git('add', '.');
    writeFileSync(at('changed.txt'), 'diff --git is no heading\nnew\n');
    writeFileSync(at('new name\t.txt'), 'new\n');
    // The zero byte makes git treat the file as binary, so the counts arrive as "-" and become 0,
    // and no patch is set.
    writeFileSync(at('picture'), Buffer.from([0, 1, 2]));
    renameSync(at('moved.txt'), at('there.txt'));
    rmSync(at('gone.txt'));
    rmSync(at('turned'));
    symlinkSync('there.txt', at('turned'));
    // The edits above are not staged yet, so this tree still holds the old files.
    const before = git('write-tree').trim();
    git('add', '--all');
    const diff = ['diff', '--find-renames', before, git('write-tree').trim()];
    const list = git(...diff, '--raw', '--numstat', '-z');
    expect(parseChangedFiles(list, git(...diff))).toEqual([
      {
        filename: 'changed.txt',
        status: 'modified',
        additions: 1,
        deletions: 1,
        patch: '@@ -1,2 +1,2 @@\n diff --git is no heading\n-old\n+new',
      },
      {
        filename: 'gone.txt',
        status: 'removed',
        additions: 0,
        deletions: 1,
        patch: '@@ -1 +0,0 @@\n-gone',
      },
      {
        filename: 'new name\t.txt',
        status: 'added',
        additions: 1,
        deletions: 0,
        patch: '@@ -0,0 +1 @@\n+new',
      },
      { filename: 'picture', status: 'added', additions: 0, deletions: 0 },
      {
        filename: 'there.txt',
        previous_filename: 'moved.txt',
        status: 'renamed',
        additions: 0,
        deletions: 0,
      },
      expect.objectContaining({ filename: 'turned', status: 'modified' }),
    ]);
  } finally {
    rmSync(folder, { recursive: true });
  }
});
