import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, onTestFinished } from 'vitest';
import { ToolRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import { isGuestWorktree, markGuestWorktree } from '../../../../../../base/node/git';
import { runGit } from '../../../../../../base/node/git/patient-git-fixture';
import { setVisitorGuardScript } from '../../../../../../base/node/visitor-guard';
import { eventually } from '../../../../../../tests/eventually';
import { createFakeShell } from '../../../../../shell/fake';
import type { AskedEnvRequest, EnvRequestChange } from '../../../contract/env-requests';
import { BrowserWorkspaceService } from '../../browser-workspace-service';

const KEY = { name: 'KEY', secret: true };
const PORT = { name: 'PORT', secret: false };

let folder: string;
let project: string;
let worktree: string;
let service: BrowserWorkspaceService;
let told: EnvRequestChange[];

function start(): void {
  told = [];
  const { images, sessions, dialogs } = createFakeShell();
  service = new BrowserWorkspaceService({
    userDataPath: join(folder, 'data'),
    images,
    sessions,
    dialogs,
    mainWindow: () => undefined,
    send: (channel, ...args) => {
      if (channel.name === 'browserWorkspace:envRequestChanged') told.push(args[0] as never);
    },
    readPageTools: async () => '',
    isMadeForConversation: (place) => place.includes('worktrees'),
  });
}

beforeEach(async () => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'environment-')));
  project = join(folder, 'shop');
  worktree = join(folder, 'shop-worktrees', 'one');
  mkdirSync(project);
  writeFileSync(join(project, '.gitignore'), '.env\n');
  const git = (...args: string[]) => runGit(args, project);
  await git('init', '-q');
  await git('add', '.');
  await git('-c', 'user.name=a', '-c', 'user.email=a@example.com', 'commit', '-qm', 'Begin');
  await git('worktree', 'add', '-q', worktree, '-b', 'one');
  start();
});
afterEach(async () => {
  await service.dispose();
  rmSync(folder, { recursive: true });
});

/** An agent's call for values, and the card that its user sees. */
async function ask(vars: object[], path = '.env', conversation_id = 'chat', place = worktree) {
  const args = { conversation_id, env_file_path: path, vars };
  const call = ToolRequest.fromJSON({ toolCallId: 't', request_env_values: args });
  const result = await service.tools.execute(call, place, new AbortController().signal);
  const { outcome } = result ?? {};
  if (outcome?.$case !== 'requestEnvValues') throw new Error('It was not answered.');
  return outcome.requestEnvValues;
}
const card = async (): Promise<AskedEnvRequest> => {
  const request = await service.previews.environment.getPendingEnvRequest('chat');
  if (!request) throw new Error('There is no card.');
  return request;
};
const answer = async (
  values: Record<string, string>,
  more: { skipped?: string[]; kept?: string[] } = {},
) => {
  const { requestId } = await card();
  const rest = { skipped: [], ...more };
  return service.previews.environment.submitPendingEnvRequest({
    conversationId: 'chat',
    requestId,
    values,
    ...rest,
  });
};
const contentOf = (...path: string[]) => readFileSync(join(...path, '.env'), 'utf8');

