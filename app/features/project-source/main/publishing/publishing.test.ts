/*
 * Exercises commits, pushes and the publish state with real git repositories instead of mocked
 * output. A new repository with an identity is made before each test, and the helpers `git` and
 * `write` work in it through the shared `project` variable. The push tests add a bare repository
 * that serves as the remote. Where git has to hang, refuse or change files midway, the tests
 * install small shell scripts as hooks, filters or a signing program. The last test covers the
 * quoting of paths in diffs.
 */
import { existsSync } from 'node:fs';
import { chmod, mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import {
  commitFile,
  createTemporaryFolder,
  makeRepository,
  setGitIdentity,
} from '../project-fixture';
import { createGitCommit, type GitCommitOptions } from './commit';
import { quoteGitDiffPath } from './git-diff-path';
import { parsePorcelainV2Status, readGitPublishState } from './publish-state';
import { type GitPushTarget, pushGitBranch } from './push';
import { createBranchPushErrorHandler } from './push-failure';

// Starts programs directly from this process, and not through the launcher, so that fake timers affect the programs'
// time limits.
vi.mock('../../../../../base/node/program-launcher', () => ({
  getProgramLauncherIfReady: () => null,
}));

/**
 * Reassigned before each test. The helpers below read these variables when they are called, so
 * they use the current test's folder.
 */
let folder: string;
let project: string;
const git = (...args: string[]) => runGit(args, project);
const write = (name: string, text = name) => writeFile(join(project, name), text);

beforeEach(async () => {
  folder = await createTemporaryFolder(onTestFinished);
  project = join(folder, 'shop');
  await mkdir(project);
  await makeRepository(project);
  await setGitIdentity(project);
});

/**
 * Calls `run` while git appears to hang for nine minutes, which the fake clock skips. `prepare` installs the script
 * that blocks git.
 */
async function whileGitWaits<Result>(
  prepare: (script: string) => Promise<unknown>,
  run: () => Promise<Result>,
): Promise<Result> {
  // Two marker files connect the script and the test. The script creates `begun` when git has
  // started it, and then blocks until the test creates `done`.
  const [begun, done] = [join(folder, 'begun'), join(folder, 'done')];
  await prepare(`touch "${begun}"; while [ ! -e "${done}" ]; do sleep 0.05; done`);
  // Only the timeout functions are faked. The loop below relies on a real `setImmediate` to let
  // file and process events through.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => {
    vi.useRealTimers();
  });
  const running = run();
  while (!existsSync(begun)) {
    await setImmediate();
    // Runs timers that are already due without moving the clock, so that code waiting for a
    // timeout of zero can get as far as starting git.
    vi.advanceTimersByTime(0);
  }
  // Jumps 540,000 ms ahead while the script is certainly still blocked. A shorter time limit would
  // expire here and fail the operation. `done` has to be written afterwards, or git could finish
  // before the jump.
  vi.advanceTimersByTime(9 * 60_000);
  await writeFile(done, '');
  return running;
}

