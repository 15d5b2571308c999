/*
 * Tests the project watch and the git context against real folders and real git processes. The
 * outer setup makes an empty `shop` folder for each test, and the watch tests turn it into a
 * repository and connect a fake shell, whose first window records the events sent to it. File
 * events arrive late and in no certain order, so expectations about them are retried until they
 * hold. Where timing or a tool's answer matters, a small shell script takes the place of `git` or
 * `gh`.
 */
import { existsSync } from 'node:fs';
import { chmod, mkdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { createTemporarySuffix } from '../../../../../base/node/atomic-file';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { removeFolderWithRetries } from '../../../../../base/node/remove-folder-fixture';
import { createFakeDesktopShell, type FakeDesktopShell } from '../../../../shell/fake';
import { PROJECT_SOURCE_IPC } from '../../contract';
import { commitFile, createTemporaryFolder, makeRepository } from '../project-fixture';
import { validateBranchName } from './branch-names';
import {
  buildLocalContext,
  contextToMetadata,
  conversationMatchesWorktreeContext,
} from './git-context';
import { isGitRelevantPath } from './git-paths';
import { setupProjectWatchIpc, watchProject } from './project-watch';
import { validateRegisteredProject } from './validate-project';

let folder: string;
let project: string;

// The project starts as a plain folder without a repository. The admission test relies on this for
// `NOT_A_REPO`, and the context tests run `git init` themselves.
beforeEach(async () => {
  folder = await createTemporaryFolder(onTestFinished);
  project = join(folder, 'shop');
  await mkdir(project);
});
// Two context tests put a folder with a fake `gh` at the front of `PATH`, which must not reach the
// next test.
afterEach(() => vi.unstubAllEnvs());

describe('project watch', () => {
  let shell: FakeDesktopShell;

  beforeEach(async () => {
    await makeRepository(project);
    shell = createFakeDesktopShell();
    shell.windows.create({ title: 'Vostrel', width: 800, height: 600 });
    await shell.windows.created[0]?.contents.load('data:,');
    // Counts each path as registered except the temporary folder itself. So a worktree made later
    // can be watched too, while `folder` serves as the unregistered example.
    onTestFinished(
      setupProjectWatchIpc(shell.channels, { isProjectRootRegistered: (path) => path !== folder }),
    );
  });

  const watch = (path: string) => shell.call(PROJECT_SOURCE_IPC.projectWatchSubscribe, path);
  // Reads the window's record anew at each call, so that a retried expectation sees events that
  // have come since. The path of an event can be null.
  const heard = () =>
    (shell.windows.created[0]?.contents.sent ?? []).map(
      ({ args: [event] }) => (event as { path: string | null }).path,
    );
  const hears = (path: string) => vi.waitFor(() => expect(heard()).toContain(path));
  const write = (name: string, text = 'x') => writeFile(join(project, name), text);

  it('reports changes that are relevant for git, and no ignored files', async () => {
    await write('.gitignore', 'dist\n*.log\n');
    await mkdir(join(project, 'dist'));
    await mkdir(join(project, 'node_modules/x'), { recursive: true });
    expect(await watch(project)).toEqual({ success: true, subscriptionId: 'project-watch-1' });
    // These are written before `readme.md`, and stay in the record if they are reported. The check
    // for unwanted paths further down would then find them.
    for (const name of ['dist/a.js', 'node_modules/x/a.js', 'a.log']) await write(name);
    await write('readme.md', 'changed');
    await hears('readme.md');
    await write('new [1].txt');
    await hears('new [1].txt');
    await rm(join(project, 'new [1].txt'));
    // The creation has already left one entry with this path, so a single one proves nothing about
    // the deletion.
    await vi.waitFor(() => {
      expect(heard().filter((path) => path === 'new [1].txt').length).toBeGreaterThan(1);
    });
    // Creates the nested folders elsewhere and moves them in one step, so that the inner ones exist before the watcher
    // sees the outer one.
    await mkdir(join(folder, 'made/deep/er'), { recursive: true });
    await writeFile(join(folder, 'made/deep/er/a.ts'), 'x');
    await rename(join(folder, 'made'), join(project, 'src'));
    await hears('src');
    // Writes again at each attempt, with new text. A single write could happen before the watcher
    // has reached the inner folders, and then no event would ever come.
    await vi.waitFor(async () => {
      await write('src/deep/er/a.ts', String(Math.random()));
      expect(heard()).toContain('src/deep/er/a.ts');
    });
    await commitFile(project, 'b.txt', 'b');
    await hears('.git/index');
    await hears('.git/logs/HEAD');
    await hears('.git/refs/heads/main');
    // `node_modules` isn't in the `.gitignore` above, so the watch has to leave it out without a
    // rule there. Objects that the commit has written under `.git` must not show up either.
    const unwanted = /^(?:dist|node_modules|a\.log|\.git\/objects)/;
    expect(heard().filter((path) => path && unwanted.test(path))).toEqual([]);
    // Drops the rule for `dist` while the watch runs: a folder that was left out at the start must
    // now be picked up.
    await write('.gitignore', '*.log\n');
    await vi.waitFor(async () => {
      await write('dist/a.js', String(Math.random()));
      expect(heard()).toContain('dist/a.js');
    });
  });

  it('reports changes below a folder that has replaced another one', async () => {
    const make = () => mkdir(join(project, 'src/deep'), { recursive: true });
    await make();
    await watch(project);
    // Moves the watched folder out of the project, and a new one takes its name. A watcher that
    // still followed the moved folder would miss the writes below.
    await rename(join(project, 'src'), join(folder, 'former'));
    await make();
    await vi.waitFor(async () => {
      await write('src/deep/a.ts', String(Math.random()));
      expect(heard()).toContain('src/deep/a.ts');
    });
  });

  it('includes a folder that stops being ignored while the watch starts', async () => {
    await write('.gitignore', 'dist\n');
    await mkdir(join(project, 'dist'));
    const git = join(folder, 'git');
    await writeFile(join(folder, 'first'), '');
    // `rm` succeeds only while the file `first` exists, so the rules are emptied once, however
    // often git is called. The pause keeps that first command from ending right after the change.
    const once = `rm '${folder}/first' 2>/dev/null && { : > .gitignore; sleep 0.2; }`;
    // Creates a git wrapper that empties `.gitignore` after its first command. At that time, `watchProject` hasn't
    // finished starting.
    await writeFile(git, `#!/bin/sh\ngit "$@"\n${once}\n`);
    await chmod(git, 0o755);
    const changes: (string | null)[] = [];
    onTestFinished(await watchProject(project, (path) => changes.push(path), git));
    await vi.waitFor(async () => {
      await write('dist/a.js', String(Math.random()));
      expect(changes).toContain('dist/a.js');
    });
  });

  it('checks many changed files without running several git processes at the same time', async () => {
    const git = join(folder, 'git');
    const busy = join(folder, 'busy');
    // Each checking process leaves its id in `busy`. If the id found there still belongs to a
    // running process, two checks overlap and the file `met` appears. The first check finds no id,
    // so `kill` fails and nothing is recorded. Here git runs as a child and not through `exec`, so
    // that the shell with the recorded id lives as long as the check.
    const recordOverlapAndRunGit = `kill -0 "$(cat '${busy}')" && : > '${folder}/met'; echo $$ > '${busy}'; git "$@"`;
    const script = `#!/bin/sh\ncase "$*" in *--cached*) ${recordOverlapAndRunGit}; exit;; esac\nexec git "$@"\n`;
    await writeFile(git, script, { mode: 0o755 });
    const changes = new Set<string | null>();
    onTestFinished(await watchProject(project, (path) => changes.add(path), git));
    const names = Array.from({ length: 20 }, (_, number) => `${number}.txt`);
    await Promise.all(names.map((name) => write(name)));
    await vi.waitFor(() => expect([...changes]).toEqual(expect.arrayContaining(names)));
    expect(existsSync(join(folder, 'met'))).toBe(false);

    await write('.gitignore', '*.log\n');
    await write('a.log');
    // Files that don't exist count as well, since a deletion is a change too. The brackets in
    // `gone [1].txt` would be a pattern to git if the name weren't taken literally.
    const relevant = ['first', 'gone.txt', 'gone [1].txt', '2.txt', 'readme.md'];
    const paths = [
      ...relevant,
      'a.log',
      'gone.log',
      '.git/config',
      `a.txt${createTemporarySuffix()}`,
    ];
    // Asks about all paths at once, so an answer given to the wrong path would show. The relevant
    // ones stand first in `paths`, which lets the filtered list be compared in order.
    const answers = await Promise.all(paths.map((path) => isGitRelevantPath(git, project, path)));
    expect(paths.filter((_, place) => answers[place])).toEqual(relevant);
  });

  it('reports a new file even if another program stages it during the check', async () => {
    const git = join(folder, 'git');
    // Stages everything after each git command, so `new.txt` is untracked for the first command
    // and tracked for a later one. The saved status passes on git's own result instead of that of
    // `git add`.
    await writeFile(git, '#!/bin/sh\ngit "$@"\nstatus=$?\ngit add .\nexit $status\n');
    await chmod(git, 0o755);
    await write('new.txt');
    expect(await isGitRelevantPath(git, project, 'new.txt')).toBe(true);
  });

  it('reports relevant changes in a submodule, and all changes if git fails', async () => {
    const isRelevant = (path: string) => isGitRelevantPath('git', project, path);
    await mkdir(join(project, 'lib'));
    await makeRepository(join(project, 'lib'));
    // Makes `lib` an entry of the outer repository that points to a commit. The outer repository
    // doesn't track the files inside, so the rules in `lib/.gitignore` have to decide about them.
    await runGit(['add', 'lib'], project);
    await writeFile(join(project, 'lib/.gitignore'), '*.log');
    expect(await isRelevant('lib/readme.md')).toBe(true);
    await write('lib/a.log');
    expect(await isRelevant('lib/a.log')).toBe(false);
    // `/bin/false` fails without output. An unanswered question counts as relevant, so that no
    // change is lost.
    expect(await isGitRelevantPath('/bin/false', project, 'readme.md')).toBe(true);
  });

  it('reports git changes in a linked worktree, and survives the deletion of its folder', async () => {
    const worktree = join(folder, 'worktree');
    await runGit(['worktree', 'add', '-q', worktree], project);
    const answer = await watch(worktree);
    await commitFile(worktree, 'b.txt', 'b');
    // In a linked worktree `.git` is a file, and the index and the log of HEAD lie in the main
    // repository's folder. They are still reported under the names that they have in an ordinary
    // checkout.
    await hears('.git/index');
    await hears('.git/logs/HEAD');
    await hears('b.txt');
    // Simulates a fetch.
    await runGit(['update-ref', 'refs/remotes/origin/main', 'HEAD~1'], worktree);
    await hears('.git/refs/remotes');
    // The first update had to create the `remotes` folder, so that folder was awaited. Now the ref
    // moves from `HEAD~1` to `HEAD`, a real change within a folder that exists.
    await runGit(['update-ref', 'refs/remotes/origin/main', 'HEAD'], worktree);
    await hears('.git/refs/remotes/origin/main');
    await removeFolderWithRetries(worktree);
    const id = answer.success ? answer.subscriptionId : '';
    // The second round ends a subscription that is already gone, which must succeed as well.
    for (let time = 0; time < 2; time += 1) {
      expect(await shell.call(PROJECT_SOURCE_IPC.projectWatchUnsubscribe, id)).toEqual({
        success: true,
      });
    }
    expect(await watch(worktree)).toEqual({
      success: false,
      error: `Directory does not exist: ${worktree}`,
    });
    expect(await watch(folder)).toMatchObject({ error: 'Project path is not registered' });
    expect(await watch('')).toMatchObject({ error: 'Project path is required' });
  });
});

describe('git context', () => {
  it('is available only for registered repositories', async () => {
    const admit = (path: string, registered = [project], allowNonGit = false) =>
      validateRegisteredProject(path, (candidate) => registered.includes(candidate), allowNonGit);
    const link = join(folder, 'link');
    await symlink(project, link);
    expect(admit('')).toMatchObject({ error: 'Project path is required' });
    expect(admit(join(folder, 'no'))).toMatchObject({ code: 'WORKTREE_MISSING' });
    // The folder has no repository yet either, so this also shows that registration is checked
    // before git.
    expect(admit(project, [])).toEqual({ success: false, error: 'Project path is not registered' });
    expect(admit(project)).toMatchObject({ code: 'NOT_A_REPO' });
    expect(admit(project, [project], true)).toEqual({ success: true, resolved: project });
    // A `.git` file is enough for the admission, which needs an entry of that name and no working
    // repository.
    await writeFile(join(project, '.git'), 'gitdir: .');
    for (const registered of [project, link]) {
      expect(admit(link, [registered])).toEqual({ success: true, resolved: project });
    }
  });

  it("contains the current and the default branch of a repository's top-level folder", async () => {
    vi.stubEnv('PATH', `${folder}${delimiter}${process.env.PATH}`);
    // This `gh` fails, so the default branch has to come from what git knows locally.
    await writeFile(join(folder, 'gh'), '#!/bin/sh\nexit 1\n');
    await chmod(join(folder, 'gh'), 0o755);
    const git = (...args: string[]) => runGit(args, project);
    await git('init', '-qb', 'work');
    // Before the first commit the branch `work` has a name but no ref, and no default branch can
    // be found.
    expect(await buildLocalContext(project)).toEqual({
      mode: 'local',
      originalProjectPath: project,
      resolvedProjectPath: project,
      repoRoot: project,
      branch: 'work',
      baseBranch: null,
      worktreePath: null,
    });
    await commitFile(project, 'a', 'a');
    await git('branch', 'master');
    await symlink(project, join(folder, 'link'));
    expect(await buildLocalContext(join(folder, 'link'))).toMatchObject({ baseBranch: 'master' });
    // The local `master` still exists, so `develop` shows that the remote's HEAD goes first.
    await git('update-ref', 'refs/remotes/origin/develop', 'HEAD');
    await git('symbolic-ref', 'refs/remotes/origin/HEAD', 'refs/remotes/origin/develop');
    expect(await buildLocalContext(project)).toMatchObject({ baseBranch: 'develop' });
    await mkdir(join(project, 'src'));
    await expect(buildLocalContext(join(project, 'src'))).rejects.toThrow('repository root');
    await git('checkout', '-q', '--detach');
    await expect(buildLocalContext(project)).rejects.toThrow('Check out a local branch');
    expect(await validateBranchName(project, ' a/b ')).toBe('a/b');
    await expect(validateBranchName(project, ' ', 'New branch')).rejects.toThrow(
      'New branch is required',
    );
    await expect(validateBranchName(project, '-d')).rejects.toThrow('not a valid branch name');
  });

  it('caches the default branch that GitHub reports', async () => {
    vi.stubEnv('PATH', `${folder}${delimiter}${process.env.PATH}`);
    const asked = join(folder, 'asked');
    // Adds a line to `asked` at each call and prints the default branch. No branch `release`
    // exists in the repository, so the name can come only from here, and one line after two looks
    // proves the cache.
    await writeFile(join(folder, 'gh'), `#!/bin/sh\necho asked >> '${asked}'\necho release\n`);
    await chmod(join(folder, 'gh'), 0o755);
    await runGit(['init', '-qb', 'main'], project);
    await runGit(['remote', 'add', 'origin', 'https://github.com/ada/shop.git'], project);
    for (const _look of ['first', 'second']) {
      expect(await buildLocalContext(project)).toMatchObject({ baseBranch: 'release' });
    }
    expect(await readFile(asked, 'utf8')).toBe('asked\n');
  });

  it('matches a conversation if both have the same worktree, branch and repository', async () => {
    const context = {
      mode: 'worktree' as const,
      originalProjectPath: project,
      resolvedProjectPath: project,
      branch: 'a',
      baseBranch: 'main',
      repoRoot: folder,
      worktreePath: project,
    };
    const git = contextToMetadata(context);
    const matches = (change: object) =>
      conversationMatchesWorktreeContext({ metadata: { git: { ...git, ...change } } }, context);
    // The base branch, the time of the update and a slash at the end of the path don't matter. The
    // case of a branch name does: `A` isn't `a`.
    expect(matches({ base_branch: null, updated_at: '', worktree_path: `${project}/` })).toBe(true);
    for (const change of [{ mode: 'local' }, { branch: 'A' }, { repo_root: project }]) {
      expect(matches(change)).toBe(false);
    }
    expect(conversationMatchesWorktreeContext({ metadata: null }, context)).toBe(false);
  });
});
