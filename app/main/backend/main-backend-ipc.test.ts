/*
 * Sends requests through a fake desktop shell to the handlers that setupMainBackendIpc registers,
 * and checks the answers the window would get. The shell, the permission prompts and the project
 * folder are created anew before each test, while the mocked runtime client is shared. The
 * handlers reach the runtime through the variable `backend`, so a test can change it between two
 * requests. The tests of prompt conversion and of combineDesktopToolGroups call those functions
 * directly.
 */
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { createSidecarReadinessError } from 'vostrel-sidecar-runtime/services/sidecar-readiness';
import { createTemporaryFolder } from '../../features/project-source/main/project-fixture';
import { backendChannels, sidecarChannels } from '../../shared/channels/backend';
import { credentialChannels } from '../../shared/channels/credentials';
import { fileChannels } from '../../shared/channels/files';
import { sessionChannels } from '../../shared/channels/session';
import type { PermissionPrompt } from '../../shared/permission-prompt';
import { createFakeDesktopShell, type FakeDesktopShell } from '../../shell/fake';
import type { Backend } from './backend';
import { combineDesktopToolGroups, type DesktopToolDefinition } from './desktop-tools';
import { setupMainBackendIpc } from './main-backend-ipc';
import { normalizeSidecarPermissionPrompt } from './normalize-permission-prompt';
import { createPermissionPrompts, type PermissionPrompts } from './permission-prompts';
import { mapBackendStatus } from './runtime-availability';

let shell: FakeDesktopShell;
let permissions: PermissionPrompts;
/**
 * Null stands for “no agent runtime”. Tests assign it after the handlers are registered.
 */
let backend: Record<string, unknown> | null;
let project: string;
/**
 * This object outlives a single test and isn't reset, so tests should change describeTools only
 * with the “once” variants.
 */
const client = { isReady: () => true, describeTools: vi.fn(async () => [{ name: 'read_file' }]) };
const respondToPermission = vi.fn(async () => {});

beforeEach(async () => {
  project = await createTemporaryFolder(onTestFinished);
  shell = createFakeDesktopShell();
  permissions = createPermissionPrompts(() => null);
  // Drops the calls and one-time rejections left by earlier tests. Otherwise the count of two
  // deliveries below would depend on the order of the tests.
  respondToPermission.mockReset();
  backend = { isReady: () => true, getSidecarClient: () => client, respondToPermission };
  const notUsed = async () => {
    throw new Error('Not part of this test.');
  };
  // setupMainBackendIpc returns its clean-up function, which runs here when the test ends. It also
  // calls hostCommands.dispose, so the options need one even though it does nothing.
  onTestFinished(
    setupMainBackendIpc(shell.channels, {
      // Reads the variable at each call instead of passing its value. With a fixed value, setting
      // `backend` to null in a test would have no effect.
      getBackend: () => backend as unknown as Backend | null,
      getStatus: () => mapBackendStatus({}),
      recover: async () => {
        // The handler has to turn this rejection into a result with a code and a `retryable` flag,
        // which the test without a runtime checks.
        throw createSidecarReadinessError('Still away.');
      },
      hostCommands: {
        submitPrompt: notUsed,
        cancelConversation: notUsed,
        settlePrompt: () => false,
        dispose: () => {},
      },
      promptContextService: { prefetch: () => {} },
      permissions,
      getAllowedProjectRoots: () => [project],
      createDesktopToolDefinitions: async () => [{ name: 'browser_open' } as DesktopToolDefinition],
    }),
  );
});

describe('a permission prompt', () => {
  // Mixes both spellings of field names with invalid values. The choice 'x' is dropped because it
  // isn't an object, the number 5 isn't accepted as a tool name, and is_default: 1 counts as true.
  const prompt = normalizeSidecarPermissionPrompt({
    request_id: 'r',
    conversationId: '',
    toolName: 5,
    risk: 'unheard of',
    choices: ['x', { choice_id: 'once', behavior: 'sure', grantScope: 'thread', is_default: 1 }],
  });
  const decision = { requestId: 'r', allowed: true, reason: 'Allow once', choiceId: 'once' };
  const answer = (conversationId?: string) =>
    shell.call(backendChannels.respondToPermission, 'r', conversationId, decision);

  it('gets safe defaults for missing and unknown values', () => {
    // Fields that aren't listed are ignored, but arrays must have the same length, so this also
    // proves that the choice 'x' is gone.
    expect(prompt).toMatchObject({
      correlationId: 'sidecar:r',
      toolName: '',
      toolInput: {},
      risk: 'medium',
      choices: [{ choiceId: 'once', behavior: 'deny', grantScope: 'thread', isDefault: true }],
    } satisfies Partial<PermissionPrompt> | object);
    // An empty conversation ID must leave no key behind, not a key with an empty value.
    expect('conversationId' in prompt).toBe(false);
  });

  it('can be answered only once, unless delivering the answer failed', async () => {
    // The prompt itself names no conversation. The snapshot can get 'c' only from this entry,
    // whose key is the correlation ID, not the request ID 'r'.
    permissions.toolCallConversationOwners.set('sidecar:r', 'c');
    permissions.addRuntimePrompt(prompt);
    const { prompts } = await shell.call(backendChannels.getPermissionSnapshot);
    expect(prompts).toMatchObject([{ conversationId: 'c' }]);
    // Only the first delivery fails. The prompt must stay open after it, or the next answers could
    // not reach the runtime.
    respondToPermission.mockRejectedValueOnce(new Error('offline'));
    expect(await answer('c')).toMatchObject({ success: false, error: 'offline' });
    // Both answers are sent before either is delivered. The first one is delivered; the second
    // finds the prompt already being answered and reports `settled: false`. A later answer, sent
    // after the delivery, gets `settled: true`.
    const [first, second] = await Promise.all([answer('c'), answer('c')]);
    expect([first, second]).toEqual([{ success: true }, { success: true, settled: false }]);
    expect(await answer('c')).toEqual({ success: true, settled: true });
    // Four answers lead to two deliveries: the one that failed and the first of the simultaneous
    // pair.
    expect(respondToPermission).toHaveBeenCalledTimes(2);
    // Settling the prompt must also remove its owner entry, or the map would keep growing.
    expect(permissions.toolCallConversationOwners.size).toBe(0);
  });

  it('is denied when the application quits', async () => {
    permissions.addRuntimePrompt(prompt);
    const settleLocally = vi.fn();
    // Adds a second kind of prompt, which is settled by a callback in this process instead of a
    // message to the runtime. Quitting has to deny both kinds.
    permissions.broker.add({ ...prompt, requestId: 'own' }, settleLocally);
    await permissions.refuseAll(backend as never);
    const refusal = { allowed: false, reason: 'app_shutdown', choiceId: '' };
    expect(settleLocally).toHaveBeenCalledWith({ ...refusal, requestId: 'own' });
    // The runtime's prompt is addressed by its correlation ID, while the decision carries the
    // plain request ID.
    expect(respondToPermission).toHaveBeenCalledWith('sidecar:r', { ...refusal, requestId: 'r' });
  });
});

