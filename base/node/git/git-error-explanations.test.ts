/*
 * Provokes real git failures in a throwaway repository and checks that the rejected promise
 * already carries the explanation instead of git's own words. A fresh repository is made before
 * each test, so settings written by one case can't affect the next. The last group passes fixed
 * messages straight to explainGitError, so it needs no unwritable folder.
 */
import { mkdtemp, readFile, realpath, rm, truncate, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, it, onTestFinished } from 'vitest';
import { explainGitError, runGit } from '.';

let folder: string;
const git = (...args: string[]) => runGit(args, folder, { timeoutMs: 60_000 });

beforeEach(async () => {
  // Resolves symbolic links in the temporary path, because git reports real paths and the test
  // about ownership compares the whole folder name.
  folder = await realpath(await mkdtemp(join(tmpdir(), 'refusals-')));
  onTestFinished(() => rm(folder, { recursive: true }));
  await git('init', '--quiet');
  await writeFile(join(folder, '.gitattributes'), '*.psd filter=lfs\n');
  await writeFile(join(folder, 'logo.psd'), 'a picture');
});

// With a space in the command, git starts it through a shell, which reports the missing program in
// its own words. A single word is started directly, and git itself then prints "cannot run".
it.each([
  ['clean', 'no-such-lfs clean -- %f'],
  ['clean', 'no-such-lfs'],
  ['process', 'no-such-lfs filter-process'],
])('an error names the missing program if the git setting "%s" is "%s"', async (step, command) => {
  // The filter also has to be required: otherwise git adds the file unfiltered and succeeds.
  await git('config', `filter.lfs.${step}`, command);
  await git('config', 'filter.lfs.required', 'true');
  await expect(git('add', '.')).rejects.toThrow(/^Git needs “no-such-lfs” for some files/);
});

it.each([
  ['gpg.program', 'no-such-gpg'],
  ['gpg.format', 'ssh'],
])(
  "an error explains that a commit can't be signed if the git setting %s is %s",
  async (key, value) => {
    await git('add', '.');
    for (const setting of [
      ['commit.gpgSign', 'true'],
      ['user.name', 'A'],
      ['user.email', 'a@b'],
    ]) {
      await git('config', ...setting);
    }
    await git('config', key, value);
    await expect(git('commit', '-m', 'a')).rejects.toThrow(/^Git could not sign the commit/);
  },
);

// With these settings, "one\n" would come back as "one\r\n" on checkout, so git refuses it. The
// blank in the name checks that the whole name is captured.
it('an error names the file that git refuses because of its line endings', async () => {
  await git('config', 'core.autocrlf', 'true');
  await git('config', 'core.safecrlf', 'true');
  await writeFile(join(folder, 'a b.txt'), 'one\n');
  await expect(git('add', 'a b.txt')).rejects.toThrow(
    /^Git refuses to add a b.txt, because its line endings would change/,
  );
});

// Ten bytes are less than an index header. The test then follows the advice literally, deleting
// the path taken from the message.
it('an error explains how to repair a damaged git index', async () => {
  await git('add', '.');
  await truncate(join(folder, '.git/index'), 10);
  const refusal = await git('status').catch(({ message }: Error) => message);
  const [, index = ''] = /delete (.+) and run git reset in this folder/.exec(refusal) ?? [];
  await rm(index);
  await git('reset', '--quiet');
  expect(await git('status', '--porcelain')).toContain('logo.psd');
  expect(await readFile(join(folder, 'logo.psd'), 'utf8')).toBe('a picture');
});

it('an error explains that git refuses a folder because it belongs to another user', async () => {
  const env = { ...process.env, GIT_TEST_ASSUME_DIFFERENT_OWNER: '1' };
  await expect(runGit(['status'], folder, { env })).rejects.toThrow(
    `Git refuses to work in ${folder} because it belongs to another user`,
  );
});

it("an error explains that a SHA-256 repository can't push to a SHA-1 repository", async () => {
  await git('init', '--quiet', '--bare', 'there.git');
  await git('init', '--quiet', '--object-format=sha256', 'new');
  const commit = [
    '-c',
    'user.name=A',
    '-c',
    'user.email=a@b',
    'commit',
    '--allow-empty',
    '-m',
    'a',
  ];
  await git('-C', 'new', ...commit);
  const push = git('-C', 'new', 'push', join(folder, 'there.git'), 'HEAD:main');
  await expect(push).rejects.toThrow(/^This project uses SHA-256 for its commits/);
});

// The folder comes from the checkout, not from the message, so "/shop/.git" isn't repeated.
// Prefixed with "remote: ", the same error concerns another computer and must stay unchanged.
it.each([
  "fatal: Unable to create '/shop/.git/index.lock': Permission denied",
  "Preparing worktree\nfatal: cannot lock ref 'refs/heads/a': Unable to create '/a.lock': Read-only file system",
  'error: could not lock config file .git/config: Permission denied',
  'error: insufficient permission for adding an object to repository database .git/objects',
])("explainGitError names the folder to which git can't write for the error: %s", async (words) => {
  const place = join(folder, '.git');
  expect(await explainGitError(words, folder)).toContain(`Git can't change the folder ${place}. `);
  const ofRemote = words.replace(/^/gm, 'remote: ');
  expect(await explainGitError(ofRemote, folder)).toBe(ofRemote);
});
