/*
 * Builds a project repository and a linked worktree, `chat`, in a temporary home, then runs real
 * git commits against a `pre-commit` hook that refuses them. A refused commit shows that git found
 * the hook, and a successful one that it didn't. The same test body runs once for each place where
 * `core.hooksPath` can be set.
 */
import { mkdir, mkdtemp, readFile, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { removeFolderWithRetries } from '../remove-folder-fixture';
import { runProgram } from '../run-program';
import { getHookPathSettings, runWithoutGitHooks, withGitSettings } from '.';
import { runGit } from './run-git-fixture';

let home: string;
let project: string;
let chat: string;

beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'hooks-'));
  // Must come before the `--global` commands below, so that they write to this temporary file and
  // not to the settings of whoever runs the tests.
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(home, 'settings'));
  await runGit(['config', '--global', 'user.name', 'Ada'], home);
  await runGit(['config', '--global', 'user.email', 'ada@example.com'], home);
  // The name contains brackets, which git could interpret as a pattern.
  project = join(home, 'shop [new]');
  await runGit(['init', '-q', project], home);
  await runGit(['commit', '-q', '--allow-empty', '-m', 'Begin'], project);
  chat = join(home, 'chat');
  await runGit(['worktree', 'add', '-q', chat], project);
});
afterEach(async () => {
  vi.unstubAllEnvs();
  await removeFolderWithRetries(home);
});

const COMMIT = ['commit', '-q', '--allow-empty', '-m', 'Work'];
const commit = (folder: string) => runGit(COMMIT, folder);

it.each([
  ["in the project's settings", '.git/hooks', ['config']],
  ["in the user's settings", './.git/own "hooks"', ['config', '--global']],
  [
    "in a file that the user's settings include for some folders",
    '.git/hooks',
    ['config', '--file', 'work'],
  ],
])(
  'git hooks in a relative core.hooksPath also run in a worktree if the path is set %s',
  async (_, named, config) => {
    // Git skips an included file that doesn't exist, so this rule has no effect until the third
    // case writes `core.hooksPath` to `work`.
    await runGit(['config', '--global', `includeIf.gitdir:${home}/.path`, `${project}/work`], home);
    await runGit([...config, 'core.hooksPath', named], project);
    const folder = join(project, named);
    await mkdir(folder, { recursive: true });
    const hook = '#!/bin/sh\necho Not like this. >&2\nexit 1\n';
    await writeFile(join(folder, 'pre-commit'), hook, { mode: 0o755 });
    const settings = await readFile(join(project, '.git/config'), 'utf8');

    for (const place of [project, chat])
      await expect(commit(place)).rejects.toThrow('Not like this');
    const ask = ['rev-parse', '--path-format=absolute', '--git-path', 'hooks'];
    expect(await runGit(ask, chat)).toBe(folder);

    // Checks that the project's git hook runs when an agent commits in the project, but not when the agent commits in
    // another repository.
    const env = withGitSettings(process.env, await getHookPathSettings(chat, 'git'));
    // This repository lies inside the worktree's folder, but its git folder is `chat/other/.git`.
    // The setting applies only to git folders in `project/.git/worktrees`, so the commit here
    // succeeds with code 0, while the one in `chat` ends with 1.
    const other = join(chat, 'other');
    await runGit(['init', '-q', other], chat);
    const codes = [chat, other].map(
      async (cwd) => (await runProgram('git', COMMIT, { cwd, env })).code,
    );
    expect(await Promise.all(codes)).toEqual([1, 0]);

    await runWithoutGitHooks(() => commit(chat));
    // The hooks must be found without any change to the project's own settings file.
    expect(await readFile(join(project, '.git/config'), 'utf8')).toBe(settings);
  },
);