it("the list of agent tools still contains the desktop application's tools if the agent runtime can't list its own tools", async () => {
  const names = async () => {
    const { tools } = await shell.call(backendChannels.getTools);
    return tools.map(({ name }) => name);
  };
  expect(await names()).toEqual(['browser_open', 'read_file']);
  // Only the next listing fails, and the desktop tools must survive it.
  client.describeTools.mockRejectedValueOnce(new Error('late'));
  expect(await names()).toEqual(['browser_open']);
  // Without a runtime even the desktop tools are left out, unlike after a failed listing.
  backend = null;
  expect(await names()).toEqual([]);
});

it('requests from the window get an error or an empty result while no agent runtime is running', async () => {
  backend = null;
  const call = shell.call;
  expect(await call(backendChannels.getStatus)).toMatchObject({ ready: false, mode: 'unknown' });
  expect(await call(sidecarChannels.recoverRuntime)).toMatchObject({
    code: 'origin_runtime_unavailable',
    retryable: true,
  });
  expect(await call(sidecarChannels.prepareConversation, 'c')).toEqual({ success: false });
  expect(await call(backendChannels.listBackgroundTasks, '/p', 'c')).toMatchObject({
    error: 'Backend not ready',
    tasks: [],
  });
  expect(await call(sessionChannels.getId)).toMatchObject({ success: false, sessionId: null });
  // The cast lets a request carry values that the types forbid, such as a number as the key.
  const validate = (request: object) =>
    call(credentialChannels.validateProvider, request as { provider: string });
  await expect(validate({ provider: 'x' })).rejects.toThrow('A supported provider is required');
  await expect(validate({ provider: 'openai', apiKey: 5 })).rejects.toThrow('must be a string');
  // The three requests get one check further each time: the provider is unknown, then the key
  // isn't a string, and finally only the runtime is missing.
  await expect(validate({ provider: 'openai', apiKey: '' })).rejects.toThrow('Backend not ready');
});

it('files can be read and overwritten only inside project folders', async () => {
  const file = join(project, 'a.txt');
  await writeFile(file, 'old');
  await shell.call(fileChannels.writeFile, file, 'new é');
  expect(await shell.call(fileChannels.readFile, file)).toBe('new é');
  // The path is inside the project, but writing never creates a file, so a missing one is an
  // error.
  await expect(shell.call(fileChannels.writeFile, join(project, 'b'), '')).rejects.toThrow(
    'ENOENT',
  );
  await expect(shell.call(fileChannels.readFile, '/etc/passwd')).rejects.toThrow('outside');
  await expect(shell.call(fileChannels.writeFile, file, 5 as never)).rejects.toThrow(
    'Only text can be written to a file',
  );
  // The rejected write must not have emptied or changed the file.
  expect(await readFile(file, 'utf8')).toBe('new é');
});

it('combineDesktopToolGroups forwards a tool call to the group that contains the tool', async () => {
  const owners = new Map([['t', 'c']]);
  // A group answers null if it doesn't contain the requested tool.
  const group = (answer: object | null) => ({
    definitions: () => [],
    execute: vi.fn(async () => answer as never),
  });
  const [other, own, last] = [group(null), group({ toolCallId: 't' }), group(null)];
  const { execute } = combineDesktopToolGroups([other, own, last], owners);
  const context = { requestId: 'r', signal: new AbortController().signal };
  expect(await execute({ toolCallId: 't', params: undefined }, context)).toEqual({
    toolCallId: 't',
  });
  // The search stops at the first group with an answer, so groups after it must not see the call.
  expect(last.execute).not.toHaveBeenCalled();
  // The conversation recorded for tool call 't' is forgotten once the call has finished.
  expect(owners.size).toBe(0);
});
