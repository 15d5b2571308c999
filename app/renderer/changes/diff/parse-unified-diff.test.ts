/*
 * Tests the diff parsers on two kinds of input: short handwritten headers and diffs for exact edge
 * cases, and the output of real git commands in temporary repositories. The git tests first bring
 * a repository into the wanted state, then parse what git prints. Parsers that are pausable
 * generators are run to their end with `runWithoutPausing`.
 */
import { mkdir, rename, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished } from 'vitest';
import { runWithoutPausing } from '../../../../base/common/pausable-work';
import { runGit } from '../../../../base/node/git/run-git-fixture';
import {
  commitFile,
  createTemporaryFolder,
  makeRepository,
} from '../../../features/project-source/main/project-fixture';
import '../../node-timers-fixture';
import { fileDiffFromText, parseChangeSetFromDiff } from './changed-file';
import { parseConflictedFilePath, parseDiffGitHeader } from './diff-header';
import { decodeGitQuotedPath } from './git-quoted-path';
import { type DiffFile, parseUnifiedDiff, splitDiffSections } from './parse-unified-diff';

/**
 * Writes each line as kind, text, old number and new number. A missing number leaves its field
 * empty, so a removed line ends in `|1|`.
 */
const linesOf = ({ hunks }: DiffFile) =>
  hunks.flatMap(({ lines }) =>
    lines.map(({ kind, text, oldNum, newNum }) => [kind, text, oldNum, newNum].join('|')),
  );

it('parses quoted and unquoted paths in diff headers', () => {
  // The two octal numbers are the UTF-8 bytes of a single letter, so bytes have to be collected
  // before they are decoded as text.
  expect(decodeGitQuotedPath(String.raw`"a/\303\251\t\"\\x"`)).toBe('a/é\t"\\x');
  // The last quote is escaped by the backslash before it, so the quoted path has no end.
  expect(decodeGitQuotedPath(String.raw`"a\"`)).toBeNull();
  // The second and third headers are ambiguous. `a/x b/ b/y` has 10 characters and thus no middle
  // one, so the pattern splits it at the first space followed by `b/`. `a/a b/c.ts b/a b/c.ts` has
  // 21, and the halves around the space at index 10 name the same path, which the pattern alone
  // would have split after `a/a`.
  const headers: [string, [string, string] | null][] = [
    ['diff --git a/x.ts b/x.ts', ['x.ts', 'x.ts']],
    ['diff --git a/x b/ b/y', ['x', ' b/y']],
    ['diff --git a/a b/c.ts b/a b/c.ts', ['a b/c.ts', 'a b/c.ts']],
    [String.raw`diff --git "a/\303\251" "b/\303\251"`, ['é', 'é']],
    [String.raw`diff --git a/e "b/\303\251 b"`, ['e', 'é b']],
    [String.raw`diff --git "a/\303\251" b/e f`, ['é', 'e f']],
    [String.raw`diff --git "a/x\" "b/x"`, null],
    ['diff --cc x', null],
  ];
  for (const [line, paths] of headers) {
    const read = parseDiffGitHeader(line);
    // Keeps null as it is, and passes the header as the message so that a failure shows which one
    // it was.
    expect(read && [read.oldPath, read.newPath], line).toEqual(paths);
  }
  expect(parseConflictedFilePath(String.raw`diff --cc "\303\251"`)).toBe('é');
});

describe('parsing a diff', () => {
  it('treats only lines that begin with a git header as the start of the next file', () => {
    // The header after the carriage return belongs to the added line, because only a line feed
    // starts a new line. File `a` therefore has two additions. The warning comes before the first
    // header and belongs to no section.
    const text = [
      'warning: something',
      'diff --git a/a b/a',
      '@@ -0,0 +1,2 @@',
      '+one\rdiff --git a/x b/x',
      '+two',
      'diff --git a/b b/b',
      'old mode 100644',
      'new mode 100755',
      '',
    ].join('\n');
    expect(parseUnifiedDiff(text).map(({ newPath, additions }) => [newPath, additions])).toEqual([
      ['a', 2],
      ['b', 0],
    ]);
    // Only the text from the first header on can be restored, since the warning is dropped.
    const whole = text.slice(text.indexOf('diff'));
    expect(splitDiffSections(whole).join('\n')).toBe(whole);
    expect(parseUnifiedDiff('')).toEqual([]);
    expect(parseUnifiedDiff(undefined)).toEqual([]);
  });

  it('returns no changes for an empty diff, and fails if the diff is about a different file', () => {
    const wanted = { path: 'b', status: 'modified' as const };
    expect(runWithoutPausing(fileDiffFromText(' \n', wanted))).toMatchObject({
      ...wanted,
      patch: '',
      additions: 0,
    });
    // The section has a valid header but names `a`, and it isn't a conflict either, so nothing
    // matches `b`.
    expect(() => runWithoutPausing(fileDiffFromText('diff --git a/a b/a\n', wanted))).toThrow(
      'Git returned a diff for a different file.',
    );
  });
});

