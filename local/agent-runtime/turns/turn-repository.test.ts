/*
 * Checks how the repository access of a turn converts shell commands into requests to the desktop
 * application and into git settings for those commands. The desktop is simulated by a callback
 * with fixed answers, whereas git and the shell really run in temporary folders, so the settings
 * are judged by their effect on git. The recorded requests show when the desktop is asked and when
 * it is not. Answers are kept per repository access, so the order of the commands within a test
 * matters. The last tests start no programs and look only at how commands are parsed and
 * classified.
 */
import { mkdir, mkdtemp, readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { ToolResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import { gitCredentialHelperEnvironment } from 'vostrel-sidecar-runtime/repository/credentials/git-credential-environment';
import { runGit } from '../../../base/node/git/run-git-fixture';
import { removeFolderWithRetries } from '../../../base/node/remove-folder-fixture';
import { runProgram } from '../../../base/node/run-program';
import type { ToolCallContext } from '../tools/agent-tool';
import { createAgentCommandEnvironment } from '../tools/command-environment';
import { TurnRepository } from './turn-repository';

const REPOSITORY = 'https://vostrel.example/01/shop.git';
/**
 * Git runs a helper that starts with an exclamation mark as a shell command, and appends the name
 * of the operation, such as get. The trailing # turns that word into a comment, so printf doesn't
 * receive it.
 */
const helperOf = (user: string) => `!exec printf 'username=${user}\\npassword=x\\n' #`;
const signal = new AbortController().signal;

type Payload = Record<string, unknown>;

/**
 * Creates the repository access of a turn. The simulated desktop returns the given answer, and records all requests.
 */
function createTurnRepository(answer: (payload: Payload) => object) {
  const asked: Payload[] = [];
  let generation = 1;
  const repository = new TurnRepository({
    chatId: 'chat',
    command_id: 'command',
    assistant_message_id: 'answer',
    log() {},
    identity: () => ({
      origin_runtime_id: 'runtime',
      runtime_generation: generation,
      process_epoch: 'now',
    }),
    async callDesktop(_tool, args): Promise<ToolResult> {
      const payload = args.payload as Payload;
      // The request is recorded before the answer is created, so a request whose answer throws is
      // counted too.
      asked.push(payload);
      const result = { stdout: '', stderr: '', exit_code: 0, invocation_status: 'completed' };
      const content = JSON.stringify({ ...result, ...answer(payload) });
      const outcome = {
        $case: 'repository' as const,
        repository: { success: true, content, error: '' },
      };
      return { toolCallId: '', outcome };
    },
  });
  const connectAnew = () => {
    generation += 1;
  };
  return { repository, asked, connectAnew };
}

it('git gets credentials only for the project’s own repository, and only if a command contacts the remote', async () => {
  const helper = { canonicalUrl: REPOSITORY, helperCommand: helperOf('agent') };
  const environment = gitCredentialHelperEnvironment(helper, [REPOSITORY]);
  const { repository, asked } = createTurnRepository(() => ({
    stdout: JSON.stringify({ environment }),
  }));
  // The & ends the match that began at git, so the push in "npm run push" doesn't count as a git
  // push, and nothing is asked.
  expect(await repository.createSignInEnvironment('git status && npm run push', signal)).toEqual(
    {},
  );
  expect(asked).toEqual([]);
  // The option between git and push doesn't prevent the match. The answer is kept, so the npm
  // install that follows gets the same object without a second request.
  const env = await repository.createSignInEnvironment('cd a; git -C b push origin', signal);
  expect(await repository.createSignInEnvironment('npm install', signal)).toBe(env);
  expect(asked).toHaveLength(1);

  const folder = await mkdtemp(join(tmpdir(), 'git-sign-in-'));
  onTestFinished(() => removeFolderWithRetries(folder));
  const GIT_CONFIG_GLOBAL = join(folder, 'config');
  await runGit(['config', '--global', 'credential.helper', helperOf('user')], folder, {
    env: { ...process.env, GIT_CONFIG_GLOBAL },
  });
  // The blank line ends the input of git credential fill. With GIT_TERMINAL_PROMPT=0, git fails
  // instead of waiting for someone to type a name if no helper answers.
  const userOf = async (url: string) => {
    const { stdout } = await runProgram('git', ['credential', 'fill'], {
      env: { PATH: process.env.PATH, GIT_TERMINAL_PROMPT: '0', GIT_CONFIG_GLOBAL, ...env },
      input: `url=${url}\n\n`,
    });
    return /^username=(.*)$/m.exec(stdout.toString())?.[1];
  };
  expect(await userOf('https://example.com/other.git')).toBe('user');
  expect(await userOf(REPOSITORY)).toBe('agent');
});

it('if the desktop application provides no credentials, git commands run without additional environment variables', async () => {
  const { repository, asked, connectAnew } = createTurnRepository(() => {
    throw new Error('No repository');
  });
  await repository.release();
  expect(asked).toEqual([]);
  // The pull asks and is refused, and the fetch reuses the refusal. The first push asks again
  // because no push has been tried yet, but the second push doesn't. Four commands thus lead to
  // two requests.
  for (const command of ['git pull', 'git fetch', 'git push', 'git push']) {
    expect(await repository.createSignInEnvironment(command, signal)).toEqual({});
  }
  expect(asked).toMatchObject([{ git_push: false }, { git_push: true }]);
  connectAnew();
  const use = { callId: 'call', signal } as ToolCallContext;
  const line = { provider: 'managed', argv: ['pr', 'list'] };
  // Unlike the sign-in, the tool passes the failure on. The identity with generation 2 is stored
  // before the desktop is called, so it has to be released even though the call fails.
  await expect(repository.tool.run(line, use)).rejects.toThrow('No repository');
  // The array must be emptied in place, because the simulated desktop keeps adding to this same
  // array.
  asked.length = 0;
  await repository.release();
  // The pull and the push had equal identities, which are stored once, so there is one release per
  // generation. Both are sent although each of them fails.
  expect(asked).toMatchObject([
    { git_release: true, runtime_generation: 1, command_id: 'command' },
    { git_release: true, runtime_generation: 2, command_id: 'command' },
  ]);
});

it('git uses the application’s author name and email address if the repository has none', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'git-identity-'));
  onTestFinished(() => removeFolderWithRetries(folder));
  onTestFinished(() => {
    vi.unstubAllEnvs();
  });
  // These variables hide the git configuration of the machine. Otherwise, a name configured there
  // would count as the user's, and the desktop wouldn't be asked.
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(folder, 'config'));
  vi.stubEnv('GIT_CONFIG_NOSYSTEM', '1');
  // The outer folder has to come first, because mkdir doesn't create missing parents here. The
  // inner repository is why git status reports own/ as untracked below.
  for (const name of ['shop', 'shop/own']) {
    await mkdir(join(folder, name));
    await runGit(['init', '--quiet'], join(folder, name));
  }
  const shop = join(folder, 'shop');
  await runGit(['config', 'user.email', 'own@x'], join(shop, 'own'));
  await runGit(['config', 'user.name', 'Own'], join(shop, 'own'));

  const identity = { name: 'Ada', email: 'ada@x' };
  const knowing = createTurnRepository(() => ({ stdout: JSON.stringify({ identity }) }));
  // The message mentions user.name on purpose of the test: the commit below is still by Ada, so
  // these words in a message don't count as a configured name.
  const commit =
    'commit -q --allow-empty -m "Show user.name first" && git log -1 --format="%an %ae %cn %ce"';
  // The settings are computed anew for each command, but always for the folder shop, even if the
  // command changes to another one. The shared default access keeps the identity between calls.
  const run = async (command: string, { repository } = knowing) => {
    const settings = await repository.createGitEnvironment(command, shop, signal);
    const env = createAgentCommandEnvironment(process.env, '', settings);
    const { stdout } = await runProgram('sh', ['-c', command], { cwd: shop, env });
    return stdout.toString().trim();
  };
  expect(await run('git status --short')).toBe('?? own/');
  expect(knowing.asked).toEqual([]);
  expect(await run(`git ${commit}`)).toBe('Ada ada@x Ada ada@x');
  expect(await run('git config user.name; git config user.email 2>/dev/null')).toBe('Ada\nada@x');
  expect(await run(`git -c user.name=Eve ${commit}`)).toBe('Eve ada@x Eve ada@x');
  expect(await run(`cd own && git ${commit}`)).toBe('Own own@x Own own@x');
  // Several commands needed the identity, but it was requested once. The payload has no runtime
  // identity, because this request bypasses the step that stores identities for the release.
  expect(knowing.asked).toEqual([{ git_identity: true }]);
  expect(await runGit(['config', '--local', '--list'], shop)).not.toContain('user.');

  const unknowing = createTurnRepository(() => ({ stdout: JSON.stringify({ identity: null }) }));
  expect(await run('git config user.name || echo none', unknowing)).toBe('none');
  expect(unknowing.asked).toHaveLength(1);
  // Settings from environment variables take precedence over the repository's configuration file.
  // If Ada were supplied here, she would override the Bob that the same command configures.
  const set = 'git config user.name Bob && git config user.email "bob@x"';
  expect(await run(`${set} && git ${commit}`)).toBe('Bob bob@x Bob bob@x');
  expect(await run(`git ${commit}`)).toBe('Bob bob@x Bob bob@x');
});