describe('the publish state', () => {
  it('counts a file as staged and as unstaged if it has both kinds of changes', async () => {
    for (const name of ['a b.txt', 'c.txt', '"quoted".txt']) await commitFile(project, name, name);
    // A rename counts as one staged file under its new path. Together with `c.txt` that makes two
    // staged files.
    await git('mv', 'a b.txt', 'moved to.txt');
    await write('c.txt', 'staged');
    await git('add', 'c.txt');
    // Changes the file again after it was staged, so it is in both counts. With `"quoted".txt`
    // that makes two unstaged files.
    await write('c.txt', 'changed again');
    await write('"quoted".txt', 'changed');
    // Git reports a new folder as the single entry `new/`, so the two files in it count as one
    // untracked path.
    await mkdir(join(project, 'new'));
    await write('new/1');
    await write('new/2');
    const state = await readGitPublishState(project);
    // Staged paths come first, then unstaged and untracked ones. `c.txt` is in two of the groups
    // but is listed once, at its first position.
    expect(state).toMatchObject({
      branch: 'main',
      changedFiles: ['c.txt', 'moved to.txt', '"quoted".txt', 'new/'],
      staged: 2,
      unstaged: 2,
      untracked: 1,
      conflicted: 0,
      hasHead: true,
      hasUpstream: false,
      ahead: 0,
      behind: 0,
    });
    expect(state.localHeadSha).toBe(await git('rev-parse', 'HEAD'));
  });

  // The first case has no commit and no branch, so the branch falls back to `HEAD`. In the third,
  // a conflict sets `hasUnstagedChanges` although `unstaged` stays 0, because the flag adds both
  // counts: 0 + 1 > 0. The last case has line breaks instead of NUL separators, and a quoted path
  // whose octal escapes `\303\274` are the two UTF-8 bytes of “ü”.
  it.each([
    ['# branch.oid (initial)\0# branch.head (detached)\0', { branch: 'HEAD', hasHead: false }],
    [
      '# branch.upstream origin/main\0# branch.ab +2 -13\0',
      { hasUpstream: true, ahead: 2, behind: 13 },
    ],
    [
      `u UU N... 1 1 1 1 a b c a file\0`,
      { hasChanges: true, hasUnstagedChanges: true, unstaged: 0, conflicted: 1 },
    ],
    [
      '# branch.head main\n1 .M N... 1 1 1 a b "gr\\303\\274n \\"x\\".txt"\n? plain.txt\n',
      { branch: 'main', changedFiles: ['grün "x".txt', 'plain.txt'] },
    ],
  ])('is parsed from %j', (output, expected) => {
    expect(parsePorcelainV2Status(output)).toMatchObject(expected);
  });
});