describe('parsing the output of git', () => {
  async function makeProject() {
    const folder = await createTemporaryFolder(onTestFinished);
    await makeRepository(folder);
    // Sets the name and email for each command, so that commits don't depend on the git settings
    // of the computer.
    const git = (...args: string[]) =>
      runGit(['-c', 'user.name=A', '-c', 'user.email=a@b', ...args], folder);
    return {
      folder,
      git,
      write: (name: string, text: string) => writeFile(join(folder, name), text),
    };
  }

  it('keeps changed lines that look like headers, and decodes unusual paths', async () => {
    const { folder, git, write } = await makeProject();
    await mkdir(join(folder, 'a b'));
    const names = ['a b/[x] "é".sql', 'plain name.txt'];
    // Removing `-- comment` gives the diff line `--- comment`, and adding `++ plus` gives `+++
    // plus`. Both look like the lines with file names above the hunks.
    for (const name of names) await commitFile(folder, name, '-- comment\nselect 1;\n');
    for (const name of names) await write(name, '++ plus\nselect 1;\n');
    await rename(join(folder, 'readme.md'), join(folder, 'léame.md'));
    await git('add', '.');
    const files = parseUnifiedDiff((await git('diff', '--cached', '-M')).toString());
    // Git sorts by the new path, so the renamed file comes between the other two.
    expect(files.map(({ displayPath, status }) => [displayPath, status])).toEqual([
      ['a b/[x] "é".sql', 'modified'],
      ['readme.md → léame.md', 'renamed'],
      ['plain name.txt', 'modified'],
    ]);
    expect(files.filter(({ status }) => status === 'modified').map(linesOf)).toEqual(
      names.map(() => ['remove|-- comment|1|', 'add|++ plus||1', 'context|select 1;|2|2']),
    );
  });

  it('returns the conflicting lines of a file with merge conflicts, or the line “Unmerged path” for a staged diff', async () => {
    const { folder, git, write } = await makeProject();
    await commitFile(folder, 'é.txt', 'base\n');
    await git('checkout', '-qb', 'theirs');
    await commitFile(folder, 'é.txt', 'theirs\n');
    await git('checkout', '-q', 'main');
    await commitFile(folder, 'é.txt', 'ours\n');
    // Both branches changed the same line, so the merge stops with an error. That is the state the
    // test needs.
    await git('merge', 'theirs').catch(() => {});
    await write('readme.md', 'Changed');
    const diff = (await git('diff')).toString();
    const [conflict, other] = parseUnifiedDiff(diff);
    // A combined diff has two columns of markers, one per parent. The conflict markers are read as
    // `meta` lines and don't count as additions.
    expect(conflict).toMatchObject({ newPath: 'é.txt', status: 'modified', additions: 0 });
    expect(conflict && linesOf(conflict)).toContain('meta|++<<<<<<< HEAD||');
    expect(other).toMatchObject({ newPath: 'readme.md', additions: 1 });
    expect(runWithoutPausing(parseChangeSetFromDiff(diff, []))).toMatchObject({
      conflicted: ['é.txt'],
      files: [{ path: 'readme.md' }],
    });
    const wanted = { path: 'é.txt', status: 'modified' as const };
    // Hunks of a combined diff begin with three at signs, which the search for a line starting
    // with `@@` finds too.
    expect(runWithoutPausing(fileDiffFromText(diff, wanted)).patch).toMatch(/^@@@ .*\+\+=======/s);
    // The staged diff has only one line for this file and no `diff --git` header, so it is found
    // by the search for conflicts. Its path may be in quotes.
    const staged = (await git('diff', '--cached')).toString();
    expect(runWithoutPausing(fileDiffFromText(staged, wanted)).patch).toMatch(
      /^\* Unmerged path .*txt"?$/,
    );
  });
});