it('git finds the project’s hooks in a worktree', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'git-hooks-'));
  onTestFinished(() => removeFolderWithRetries(folder));
  const chat = join(folder, 'chat');
  const git = (...args: string[]) => runGit(args, folder);
  await git('init', '--quiet');
  await git(
    '-c',
    'user.name=A',
    '-c',
    'user.email=a@x',
    'commit',
    '-q',
    '--allow-empty',
    '-m',
    'A',
  );
  await git('worktree', 'add', '-q', chat);
  // In a worktree, .git is a file and not a folder, so this relative path would lead nowhere
  // there. The settings must contain the absolute path in the main folder instead.
  await git('config', 'core.hooksPath', '.git/own');
  const { repository } = createTurnRepository(() => ({}));
  // The command doesn't mention git, but a script may still call it, so the hook path is set
  // regardless of the command.
  const settings = await repository.createGitEnvironment('npm run release', chat, signal);
  const env = createAgentCommandEnvironment(process.env, '', settings);
  const { stdout } = await runProgram('git', ['config', 'core.hooksPath'], { cwd: chat, env });
  expect(stdout.toString().trim()).toBe(join(folder, '.git/own'));
});

it('git can restore files in a worktree with submodules, even if the setting submodule.recurse is on', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'git-submodules-'));
  onTestFinished(() => removeFolderWithRetries(folder));
  const project = join(folder, 'shop');
  // The setting that turns off submodule.recurse is added only if isChatWorktree accepts this
  // folder.
  const chat = join(folder, 'shop-vostrel-worktrees/chat');
  // Git refuses to clone submodules from local paths by default, hence protocol.file.allow. The
  // submodule in the chat folder is itself a worktree, which is the case that git can't update
  // recursively.
  const script = `
    git init -q && git config user.name A && git config user.email a@x
    git commit -q --allow-empty -m A && git clone -q . ../lib
    git -c protocol.file.allow=always submodule --quiet add ../lib parts/lib
    echo begun > page && git add page && git commit -qm B && git config submodule.recurse true
    git worktree add -q ${chat} && git -C parts/lib worktree add -q --detach ${chat}/parts/lib
    echo changed > ${chat}/page`;
  await mkdir(project);
  const made = await runProgram('sh', ['-ec', script], { cwd: project });
  expect(made.code, made.stderr.toString()).toBe(0);
  const { repository } = createTurnRepository(() => ({}));
  const settings = await repository.createGitEnvironment('git restore .', chat, signal);
  const env = createAgentCommandEnvironment(process.env, '', settings);
  expect(await runProgram('git', ['restore', '.'], { cwd: chat, env })).toMatchObject({ code: 0 });
  expect(await readFile(join(chat, 'page'), 'utf8')).toBe('begun\n');
});