describe('values that an agent asked for', () => {
  it('go into the chat’s file and the project’s own, and their names to the agent', async () => {
    writeFileSync(join(project, '.env'), '# mine\nPORT=1\n');
    expect(await ask([KEY, PORT, { name: 'MORE' }])).toMatchObject({ success: true });
    await eventually(() =>
      expect(told.at(-1)?.request?.vars.map((one) => one.isKnown)).toEqual([false, true, false]),
    );
    expect(await answer({ KEY: 'a b', OTHER: 'x' }, { skipped: ['MORE'], kept: ['PORT'] })).toEqual(
      {
        success: true,
        written: ['KEY', 'PORT'],
        skipped: ['MORE'],
      },
    );
    expect(contentOf(worktree)).toBe('KEY="a b"\nPORT=1\n');
    expect(contentOf(project)).toBe('# mine\nPORT=1\nKEY="a b"\n');
    await eventually(() => expect(told.at(-1)).toEqual({ conversationId: 'chat', request: null }));

    // Killed before the agent was told: it hears of it once.
    start();
    const resumption = await service.previews.environment.getPendingEnvResumption('chat');
    expect(resumption).toMatchObject({ written: ['KEY', 'PORT'], skipped: ['MORE'] });
    expect(JSON.stringify(resumption)).not.toContain('a b');
    const acknowledge = () =>
      service.previews.environment.acknowledgePendingEnvResumption(String(resumption?.requestId));
    expect([await acknowledge(), await acknowledge()]).toEqual([true, false]);
    expect(readFileSync(join(folder, 'data/browser-workspaces/state.json'), 'utf8')).not.toContain(
      'a b',
    );
  });

  it('are never seen by git, and gone at the next start, where a kill has left them', async () => {
    await ask([KEY]);
    await answer({ KEY: 'first' });
    await ask([KEY]);
    await service.dispose();
    const left = [worktree, project].map((place) => join(place, '.env.tmp-99999999-1-a'));
    for (const path of left) writeFileSync(path, 'KEY=second');
    for (const place of [worktree, project]) {
      expect(await runGit(['status', '--porcelain'], place)).toBe('');
    }
    start();
    await eventually(() => expect(left.filter((path) => existsSync(path))).toEqual([]));
  });

  it('are not hidden from the host’s guests by a mark that no longer holds', async () => {
    await markGuestWorktree(worktree);
    await ask([KEY]);
    await answer({ KEY: 'secret' });
    expect(await isGuestWorktree(worktree)).toBe(false);
  });

  it('leave the file as it was where they can not be saved', async () => {
    await ask([KEY]);
    expect(await answer({ KEY: 'a\nb' })).toMatchObject({
      success: false,
      code: 'secret_value_multiline',
      error: 'KEY contains a line break. Use a single-line or base64-encoded value.',
    });
    expect(await answer({ KEY: 'x'.repeat(8193) })).toMatchObject({
      code: 'secret_value_too_large',
    });
    expect(await answer({}, { kept: ['KEY'] })).toMatchObject({ code: 'env_value_gone' });
    expect(existsSync(join(worktree, '.env'))).toBe(false);

    await ask([KEY], '.env.shared');
    expect(await answer({ KEY: 'x' })).toMatchObject({ code: 'env_file_not_ignored' });
    await ask([KEY], 'gone/.env');
    expect(await answer({ KEY: 'x' })).toMatchObject({ code: 'ENOENT' });
    expect((await card()).envFilePath).toBe('gone/.env');
  });

  it('belong to the request for which they were typed', async () => {
    await ask([KEY]);
    const { requestId } = await card();
    const { environment } = service.previews;
    const values = { KEY: 'x' };
    const saving = environment.submitPendingEnvRequest({
      conversationId: 'chat',
      requestId,
      values,
      skipped: [],
    });
    await eventually(() => expect(existsSync(join(worktree, '.env'))).toBe(true));
    await ask([PORT]);
    expect(await saving).toMatchObject({ success: true });
    expect((await card()).vars).toMatchObject([PORT]);
    expect(
      await environment.submitPendingEnvRequest({
        conversationId: 'chat',
        requestId,
        values,
        skipped: [],
      }),
    ).toMatchObject({ success: false, code: 'request_id_mismatch' });
    const dismissal = { conversationId: 'chat', requestId: (await card()).requestId };
    expect(await environment.dismissPendingEnvRequest(dismissal)).toMatchObject({
      skipped: ['PORT'],
    });
  });

  it('are asked for again once the chat is back from the archive', async () => {
    await ask([KEY]);
    await service.restConversation('chat');
    await eventually(() => expect(told).toHaveLength(2));
    expect(await service.previews.environment.listWaiting()).toEqual([]);
    await service.conversations.resolveForConversation({
      conversationId: 'chat',
      projectPath: worktree,
    });
    await eventually(() => expect(told).toHaveLength(3));
    expect(await service.previews.environment.listWaiting()).toEqual([
      { conversationId: 'chat', projectPath: worktree },
    ]);
  });

  it('are asked for wherever their chat works, but not for another project', async () => {
    await ask([KEY]);
    await service.conversations.bindConversationProjectPath('chat', project);
    rmSync(worktree, { recursive: true });
    await service.dispose();
    start();
    expect((await card()).vars).toMatchObject([KEY]);

    await service.conversations.rebindConversationToProject({
      conversationId: 'chat',
      projectPath: join(folder, 'another'),
      expectedBoundProjectPath: project,
    });
    expect(await service.previews.environment.getPendingEnvRequest('chat')).toBeNull();
  });
});

