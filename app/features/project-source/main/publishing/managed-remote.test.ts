/*
 * Runs the setup, update and removal of the managed remote with real git in temporary
 * repositories, and judges the outcome by what git then reads from its configuration. Each test
 * gets a new repository in `root`, which the `git` and `configure` helpers read when they are
 * called, so no local settings carry over. Several tests configure the same checkout repeatedly,
 * because the result depends on the settings that an earlier run, the user or an interruption has
 * left there.
 */
import { readFile, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, describe, expect, it, onTestFinished } from 'vitest';
import { succeeds } from '../../../../../base/common/succeeds';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { runProgram } from '../../../../../base/node/run-program';
import { readVostrelGitCheckout } from '../custody/managed-checkout';
import { findPullRequestHost } from '../custody/pull-request-host';
import { createTemporaryFolder, makeRepository } from '../project-fixture';
import {
  configureManagedRemote,
  removeVostrelGitRemote,
  updateCredentialHelperPath,
} from './managed-remote';

const remoteUrl = 'https://127.0.0.1:4711/01/proj_0123456789ab.git';
/**
 * Because `certificate` is set, the setup also writes `sslCAInfo` and an empty proxy for this
 * host.
 */
const connection = { remoteUrl, credentialHelper: '!helper', certificate: '/home/ada/ca.pem' };

let root: string;
const git = (...args: string[]) => runGit(args, root);
const configure = () => configureManagedRemote(root, connection);

beforeEach(async () => {
  root = await createTemporaryFolder(onTestFinished);
  await makeRepository(root);
});