// The arguments end at the first separator, so "; ls" is left out. Quoted text is replaced by a
// dash before the split at spaces; otherwise 'Closes 7' would become two arguments.
it.each<[string, string[] | null]>([
  ['gh pr view 1 && gh pr merge 1 --squash; ls', ['1', '--squash']],
  ["gh pr merge --body 'Closes 7' -s", ['--body', '-', '-s']],
  ['gh pr list', null],
])('tells the desktop which pull request the command merges: %j', async (command, merged) => {
  const { repository, asked } = createTurnRepository(() => ({ stderr: 'Not updated.' }));
  expect(await repository.reportMerge(command, signal)).toBe(merged ? 'Not updated.' : '');
  expect(asked).toMatchObject(merged ? [{ merged }] : []);
});

// The first two words decide: "pr checks" is a reading command, but "api user" is not, so it gets
// the widest reach even though it may only read.
it.each<[object, string, string]>([
  [{ provider: 'managed', argv: ['pr', 'list'] }, 'look', 'pr list'],
  [{ provider: 'managed', argv: ['help'] }, 'look', 'help'],
  [{ provider: 'github', argv: ['pr', 'checks', '1'] }, 'look_signed_in', 'gh pr checks 1'],
  [{ provider: 'github', argv: ['api', 'user'] }, 'anywhere', 'gh api user'],
  [
    { provider: 'managed', argv: ['pr', 'comment', '1', '--body-file', '-'], stdin: "It's fine." },
    'anywhere',
    "pr comment 1 --body-file - <<'END'\nIt's fine.\nEND",
  ],
])(
  'the permission request for %j says how far the command reaches, and how it is written',
  (input, reach, command) => {
    const { repository } = createTurnRepository(() => ({}));
    expect(repository.tool.view({ ...input })).toMatchObject({ reach, command });
  },
);

it.each([
  ['', true],
  ['1', true],
  ['-R o/r', true],
  ['--repo=GitHub.com/o/r', true],
  ['-R git@github.com:o/r.git', true],
  ['-lRefactor', true],
  ['https://github.com/o/r/pull/1', true],
  ['feature/of/shop --search a/b/c', true],
  ['-R key.example.org/o/r', false],
  ['--repo key.example.org/o/r', false],
  ['-wRkey.example.org/o/r', false],
  ['--repo=https://github.com@key.example.org/o/r', false],
  ['-R=git@key.example.org:o/r', false],
  ['-R @github.com:443@key.example.org/o/r', false],
  ['-Rkey.example.org/o/r\n', false],
  ['https://key.example.org/o/r/pull/1', false],
])(
  '“gh pr view %s” is classified as read-only access only if the command contacts github.com (read-only: %s)',
  (words, isLook) => {
    // Without trim, the empty first case would add an empty argument after "pr view".
    const argv = `pr view ${words}`.trim().split(' ');
    const { reach } = createTurnRepository(() => ({})).repository.tool.view({
      provider: 'github',
      argv,
    });
    expect(reach).toBe(isLook ? 'look_signed_in' : 'anywhere');
  },
);