it('refuses requests that no card can hold', async () => {
  expect(await ask([{ name: 'a-b' }])).toMatchObject({
    status: 'invalid',
    error: { code: 'invalid_env_request' },
  });
  const many = Array.from({ length: 65 }, () => KEY);
  expect(await ask(many)).toMatchObject({ error: { code: 'env_request_too_large' } });
  expect(await ask([KEY, { ...KEY, secret: false }])).toMatchObject({ success: true });
  expect((await card()).vars).toMatchObject([KEY]);
});

describe('a preview', () => {
  const recipe = () => ({
    version: 1,
    cwd: worktree,
    command: process.execPath,
    args: ['-e', 'console.log("key", require("fs").readFileSync(".env", "utf8")); process.exit(1)'],
    expectedUrl: 'http://127.0.0.1:1/',
    readinessCheck: { type: 'http' as const },
  });
  const workspaceId = async () =>
    (
      await service.conversations.resolveForConversation({
        conversationId: 'chat',
        projectPath: worktree,
      })
    ).workspaceId;

  it('shows none of the values in its log, also after a restart', async () => {
    await ask([KEY]);
    await answer({ KEY: 'hidden-1' });
    // A later request for the same file forgets none of the earlier ones.
    await ask([{ name: 'SECOND', secret: true }]);
    await answer({ SECOND: 'hidden-2' });
    const id = await workspaceId();
    await service.previews.updatePreviewConfig(id, recipe());
    for (const isRestarted of [false, true]) {
      if (isRestarted) {
        await service.dispose();
        start();
      }
      const state = await service.previews.runPreview(id);
      expect(state.previewRuntime).toMatchObject({
        phase: 'failed',
        lastExitCode: 1,
        logsTail: ['key KEY=[REDACTED]', 'SECOND=[REDACTED]'],
      });
    }
  });

  it('hides them from the other chats in whose folder they were saved as well', async () => {
    const conversations = { conversationId: 'other', projectPath: project };
    const { workspaceId: other } =
      await service.conversations.resolveForConversation(conversations);
    await service.previews.updatePreviewConfig(other, { ...recipe(), cwd: project });
    const names = Array.from({ length: 60 }, (_, place) => `KEY_${place}`);
    await ask(names.map((name) => ({ name, secret: true })));
    const values = Object.fromEntries(names.map((name) => [name, `hidden-${name}`]));
    expect(await answer(values)).toMatchObject({ success: true });
    await service.teardownConversation('chat');
    const { previewRuntime } = await service.previews.runPreview(other);
    expect(previewRuntime.logsTail).toHaveLength(60);
    expect(previewRuntime.logsTail.join('\n')).not.toContain('hidden');
  });

  it.each([
    ['', 'KEY=[REDACTED]'],
    [' but not into one that was made for a guest', 'nothing'],
  ])('finds them in the chat’s next folder%s', async (forGuest, printed) => {
    await ask([KEY]);
    await answer({ KEY: 'hidden' });
    writeFileSync(join(project, '.env'), 'KEY=hidden\nMINE=1\n');
    const script = `const fs = require('fs');
      console.log(fs.existsSync('.env') ? fs.readFileSync('.env', 'utf8') : 'nothing');
      process.exit(1);`;
    const config = { ...recipe(), args: ['-e', script] };
    await service.previews.updatePreviewConfig(await workspaceId(), config);
    const next = join(folder, 'shop-worktrees', 'two');
    await runGit(['worktree', 'remove', '--force', worktree], project);
    await runGit(['worktree', 'add', '-q', next, '-b', 'two'], project);
    if (forGuest) await markGuestWorktree(next);
    await service.conversations.bindConversationProjectPath('chat', next);
    worktree = next;
    const { previewRuntime } = await service.previews.runPreview(await workspaceId());
    expect(previewRuntime.logsTail).toEqual([printed]);
  });

  it('finds them after its folder was renamed, though it was set up only then', async () => {
    await ask([KEY], '.env', 'chat', project);
    await answer({ KEY: 'hidden' });
    const renamed = join(folder, 'store');
    renameSync(project, renamed);
    await service.conversations.bindConversationProjectPath('chat', renamed);
    worktree = renamed;
    const id = await workspaceId();
    await service.previews.updatePreviewConfig(id, recipe());
    const { previewRuntime } = await service.previews.runPreview(id);
    expect(previewRuntime.logsTail).toEqual(['key KEY=[REDACTED]']);
  });

  it('gets a typed value with a “$” as it stands, and each later change of the file', async () => {
    await ask([
      { name: 'PRICE', secret: false },
      { name: 'VITE_KEY', secret: false },
    ]);
    await answer({ PRICE: 'pa$word1', VITE_KEY: 'b$c' });
    writeFileSync(join(worktree, '.env.local'), 'VITE_KEY=mine\nHOST=a\nURL=$HOST/b\n');
    const vite = JSON.stringify(import.meta.resolve('vite'));
    const script = `import(${vite}).then(({ loadEnv }) => {
      const { PRICE, VITE_KEY, URL } = loadEnv('development', '.', '');
      console.log(PRICE, VITE_KEY, URL);
      process.exit(1);
    })`;
    const id = await workspaceId();
    const config = { ...recipe(), args: ['-e', script] };
    await service.previews.updatePreviewConfig(id, config);
    const state = await service.previews.runPreview(id);
    expect(state.previewRuntime.logsTail).toEqual(['pa$word1 mine a/b']);
    expect(JSON.stringify(state.previewConfig)).not.toContain('pa$word1');

    // Next.js reads the environment as it reads the files of its package, from wherever it is started.
    mkdirSync(join(worktree, 'web'));
    writeFileSync(join(worktree, 'web/package.json'), '{ "dependencies": { "next": "16" } }');
    await ask([{ name: 'SALT', secret: false }], 'web/.env');
    await answer({ SALT: 'c$d' });
    const print = ['-e', 'console.log(process.env.PRICE, process.env.SALT); process.exit(1)'];
    await service.previews.updatePreviewConfig(id, { ...config, args: print });
    const { previewRuntime } = await service.previews.runPreview(id);
    expect(previewRuntime.logsTail).toEqual(['pa$word1 c\\$d']);
  });

  it('takes options for Node.js from its own file, as in a terminal', async () => {
    const guard = join(folder, 'guard.cjs');
    writeFileSync(guard, '');
    setVisitorGuardScript(guard);
    onTestFinished(() => setVisitorGuardScript(''));
    writeFileSync(join(worktree, '.env'), 'NODE_OPTIONS=--title=own\n');
    const id = await workspaceId();
    const args = ['--env-file=.env', '-e', 'console.log(process.title); process.exit(1)'];
    await service.previews.updatePreviewConfig(id, { ...recipe(), args });
    const { previewRuntime } = await service.previews.runPreview(id);
    expect(previewRuntime.logsTail).toEqual(['own']);
  });

  it('does not start while its secrets can not be told from its log', async () => {
    await ask([KEY]);
    await answer({ KEY: 'hidden' });
    const id = await workspaceId();
    await service.previews.updatePreviewConfig(id, recipe());
    rmSync(join(worktree, '.env'));
    mkdirSync(join(worktree, '.env'));
    await expect(service.previews.runPreview(id)).rejects.toMatchObject({
      code: 'secret_source_unreadable',
    });
    rmSync(join(worktree, '.env'), { recursive: true });
    writeFileSync(join(worktree, '.env'), 'KEY="a\nb"');
    await expect(service.previews.runPreview(id)).rejects.toThrow(
      'Expected secret KEY contains a line break.',
    );
  });

  it('starts again once values were typed anew that were noted in a way that makes no sense', async () => {
    await ask([KEY]);
    await answer({ KEY: 'hidden' });
    const id = await workspaceId();
    await service.previews.updatePreviewConfig(id, recipe());
    await service.dispose();
    const state = join(folder, 'data/browser-workspaces/state.json');
    writeFileSync(state, readFileSync(state, 'utf8').replace(/"KEY"/g, '"K E Y"'));
    start();
    await expect(service.previews.runPreview(id)).rejects.toMatchObject({
      code: 'invalid_secret_source_metadata',
    });
    await ask([KEY]);
    await answer({ KEY: 'hidden' });
    const { previewRuntime } = await service.previews.runPreview(id);
    expect(previewRuntime.logsTail).toEqual(['key KEY=[REDACTED]']);
  });
});
