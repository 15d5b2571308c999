/*
 * Tests the preview tools and the life of a preview's server through a real
 * BrowserWorkspaceService, with only the desktop shell faked. Most steps go through a helper that
 * builds a tool request as an agent would send it, and the servers are real Node processes on free
 * loopback ports. Whether a server runs is therefore often checked with fetch: an answer means
 * that it is up, a rejected call that it is gone. Chats that use the same folder share one
 * preview, and several tests depend on this when they configure it in one chat and run or stop it
 * from another.
 */
import { cpSync, mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { ToolRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import type { PreviewRuntimeState } from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/preview';
import { findFreePort } from '../../../../../base/node/free-port';
import { eventually } from '../../../../../tests/eventually';
import { createFakeDesktopShell, type FakeDesktopShell } from '../../../../shell/fake';
import type { BrowserError } from '../../contract/browser-url';
import { BrowserWorkspaceService } from '../browser-workspace-service';
import { createPreviewToolDefinitions } from './preview-tool-definitions';

/**
 * Answers each request with an empty 200 response. The port is argv[1] because the code runs with
 * node -e, where no script path takes that place.
 */
const SERVER = `require('node:http').createServer((_, response) => response.end()).listen(+process.argv[1], '127.0.0.1')`;

/**
 * Serves both as the service's userDataPath and as the parent of the project folders, so each test
 * starts without saved workspaces.
 */
let folder: string;
let service: BrowserWorkspaceService;
/**
 * Kept outside the service so that a test can queue an answer to a dialog or replace the dialog
 * altogether.
 */
let dialogs: FakeDesktopShell['dialogs'];

beforeEach(() => {
  // The real path is needed because the temporary folder can lie behind a symlink, as on macOS.
  // Paths that the service resolves would then differ from the expected ones.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'preview-tools-')));
  mkdirSync(join(folder, 'shop'));
  const { images, sessions, ...shell } = createFakeDesktopShell();
  dialogs = shell.dialogs;
  service = new BrowserWorkspaceService({
    userDataPath: folder,
    images,
    sessions,
    dialogs,
    mainWindow: () => undefined,
    send: () => {},
    readPageTools: async () => '',
    isMadeForConversation: () => false,
  });
});
afterEach(async () => {
  // The service goes first, since it and its servers still use the folder that is removed next.
  await service.dispose();
  rmSync(folder, { recursive: true });
});

const shop = () => join(folder, 'shop');
/**
 * Gives the workspace of a chat in the shop folder. Some tests ignore the result and call it just
 * to make the chat known to the service.
 */
const look = (conversationId: string) =>
  service.conversations.resolveForConversation({ conversationId, projectPath: shop() });

/**
 * Sends one tool call and returns its result. A chat without a project folder is written as null,
 * because undefined would bring in the default, the shop folder.
 */
async function call(
  tool: string,
  input: object = {},
  chat = 'chat',
  place: string | null = shop(),
) {
  const args = { conversation_id: chat, ...input };
  // The key chooses the tool: 'run' becomes preview_run, whose value holds the arguments.
  const request = ToolRequest.fromJSON({ toolCallId: 't', [`preview_${tool}`]: args });
  const { signal } = new AbortController();
  const result = await service.tools.execute(request, place ?? undefined, signal);
  // The tool's own result is the second value of the outcome object. Without an outcome this gives
  // undefined, and the expectations that follow fail.
  return Object.values(result?.outcome ?? {})[1] as {
    success: boolean;
    state: PreviewRuntimeState;
    error: BrowserError;
  };
}
/**
 * The same free port goes into the last argument and into expected_url, so the server listens
 * where the readiness check looks. The long timeout keeps a slow machine from failing the test.
 */
const recipe = async (code = SERVER) => {
  const port = await findFreePort();
  return {
    cwd: shop(),
    command: process.execPath,
    args: ['-e', code, String(port)],
    expected_url: `http://127.0.0.1:${port}/`,
    readiness_timeout_ms: 100_000,
  };
};

it('agents can configure, run, reconfigure and stop a preview', async () => {
  expect(await call('status', {}, 'new', null)).toMatchObject({
    success: false,
    state: { phase: 'unconfigured', configured: false },
    error: { code: 'browser_context_unavailable' },
  });
  expect(await call('run')).toMatchObject({ error: { code: 'preview_not_configured' } });
  // The name 'node' is not on the list of launchers, so this refusal comes from
  // validatePreviewConfig. The other recipes use the absolute path of the running Node.
  expect(await call('configure', { ...(await recipe()), command: 'node' })).toMatchObject({
    success: false,
    state: { configured: false },
    error: { code: 'invalid_preview_config' },
  });

  const first = await recipe();
  expect(await call('configure', first)).toMatchObject({
    success: true,
    state: { phase: 'stopped' },
  });
  expect(await call('run')).toMatchObject({
    success: true,
    state: { phase: 'running', expectedUrl: first.expected_url },
  });
  // Saving the same configuration again leaves the server running. A different one stops it.
  expect((await call('configure', first)).state.phase).toBe('running');
  // This program prints one line and exits with 2 before it listens. The run below must report
  // both: 2 as lastExitCode and 'No' in logsTail.
  const second = await recipe('console.log("No"); process.exit(2)');
  expect((await call('configure', second)).state).toMatchObject({
    phase: 'stopped',
    expectedUrl: second.expected_url,
  });
  // Nothing may listen on the first port any more, which shows that the process has ended and not
  // just the recorded phase.
  await expect(fetch(first.expected_url)).rejects.toThrow();
  expect(await call('run')).toMatchObject({
    success: false,
    state: { phase: 'failed', lastExitCode: 2, logsTail: ['No'] },
    error: { code: 'preview_run_failed', message: 'Preview exited before becoming ready (exit 2)' },
  });
  // Stopping also clears a failed phase, although no process is left to end.
  expect(await call('stop')).toMatchObject({ success: true, state: { phase: 'stopped' } });
});

it('a preview that is restarted on another port keeps its open pages', async () => {
  // Port 0 lets the system choose, so the port in the recipe is ignored and the printed line is
  // what names the real one. A request for /end makes the server exit by itself.
  const code = `const server = require('node:http').createServer((_, response) => response.end());
    server.listen(0, '127.0.0.1', () => console.log('Local: http://127.0.0.1:' + server.address().port + '/'));
    server.on('request', ({ url }) => url === '/end' && process.exit());`;
  const { workspaceId } = await look('chat');
  await call('configure', await recipe(code));
  const first = new URL((await call('run')).state.expectedUrl);
  await service.tabs.createTab(workspaceId, new URL('/tea?cup=1', first).href);
  await call('stop');
  const second = new URL((await call('run')).state.expectedUrl);
  expect(second.port).not.toBe(first.port);
  const urls = (await look('chat')).state?.tabs.map(({ url }) => url);
  // The page keeps its path and query and changes only its origin: /tea?cup=1 on the first port
  // becomes /tea?cup=1 on the second.
  expect(urls).toEqual([new URL('/tea?cup=1', second).href]);

  // The process may exit before its response is delivered, so a failed fetch is as good as an
  // answer here.
  await fetch(new URL('/end', second)).catch(() => {});
  // The service learns of the exit some time after the request, hence the repeated check.
  await eventually(async () => expect((await call('status')).state.phase).toBe('failed'));
  expect((await look('chat')).state?.previewAddress).toBe(second.href);
});

it('the state of a stopped preview shows whether another chat’s preview now uses its address', async () => {
  const wanted = await recipe();
  await call('configure', wanted);
  await call('run');
  await call('stop');
  const isReplaced = async () => (await look('chat')).state?.isPreviewReplaced;
  expect(await isReplaced()).toBe(false);
  const other = join(folder, 'other');
  mkdirSync(other);
  // The other folder has a preview of its own with the same port, which is free because the first
  // server was stopped.
  await call('configure', { ...wanted, cwd: other }, 'other', other);
  expect((await call('run', {}, 'other', other)).success).toBe(true);
  expect(await isReplaced()).toBe(true);
});

it('a preview opens only in the visible chat, and stops when the last chat is deleted', async () => {
  const { workspaceId } = await look('seen');
  const wanted = await recipe();
  // Configured from the chat that was not looked at. The run from 'seen' further down needs no
  // configuration of its own, as both chats share the folder.
  await call('configure', wanted, 'unseen');
  const revision = async () => (await service.getState(workspaceId))?.previewOpenRevision;
  // The server starts, but the revision stays at 0, so no page is opened for a chat that is out of
  // view.
  expect([(await call('run', {}, 'unseen')).success, await revision()]).toEqual([true, 0]);
  await call('run', {}, 'seen');
  expect(await revision()).toBe(1);

  // The chat 'seen' still uses the folder, so the server must survive this.
  await service.teardownConversation('unseen');
  expect((await fetch(wanted.expected_url)).ok).toBe(true);
  // A draft in the same folder does not count as a chat that keeps the server alive.
  await look('draft:shop');
  await service.teardownConversation('seen');
  await expect(fetch(wanted.expected_url)).rejects.toThrow();
});

it('a preview stops when its last chat is archived, but its pages are kept', async () => {
  const wanted = await recipe();
  await call('configure', wanted, 'one');
  await call('run', {}, 'one');
  const { workspaceId } = await look('other');
  await service.tabs.createTab(workspaceId, 'https://example.com/');
  await look('draft:shop');
  // 'one' is busy through the running preview and 'other' through its open page, while the draft
  // is not listed at all.
  expect(await service.listBusyConversations()).toEqual(['one', 'other']);
  await service.restConversation('one');
  expect((await fetch(wanted.expected_url)).ok).toBe(true);
  expect(await service.listBusyConversations()).toEqual(['other']);
  await service.restConversation('other');
  await expect(fetch(wanted.expected_url)).rejects.toThrow();
  expect((await look('other')).state.tabs).toMatchObject([{ url: 'https://example.com/' }]);
});

it('the configuration of a preview is copied to the chat’s new folder, but not started', async () => {
  const wanted = await recipe();
  const file = join(shop(), 'server.cjs');
  // Run from a file, the script's own path takes argv[1], so the port moves on to argv[2].
  writeFileSync(file, SERVER.replace('argv[1]', 'argv[2]'));
  // slice(2) drops '-e' and the inline code and leaves the port as the one argument after the
  // file.
  await call('configure', { ...wanted, args: [file, ...wanted.args.slice(2)] });
  await call('run');
  const worktree = join(folder, 'worktree');
  cpSync(shop(), worktree, { recursive: true });
  // The old folder is gone before the chat is bound to the new one, so the move can't depend on
  // reading it.
  rmSync(shop(), { recursive: true });
  await service.conversations.bindConversationProjectPath('chat', worktree);
  await eventually(() => expect(fetch(wanted.expected_url)).rejects.toThrow());
  const place = { conversationId: 'chat', projectPath: worktree };
  const { workspaceId, state } = await service.conversations.resolveForConversation(place);
  // The path inside the arguments follows the move, while the port is left as it was.
  expect(state).toMatchObject({
    hasMovedPreview: true,
    previewConfig: { cwd: worktree, args: [join(worktree, 'server.cjs'), wanted.args[2]] },
  });
  expect(await service.previews.runPreviewForUser(workspaceId)).toMatchObject({
    hasMovedPreview: false,
    previewRuntime: { phase: 'running' },
  });
});

it('a preview isn’t started if it was changed while the user approved its command', async () => {
  const { cwd, expected_url: expectedUrl } = await recipe();
  const config = {
    version: 1,
    cwd,
    command: '',
    args: [],
    env: {},
    expectedUrl,
    readinessCheck: { type: 'http' as const },
  };
  const shell = { enabled: true, command: 'sleep 60' };
  const { workspaceId } = await look('chat');
  // 0 is the index of the approving button, so the request below yields a token.
  dialogs.messageAnswers.push(0);
  const wanted = { workspaceId, cwd, command: shell.command };
  const { approvalToken } = await service.previews.requestShellApproval(wanted);
  await service.previews.updatePreviewConfig(workspaceId, { ...config, shell }, approvalToken);
  const worktree = join(folder, 'worktree');
  mkdirSync(worktree);
  // An approval holds for one folder. After the move the same command needs a new one, which is
  // what makes the run below open a dialog.
  await service.conversations.bindConversationProjectPath('chat', worktree);
  const place = { conversationId: 'chat', projectPath: worktree };
  const { workspaceId: moved } = await service.conversations.resolveForConversation(place);
  const newer = { ...config, cwd: worktree, command: process.execPath };
  // Saves another configuration while the dialog is open and then approves. That answer belongs to
  // the old command and must start neither of the two.
  vi.spyOn(dialogs, 'showMessage').mockImplementation(async () => {
    await service.previews.updatePreviewConfig(moved, newer);
    return 0;
  });
  await expect(service.previews.runPreviewForUser(moved)).rejects.toThrow(
    'changed before you approved its command',
  );
  expect((await service.conversations.resolveForConversation(place)).state).toMatchObject({
    previewConfig: { command: process.execPath },
  });
});

it('a preview stops when the last chat in its folder moves to another folder', async () => {
  const wanted = await recipe();
  await call('configure', wanted, 'one');
  await call('run', {}, 'one');
  await look('other');
  const { bindConversationProjectPath } = service.conversations;
  mkdirSync(join(folder, 'worktree'));
  await bindConversationProjectPath('one', join(folder, 'worktree'));
  // One chat is left in the folder, so the server must still run. It stops after the second move.
  expect((await call('status', {}, 'other')).state.phase).toBe('running');
  await bindConversationProjectPath('other', join(folder, 'worktree'));
  await eventually(() => expect(fetch(wanted.expected_url)).rejects.toThrow());
});

it('agents get a description of every preview tool', () => {
  const names = createPreviewToolDefinitions().map(({ name }) => name);
  expect(names).toHaveLength(5);
  for (const name of names) {
    // An unknown key would leave params undefined. The name is passed as the message, so a failure
    // tells which tool is meant.
    expect(ToolRequest.fromJSON({ toolCallId: 't', [name]: {} }).params, name).toBeDefined();
  }
});