describe('the remote of a project on Vostrel Git', () => {
  it('has all settings that git needs to use it, without any effect on other remotes', async () => {
    expect(await configure()).toBe('origin');
    // `--get-urlmatch` applies git's own URL matching and fails if no setting matches, so null
    // means that the setting has no effect on that URL.
    const of = (name: string, url: string) =>
      git('config', '--get-urlmatch', name, url).catch(() => null);
    expect(await git('remote', 'get-url', 'origin')).toBe(remoteUrl);
    expect(await of('http.sslCAInfo', remoteUrl)).toBe('/home/ada/ca.pem');
    expect(await of('http.sslCAInfo', 'https://example.com/a.git')).toBeNull();
    expect(await of('credential.useHttpPath', remoteUrl)).toBe('true');
    expect(await of('credential.useHttpPath', 'https://example.com/a.git')).toBeNull();
    expect(await git('config', '--get-all', `credential.${remoteUrl}.helper`)).toBe('!helper');
    expect(await git('config', 'vostrel.repository')).toBe('01/proj_0123456789ab');
  });

  it('is only written again if its settings were changed', async () => {
    await configure();
    const path = join(root, '.git/config');
    const [text, { ino }] = await Promise.all([readFile(path, 'utf8'), stat(path)]);
    await configure();
    // Git replaces the settings file whenever it changes a setting, so an unchanged inode means that git has changed no
    // setting.
    expect((await stat(path)).ino).toBe(ino);

    // Now the helper has three values instead of two, and the proxy is no longer empty. Both must
    // be replaced as a whole, not extended. The lines are sorted for the comparison, so their
    // order in the file doesn't matter.
    await git('config', '--add', `credential.${remoteUrl}.helper`, 'store');
    await git('config', `http.${new URL(remoteUrl).origin}/.proxy`, 'http://proxy');
    await configure();
    expect((await readFile(path, 'utf8')).split('\n').sort()).toEqual(text.split('\n').sort());
  });

  it('gets the new path of its credential helper after an update, and other projects stay unchanged', async () => {
    // The double quotes matter: git escapes them in its settings file, so the update compares the
    // pieces between them. Only the piece with the folder differs between the old and the new
    // helper.
    const helperIn = (folder: string) => `!f() { exec '${folder}/helper.js' "$@"; }; f`;
    await configureManagedRemote(root, { ...connection, credentialHelper: helperIn('/old') });
    await updateCredentialHelperPath(root, helperIn('/new'));
    const helpers = await git('config', '--get-all', `credential.${remoteUrl}.helper`);
    expect(helpers).toBe(helperIn('/new'));
    const path = join(root, '.git/config');
    const { ino } = await stat(path);
    await updateCredentialHelperPath(root, helperIn('/new'));
    expect((await stat(path)).ino).toBe(ino);

    const other = await createTemporaryFolder(onTestFinished);
    await makeRepository(other);
    // This repository has no `[vostrel]` section, so the update ends before it reads or writes any
    // setting.
    await updateCredentialHelperPath(other, helperIn('/new'));
    expect(await runGit(['config', '--list', '--local'], other)).not.toContain('helper');
  });

  // The URLs are given to `origin` and `vostrel` in this order. A trailing slash still counts as
  // the same repository, so `origin` is reused. Another port doesn't, because no former URL is
  // saved yet.
  it.each([
    [['https://github.com/a/b.git'], 'vostrel'],
    [['https://github.com/a/b.git', 'https://example.com/b'], 'vostrel-managed'],
    [[`${remoteUrl}/`], 'origin'],
    [[remoteUrl.replace('4711', '4712')], 'vostrel'],
  ])('gets a free name if the user already has the remotes %s', async (urls, expected) => {
    const names = ['origin', 'vostrel'];
    for (const [place, url] of urls.entries()) await git('remote', 'add', names[place] ?? '', url);
    expect(await configure()).toBe(expected);
  });

  it.each([
    ['a project that was removed and opened again', remoteUrl.replaceAll('01', '02')],
    ['a host that has moved', remoteUrl.replace('4711', '4712')],
  ])('keeps its name, but gets a new address for %s', async (_name, next) => {
    await configure();
    const moved = { ...connection, remoteUrl: next };
    expect(await configureManagedRemote(root, moved)).toBe('origin');
    expect(await git('remote', 'get-url', 'origin')).toBe(next);
    // Overwriting values isn't enough here: the credential section has the former URL in its key,
    // so it has to be removed separately.
    expect(await git('config', '--list')).not.toContain(remoteUrl);
  });

  it('keeps its name when the user removes “origin”, and gets a new name only if it was removed itself', async () => {
    await git('remote', 'add', 'origin', 'https://github.com/a/b.git');
    expect(await configure()).toBe('vostrel');
    await git('remote', 'remove', 'origin');
    // The saved name still has a matching URL, so it wins before free names are considered. Once
    // that remote is removed too, the search starts again at `origin`.
    expect(await configure()).toBe('vostrel');
    expect(await git('remote')).toBe('vostrel');
    await git('remote', 'remove', 'vostrel');
    expect(await configure()).toBe('origin');
  });

  it('is removed with its project, and all other settings stay', async () => {
    await git('remote', 'add', 'origin', 'https://example.com/a');
    await git('config', 'credential.https://example.com.helper', 'store');
    const settings = async () => (await git('config', '--local', '--list')).split('\n').sort();
    const before = await settings();
    await configure();
    const whole = await settings();
    // Another project's ID doesn't match the saved repository path, so nothing may change.
    await removeVostrelGitRemote(root, 'proj_ba9876543210');
    expect(await settings()).toEqual(whole);
    // The second removal finds no saved repository and must do nothing, rather than fail on
    // missing settings.
    for (const _time of ['first', 'second']) {
      await removeVostrelGitRemote(root, 'proj_0123456789ab');
      expect(await settings()).toEqual([...before, 'vostrel.managed=true'].sort());
    }
    expect(await readVostrelGitCheckout(root)).toBeNull();
  });

  it("is never mistaken for the user's own, even if its setup was interrupted", async () => {
    const { stdout } = await runProgram('sh', ['-c', 'command -v git'], { env: process.env });
    const gitPath = join(root, '.git/limited');
    const left = `${gitPath}-left`;
    // Stands in for git with a limited number of commands: each call lowers the counter and runs
    // the real git, and at zero it fails without running anything.
    const script = `#!/bin/sh
read -r left < '${left}'; [ "$left" -gt 0 ] || exit 137
echo $((left - 1)) > '${left}'; exec ${stdout.toString().trim()} "$@"`;
    await writeFile(gitPath, script, { mode: 0o755 });
    // Each round allows one more command and continues with the settings that the last round left.
    // The first round can only read the settings, and the second one also writes
    // `vostrel.repository`. The host must be recognized after each of these interruptions.
    for (let commands = 1, isDone = false; !isDone; commands += 1) {
      await writeFile(left, `${commands}\n`);
      isDone = await succeeds(configureManagedRemote(root, connection, gitPath));
      expect(await findPullRequestHost(root)).toBe('vostrel');
    }
    expect(await git('config', 'vostrel.managed')).toBe('true');
  });

  it('is not added if all of its possible names are taken', async () => {
    for (const name of ['origin', 'vostrel', 'vostrel-managed']) {
      await git('remote', 'add', name, 'https://example.com/a');
    }
    await expect(configure()).rejects.toThrow('Choose a free Git remote name');
    // The name is chosen before the first write, so a refusal leaves no partial setup. Git fails
    // when it is asked for a missing setting.
    await expect(git('config', 'vostrel.managed')).rejects.toThrow();
  });
});