describe('a commit', () => {
  const commit = (message: string, options?: GitCommitOptions) =>
    createGitCommit(project, message, options);

  it('waits for minutes while git reads a large file', async () => {
    await write('large.bin');
    const made = whileGitWaits(
      async (script) => {
        // Git applies the filter to the file while it is being staged. Attributes in this place
        // need no tracked file, which would be a change of its own.
        await writeFile(join(project, '.git/info/attributes'), '*.bin filter=slow\n');
        // The output of a clean filter is what git stores, so `cat` has to pass the content on
        // once the wait is over.
        await git('config', 'filter.slow.clean', `${script}; cat`);
      },
      () => commit('Large'),
    );
    expect(await made).toMatchObject({ success: true });
  });

  it('contains all changes, or exactly the named files', async () => {
    expect(await commit('  ')).toMatchObject({ error: expect.stringContaining('is required') });
    expect(await commit('Nothing')).toEqual({
      success: false,
      error: 'No staged changes to commit.',
    });
    await write('a.txt');
    // Brackets are a pattern in git's path arguments, where `[b].txt` would match `b.txt`. This
    // file is committed only if its name is taken literally.
    await write('[b].txt');
    const scope = (changedFiles: string[]) => commit('Both', { changedFiles });
    await expect(scope(['a.txt'])).rejects.toThrow('does not match all current changes');
    await expect(scope(['a.txt', 'a.txt'])).rejects.toThrow('duplicate');
    // Neither refused call may leave anything staged.
    expect(await git('diff', '--cached', '--name-only')).toBe('');
    const heard = vi.fn();
    const both = { changedFiles: ['[b].txt', 'a.txt'], beforeCommit: heard };
    expect(await commit(' Both ', both)).toEqual({
      success: true,
      commit: await git('rev-parse', 'HEAD'),
    });
    // `beforeCommit` receives the ID of the tree, not of a commit. It equals the tree of the
    // commit that was then made.
    expect(heard).toHaveBeenCalledWith(await git('rev-parse', 'HEAD^{tree}'));
    expect(await git('log', '-1', '--format=%an %s')).toBe('Ada Both');
    expect(await git('status', '--porcelain')).toBe('');
  });

  it("uses the email address of the user's account if git's settings contain none", async () => {
    // Hides the global settings of the machine that runs the tests, because they could supply an
    // email address.
    vi.stubEnv('GIT_CONFIG_GLOBAL', '/dev/null');
    onTestFinished(() => void vi.unstubAllEnvs());
    await git('config', '--unset', 'user.email');
    await write('a.txt');
    expect(await commit('A')).toMatchObject({
      error: expect.stringContaining('needs your name and email'),
    });
    const by = (email: string) => ({ resolveIdentity: async () => ({ name: 'Eve', email }) });
    // Git puts the address between angle brackets in a commit, so one that contains a bracket is
    // refused.
    await expect(commit('A', by('e<vil'))).rejects.toThrow('valid commit identity');
    expect(await commit('A', by('a@b'))).toMatchObject({ success: true });
    // Only the missing address comes from `resolveIdentity`. The name in git's settings takes
    // precedence over the one it returns.
    expect(await git('log', '-1', '--format=%an %ae')).toBe('Ada a@b');
  });

  it('may be empty in a new project from a starter, but is refused while a merge conflict is unresolved', async () => {
    // Both branches add the file `a` with different content, so the merge further down must end in
    // a conflict.
    await git('checkout', '-qb', 'other');
    await commitFile(project, 'a', 'one');
    await git('checkout', '-q', 'main');
    await commitFile(project, 'a', 'two');
    const head = await git('rev-parse', 'HEAD');
    const ensureStarterBaseline = async () => head;
    // Nothing has changed, yet the call succeeds and returns the baseline commit. Without this
    // option the result is the error “No staged changes to commit.”
    expect(await commit('A', { ensureStarterBaseline })).toEqual({ success: true, commit: head });
    // The merge is expected to fail. Its error is ignored because the test needs the unresolved
    // files that it leaves behind.
    await git('merge', 'other').catch(() => {});
    await expect(commit('A', { ensureStarterBaseline })).rejects.toThrow('File conflicts must be');
  });

  it("removes hooks that earlier versions of Vostrel have installed, but still runs the user's own hooks", async () => {
    const hooks = join(project, '.git/vostrel-hooks');
    await mkdir(hooks);
    // This hook refuses any commit, so the commit below can succeed only if the hook doesn't run.
    const old = '#!/bin/sh\necho "Vostrel Git refused a potentially sensitive path: x"\nexit 1\n';
    await writeFile(join(hooks, 'pre-commit'), old, { mode: 0o755 });
    await writeFile(join(hooks, 'pre-push'), '#!/bin/sh\n', { mode: 0o755 });
    await git('config', 'core.hooksPath', hooks);
    await write('a.txt');
    expect(await commit('A')).toMatchObject({ success: true });
    // Only the hook with the known text is deleted. The other file stays, but git no longer uses
    // the folder because the setting is removed too: reading a missing key makes `git config`
    // fail.
    expect(await readdir(hooks)).toEqual(['pre-push']);
    await expect(git('config', 'core.hooksPath')).rejects.toThrow();

    const own = join(project, '.git/hooks/pre-commit');
    await writeFile(own, '#!/bin/sh\necho "No commits on Sunday" >&2\nexit 1\n');
    // Git skips hooks that aren't executable.
    await chmod(own, 0o755);
    await write('b.txt');
    await expect(commit('B')).rejects.toThrow('No commits on Sunday');
  });

  it('leaves out changes that are made while it runs', async () => {
    // Git runs the signing program in the middle of a commit, which makes it a reliable moment to
    // change `readme.md`. The script also has to report `SIG_CREATED`, or git would reject the
    // signature and the commit.
    const signer = join(project, '.git/signer');
    const signature = '-----BEGIN PGP SIGNATURE-----\n-----END PGP SIGNATURE-----';
    const script = `#!/bin/sh
cat > /dev/null
echo later > readme.md
echo '[GNUPG:] SIG_CREATED D' >&2
echo '${signature}'`;
    await writeFile(signer, script, { mode: 0o755 });
    await git('config', 'gpg.program', signer);
    await git('config', 'commit.gpgSign', 'true');
    await write('readme.md', 'now');
    expect(await commit('Mine')).toMatchObject({ success: true });
    expect(await git('log', '-1', '--format=%s')).toBe('Mine');
    // The status has two columns, staged and unstaged, and the helper's output lacks the leading
    // space of ` M`. The single space after `M` therefore shows an unstaged change: `later` is in
    // the working tree but not in the commit.
    expect(await git('status', '--porcelain')).toBe('M readme.md');
  });

  it('restores what was staged if a hook refuses it', async () => {
    const hook = join(project, '.git/hooks/pre-commit');
    await writeFile(hook, '#!/bin/sh\nexit 1\n', { mode: 0o755 });
    await write('a.txt', 'chosen');
    await git('add', 'a.txt');
    await write('a.txt', 'not yet');
    await write('b.txt');
    await expect(commit('A')).rejects.toThrow();
    // `A` is the staged new file and `M` its later edit. Had the index kept what the commit
    // staged, `b.txt` would be listed as added and the edit would no longer be separate.
    expect(await git('status', '--porcelain')).toBe('AM a.txt\n?? b.txt');
    expect(await git('show', ':a.txt')).toBe('chosen');

    await rm(hook);
    const isThere = join(folder, 'is-there');
    // A `post-commit` hook runs when the commit already exists. Cancelling at that point must not
    // bring the former index back, so the status at the end is empty.
    const later = `#!/bin/sh\n: > '${isThere}'\nsleep 600\n`;
    await writeFile(join(project, '.git/hooks/post-commit'), later, { mode: 0o755 });
    const controller = new AbortController();
    const cancelled = commit('A', { signal: controller.signal });
    // Attached before the abort, so that the rejection already has a handler when it occurs.
    const refused = expect(cancelled).rejects.toThrow('cancelled');
    await vi.waitFor(() => expect(existsSync(isThere)).toBe(true));
    controller.abort();
    await refused;
    expect(await git('status', '--porcelain')).toBe('');
  });
});

