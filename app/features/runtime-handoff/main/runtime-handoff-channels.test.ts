/*
 * Tests the handoff channels through a fake desktop shell, calling them as the window would. The
 * readiness cases replace `fetch` with a fixed answer and check what the window is told. The last
 * test holds back the access token to keep two moves in progress while it looks at the busy state.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { createFakeDesktopShell } from '../../../shell/fake';
import { RUNTIME_HANDOFF_IPC } from '../contract/runtime-handoff';
import type { RuntimeHandoffIpcOptions } from './handoff-options';
import { setupRuntimeHandoffIpc } from './runtime-handoff-channels';

afterEach(() => vi.unstubAllGlobals());

/**
 * Registers the channels with a signed-in user and registered folders as defaults, which a test
 * can override. The cast allows leaving out options that these tests don't need.
 */
function setUp(options: Partial<RuntimeHandoffIpcOptions>) {
  const shell = createFakeDesktopShell();
  const all = {
    apiBaseUrl: 'http://cloud',
    getAccessToken: async () => 'token',
    getManagedAccountId: () => 'ada',
    isProjectRootRegistered: () => true,
    ...options,
  } as RuntimeHandoffIpcOptions;
  return { shell, handoff: setupRuntimeHandoffIpc(shell.channels, all) };
}

const compatible = { protocol_version: 3, strict_actor_placement: true };
/**
 * Valid JSON with a reason of 8,388,608 characters that claims to be ready, so the expected
 * refusal can't come from a parse error or from `ready`.
 */
const large = `{"ready":true,"reason":"${'x'.repeat(8 * 1024 * 1024)}"}`;

// Each case has a function instead of a finished response, because the body of a `Response` can be
// read only once.
it.each<[string, () => Response, object]>([
  ['is ready', () => Response.json({ ready: true, ...compatible }), { retryable: false }],
  ['isn’t ready yet', () => Response.json({ ready: false, ...compatible }), { retryable: true }],
  [
    'is too old',
    () => Response.json({ ready: true, protocol_version: 2 }),
    { error: expect.stringContaining('compatible'), retryable: false },
  ],
  [
    'requires a new sign-in',
    () => new Response('', { status: 401 }),
    { requiresUserAuth: true, retryable: false },
  ],
  [
    'responds with an error',
    () => new Response('', { status: 500 }),
    { error: expect.stringContaining('is recovering'), retryable: true },
  ],
  [
    'sends too much data',
    () => new Response(large),
    { error: expect.stringContaining('is recovering') },
  ],
])(
  'the readiness check reports the state of a cloud service that %s',
  async (_name, answer, expected) => {
    vi.stubGlobal('fetch', async () => answer());
    const { shell } = setUp({});
    expect(await shell.call(RUNTIME_HANDOFF_IPC.readiness)).toMatchObject(expected);
  },
);

it('hasUnsafeOperations returns true while a chat is being moved between this computer and the cloud', async () => {
  // Gives the test control over when the token arrives. Until `release` is called, a move that
  // waits for its token can't go on.
  let release = (_token: null) => {};
  const token = new Promise<null>((resolve) => {
    release = resolve;
  });
  const { shell, handoff } = setUp({
    getAccessToken: () => token,
    isProjectRootRegistered: (path) => path === '/known',
  });
  const request = { conversationId: 'c', localOriginRuntimeId: 'r' };
  const start = (projectPath: string) =>
    shell.call(RUNTIME_HANDOFF_IPC.start, { ...request, projectPath });
  // A refused folder must not remain marked as busy, which the next line checks.
  expect(await start('/other')).toMatchObject({ error: expect.stringContaining('not registered') });
  expect(handoff.hasUnsafeOperations()).toBe(false);
  // Neither call is awaited, so both are pending when the busy state is read.
  const moves = [start('/known'), shell.call(RUNTIME_HANDOFF_IPC.resumeLocal, request)];
  expect(handoff.hasUnsafeOperations()).toBe(true);
  expect(await shell.call(RUNTIME_HANDOFF_IPC.resumeLocal, request)).toMatchObject({
    error: 'This chat is already moving locally.',
  });
  // Without a token both moves fail, which shows that the busy marks are removed after a failure
  // too.
  release(null);
  for (const answer of await Promise.all(moves)) expect(answer).toMatchObject({ success: false });
  expect(handoff.hasUnsafeOperations()).toBe(false);
});