describe('a push', () => {
  let remote: string;
  // Runs inside the bare repository, which is its own git folder. Rejects if the branch doesn't
  // exist, which a test below uses to show that nothing was pushed.
  const remoteHead = (branch: string) =>
    runGit(['--git-dir=.', 'rev-parse', `refs/heads/${branch}`], remote);

  beforeEach(async () => {
    remote = join(folder, 'remote.git');
    await runGit(['init', '-q', '--bare', remote], folder);
  });

  it('goes to “origin”, and fails without a remote, a branch or a commit', async () => {
    expect(await pushGitBranch(project)).toMatchObject({
      error: expect.stringContaining('origin'),
    });
    await git('remote', 'add', 'origin', remote);
    // A tag with the name of the branch makes the short name `main` ambiguous, so the push works
    // only if it refers to the branch unmistakably.
    await git('tag', 'main');
    expect(await pushGitBranch(project)).toEqual({ success: true, upstreamSet: true });
    await commitFile(project, 'a', 'a');
    expect(await pushGitBranch(project)).toEqual({ success: true, upstreamSet: false });
    expect(await remoteHead('main')).toBe(await git('rev-parse', 'HEAD'));
    await git('checkout', '-q', '--detach');
    expect(await pushGitBranch(project)).toMatchObject({ error: expect.stringContaining('local') });
    // An orphan branch has a name but no commit yet, unlike the detached checkout before it, which
    // has a commit but no branch.
    await git('checkout', '-q', '--orphan', 'new');
    expect(await pushGitBranch(project)).toMatchObject({ code: 'UNBORN_HEAD' });
  });

  it.each(['matching', 'nothing'])(
    'sends no other branch if git is set to push %s',
    async (kind) => {
      await git('remote', 'add', 'origin', remote);
      await git('push', '-q', 'origin', 'main');
      const before = await git('rev-parse', 'main');
      // This commit stays unpushed on `main`. With `matching`, a plain `git push` would send it,
      // because `main` exists on both sides. With `nothing`, a plain push would refuse to send
      // even `work`.
      await commitFile(project, 'own.txt', 'not to be seen yet');
      await git('checkout', '-qb', 'work');
      await git('push', '-q', '-u', 'origin', 'work');
      await commitFile(project, 'a', 'a');
      await git('config', 'push.default', kind);
      expect(await pushGitBranch(project)).toEqual({ success: true, upstreamSet: false });
      expect(await remoteHead('work')).toBe(await git('rev-parse', 'work'));
      expect(await remoteHead('main')).toBe(before);

      // After a rename, the upstream still has the old name, so the branch must not be pushed there.
      await git('branch', '-m', 'mine');
      await expect(pushGitBranch(project)).rejects.toThrow('does not match');
      await expect(remoteHead('mine')).rejects.toThrow();
    },
  );

  it("sends no tags and no other branches from a chat's worktree, whatever the user's settings say", async () => {
    await git('remote', 'add', 'origin', remote);
    // Has to be an annotated tag, because `push.followTags` ignores lightweight ones.
    await git('tag', '-a', 'mine', '-m', 'not to be seen');
    const chat = join(`${project}-vostrel-worktrees`, 'chat');
    await git('worktree', 'add', '-q', '-b', 'chat', chat);
    await git('config', 'push.followTags', 'true');
    expect(await pushGitBranch(chat)).toMatchObject({ success: true });
    // Git uses this setting when a push names no branch itself, and would then send all local
    // branches, including `main`.
    await git('config', 'remote.origin.push', 'refs/heads/*:refs/heads/*');
    await commitFile(chat, 'a', 'a');
    expect(await pushGitBranch(chat)).toMatchObject({ success: true });
    const list = ['--git-dir=.', 'for-each-ref', '--format=%(refname) %(objectname)'];
    // Lists all refs of the remote, so a single line proves that neither the tag nor `main`
    // arrived.
    expect(await runGit(list, remote)).toBe(`refs/heads/chat ${await git('rev-parse', 'chat')}`);
  });

  it('goes only to the remote branch with the same name, even if the local branch tracks another one', async () => {
    await git('remote', 'add', 'origin', remote);
    await git('push', '-q', '-u', 'origin', 'main');
    const before = await git('rev-parse', 'main');
    // The new branch tracks `origin/main`, which has another name. The push has to create `work`
    // on the remote and make it the upstream, hence `upstreamSet: true`.
    await git('checkout', '-qb', 'work', '--track', 'origin/main');
    await commitFile(project, 'a', 'a');
    expect(await pushGitBranch(project)).toEqual({ success: true, upstreamSet: true });
    // Compared with `origin/main`, the branch would be one commit ahead. Zero shows that the
    // upstream is now `origin/work`.
    expect(await readGitPublishState(project)).toMatchObject({ hasUpstream: true, ahead: 0 });
    const sent = await remoteHead('work');
    expect([await remoteHead('main'), sent]).toEqual([before, await git('rev-parse', 'work')]);

    await git('branch', '-m', 'better-name');
    await commitFile(project, 'b', 'b');
    const push = pushGitBranch(project).catch(createBranchPushErrorHandler('better-name'));
    await expect(push).rejects.toThrow(
      'better-name tracks a remote branch with another name, work. Ask the agent',
    );
    expect(await remoteHead('work')).toBe(sent);

    // Git treats branch names like paths, so `work` and `work/more` can't exist in the same
    // repository. Locally the name is free since the rename above, but the remote still has
    // `work`.
    await git('checkout', '-qb', 'work/more');
    const inWay = pushGitBranch(project).catch(createBranchPushErrorHandler('work/more'));
    await expect(inWay).rejects.toThrow(
      'can’t have a branch named work/more, because it has a branch named work.',
    );
  });

  it('sets the upstream in a clone of a single branch', async () => {
    // With `-t main`, git is set to fetch only `main`. Other branches then get no remote-tracking
    // ref by default, and git couldn't compare `work` with its upstream.
    await git('remote', 'add', '-t', 'main', 'origin', remote);
    await git('checkout', '-qb', 'work');
    expect(await pushGitBranch(project)).toMatchObject({ success: true });
    expect(await readGitPublishState(project)).toMatchObject({ hasUpstream: true, ahead: 0 });
    await commitFile(project, 'a', 'a');
    expect(await readGitPublishState(project)).toMatchObject({ ahead: 1 });
    expect(await pushGitBranch(project)).toEqual({ success: true, upstreamSet: false });
    expect(await readGitPublishState(project)).toMatchObject({ ahead: 0 });
    // Deletes `work` on the remote and creates `main` there. The fetch would fail if the push had
    // added `work` by name to the branches to fetch, because git reports an error for a named
    // branch that is gone.
    await git('push', '-q', 'origin', 'work:main', ':work');
    await git('fetch', '-q');
  });

  it.each(['first', 'next', 'pinned'])('waits for minutes while a hook runs (%s)', async (kind) => {
    await git('remote', 'add', 'origin', remote);
    // Gives the branch an upstream beforehand. In the case `first` it has none, and in `pinned`
    // the push gets an explicit target.
    if (kind === 'next') await git('push', '-q', '-u', 'origin', 'main');
    await commitFile(project, 'a', 'a');
    const pushed = kind === 'pinned' ? await target() : undefined;
    const push = whileGitWaits(
      (script) =>
        writeFile(join(project, '.git/hooks/pre-push'), `#!/bin/sh\n${script}\n`, { mode: 0o755 }),
      () => pushGitBranch(project, { target: pushed }),
    );
    expect(await push).toMatchObject({ success: true });
  });

  // The branch has different names locally and on the remote, so mixing them up would be noticed.
  // The commit is read on each call, which lets a test keep an outdated target.
  const target = async (): Promise<GitPushTarget> => ({
    url: remote,
    remote: 'managed',
    branch: 'published',
    localBranch: 'main',
    sha: await git('rev-parse', 'HEAD'),
  });

  it('passes the name of the remote to hooks, which need it to find out what was pushed before', async () => {
    await git('remote', 'add', 'managed', remote);
    // Git passes the name of the remote as the first argument. The hook runs in the project's
    // folder, so `told` is written there and collects one line per push.
    const hook = '#!/bin/sh\necho "$1" >> told\n';
    await writeFile(join(project, '.git/hooks/pre-push'), hook, { mode: 0o755 });
    const push = async (url: string) => {
      await commitFile(project, 'a', url);
      const pushed = { ...(await target()), url };
      expect(await pushGitBranch(project, { target: pushed })).toMatchObject({ success: true });
    };
    await push(remote);
    // Leads to the same repository, but is written differently from the address configured for
    // `managed`. This push therefore uses a temporary remote name, as the second line of `told`
    // shows.
    await push(`file://${remote}`);
    const told = await readFile(join(project, 'told'), 'utf8');
    expect(told).toMatch(/^managed\nvostrel-publish-\S+\n$/);
  });

  it('to an explicit URL works in a shallow clone', async () => {
    for (const text of ['old', 'new']) await commitFile(project, 'a', text);
    const shallow = join(folder, 'shallow');
    await runGit(['clone', '-q', '--depth=1', `file://${project}`, shallow], folder);
    // By default, a repository refuses a push that would make its own history shallow.
    await runGit(['--git-dir', remote, 'config', 'receive.shallowUpdate', 'true'], folder);
    const pushed = { ...(await target()), url: `file://${remote}` };
    expect(await pushGitBranch(shallow, { target: pushed, strictRemoteUrl: true })).toMatchObject({
      success: true,
    });
  });

  it.each([false, true])(
    'to an explicit URL succeeds only if the local branch is still at the given commit (strictRemoteUrl: %s)',
    async (strictRemoteUrl) => {
      const temporary = join(folder, 'temporary');
      await mkdir(temporary);
      // Gives this test its own folder for temporary files, so that the last check can see whether
      // any were left behind.
      vi.stubEnv('TMPDIR', temporary);
      onTestFinished(() => void vi.unstubAllEnvs());
      // Taken before the next commit, so its `sha` is no longer the tip of the local branch when
      // it is pushed.
      const stale = await target();
      await commitFile(project, 'a', 'a');
      const push = async (pushed: GitPushTarget, setUpstream?: boolean) =>
        pushGitBranch(project, { target: pushed, strictRemoteUrl, setUpstream });
      expect(await push(stale)).toMatchObject({ error: expect.stringContaining('branch changed') });
      const fresh = await target();
      expect(await push(fresh, false)).toEqual({ success: true, upstreamSet: false });
      // The remote-tracking ref is updated even with `setUpstream: false`. Only the branch's own
      // settings are left alone.
      expect(await git('rev-parse', 'refs/remotes/managed/published')).toBe(fresh.sha);
      await expect(git('config', 'branch.main.remote')).rejects.toThrow();
      // The remote already has this commit, so there is nothing to send, but the upstream is still
      // set.
      expect(await push(fresh)).toEqual({ success: true, upstreamSet: true });
      expect(await git('config', 'branch.main.merge')).toBe('refs/heads/published');
      expect(await remoteHead('published')).toBe(fresh.sha);
      expect(await git('config', '--list')).not.toContain('vostrel-publish-');

      // Makes the remote itself refuse the push. The error must name the phase and contain the
      // remote's own words.
      await writeFile(join(remote, 'hooks/pre-receive'), '#!/bin/sh\necho "Closed" >&2\nexit 1\n', {
        mode: 0o755,
      });
      await commitFile(project, 'b', 'b');
      await expect(push(await target())).rejects.toMatchObject({
        phase: 'push',
        message: expect.stringContaining('Closed'),
      });
      expect(await readdir(temporary)).toEqual([]);
    },
  );

  it.each(['insteadOf', 'pushInsteadOf'])(
    "fails if git's settings replace the address with another one (%s)",
    async (rule) => {
      const other = join(folder, 'other.git');
      await runGit(['init', '-q', '--bare', other], folder);
      // Git replaces the beginning of an address that matches such a rule. `insteadOf` applies to
      // fetches and pushes, `pushInsteadOf` only to pushes.
      await git('config', `url.${other}.${rule}`, remote);
      expect(
        await pushGitBranch(project, { target: await target(), strictRemoteUrl: true }),
      ).toMatchObject({ error: 'Git URL rules changed the authorized managed destination.' });
      // Both repositories must stay empty, which shows that the push was stopped before anything
      // was sent to either address.
      for (const place of [remote, other]) {
        expect(await runGit(['--git-dir=.', 'for-each-ref'], place)).toBe('');
      }
    },
  );
});

// A space alone needs no quotes. A path with special characters is put in quotes, and “ü” is
// written as its two UTF-8 bytes in octal, `\303\274`.
it.each([
  ['src/a b.ts', 'src/a b.ts'],
  ['ü"\\\n', '"\\303\\274\\"\\\\\\012"'],
])('quoteGitDiffPath quotes the path %j as git does in the header of a diff', (path, written) => {
  expect(quoteGitDiffPath(path)).toBe(written);
});
