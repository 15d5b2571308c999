/*
 * Connects the desktop's backend to an agent runtime process and checks that the link survives
 * slow starts, hangs, crashes and shutdowns. A test creates `backend` through `link`,
 * `linkWithKey` or `createRuntimeConnection`, then waits for a state with `eventually`, since
 * processes start and end in their own time. The simulated cloud service and the temporary folder,
 * which also holds the runtime's socket, are new for each test. `heard` records the connection
 * events in order. Each test has to assign `backend`, because the cleanup shuts it down.
 */
import { once } from 'node:events';
import { chmod, mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { credentials, status } from '@grpc/grpc-js';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import {
  HostActionRequest,
  HostActionResponse,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { LocalRuntimeServiceClient } from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import {
  createTemporaryFolder,
  makeRepository,
} from '../app/features/project-source/main/project-fixture';
import {
  buildLocalContext,
  contextToMetadata,
} from '../app/features/project-source/main/workspace/git-context';
import { GitContextService } from '../app/features/project-source/main/workspace/observation/git-context-service';
import type { Backend } from '../app/main/backend/backend';
import {
  createEmptyProviderCredentials,
  emptyMachineCredentialState,
} from '../app/main/backend/credentials/credential-records';
import type { RequestHostActionCredential } from '../app/main/backend/host-actions/request-host-action-credential';
import { createHostCommandService } from '../app/main/backend/prompts/host-command-service';
import { PromptContextService } from '../app/main/backend/prompts/prompt-context-service';
import { getReadyDraftSidecar } from '../app/main/backend/ready-sidecar-client';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';
import { createRealtimeMessageServer } from '../local/cloud/host-actions/message-server';
import { RUNTIME_PROGRAM, SimulatedCloudService } from './agent-runtime-fixture';
import { eventually } from './eventually';
import { isAlive } from './find-processes';
import { createRuntimeConnection } from './runtime-connection';
import { SimulatedProviders } from './simulated-providers';

let service: SimulatedCloudService;
let folder: string;
let backend: Backend;
let heard: string[];

beforeEach(async () => {
  // Faults and restarts are expected here, so their log messages are kept out of the test output
  // until the mocks are restored.
  for (const level of ['info', 'warn', 'error'] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
  folder = await mkdtemp(join(tmpdir(), 'link-'));
  service = new SimulatedCloudService();
  await service.start();
  heard = [];
});
afterEach(async () => {
  // The backend goes first, while the service and the folder that its process uses still exist.
  // Two tests have already shut it down by now, so a repeated `shutdown` has to work.
  await backend.shutdown();
  await service.stop();
  await removeFolderWithRetries(folder);
  vi.restoreAllMocks();
});

/** Connects to a real agent runtime with simulated faults. */
async function link(faults: object, command?: string): Promise<void> {
  // `faults` is keyed by the name of a call, such as `Listen` or `ConfigureRuntime`, and says how
  // that call is delayed or fails. `command` replaces the program that is started.
  backend = createRuntimeConnection({ folder, service, faults, command });
  // The listeners are added before `initialize`, so that events during the first start are
  // recorded too.
  backend.on('reconnecting', (attempt) => heard.push(`try ${attempt}`));
  backend.on('disconnect', () => heard.push('gone'));
  backend.on('reconnected', () => heard.push('back'));
  await backend.initialize();
}

const connected = () =>
  eventually(() => expect(backend.getRuntimeAvailability().connected).toBe(true));
/**
 * Returns 0 while there is no process, which tests use to tell "not started" from a real process
 * ID.
 */
const processId = () => backend.getSidecarClient()?.getStatusSnapshot().pid ?? 0;

/** Connects to an agent runtime that uses the user's own API key. */
async function linkWithKey(env: Record<string, string>): Promise<void> {
  backend = createRuntimeConnection({
    folder,
    service,
    env,
    credentials: {
      detectMachineCredentials: async () => emptyMachineCredentialState(),
      getLocalProviderCredentialSnapshot: async () => ({
        credentials: { openai: { api_key: 'a-key-of-the-user' } },
        metadata: {},
      }),
    },
  });
  await backend.initialize();
  await connected();
}

it('the desktop waits for an agent runtime that starts slowly', async () => {
  await link({ Listen: { late_ms: 1500 } });
  await connected();
  // A delay of 1.5 seconds must not count as a failure: no retry, disconnect or reconnect is
  // reported.
  expect(heard).toEqual([]);
});

it('the desktop replaces an agent runtime that no longer responds', async () => {
  await link({});
  await connected();
  const first = processId();
  // `SIGSTOP` freezes the process without ending it. The desktop gets no exit event and has to
  // notice that answers are missing.
  process.kill(first, 'SIGSTOP');
  await eventually(() => expect(heard).toContain('back'));
  await connected();
  expect(processId()).not.toBe(first);
  // The frozen process must be gone as well. A stopped process doesn't act on a normal request to
  // terminate, so merely starting a second one would leave it behind.
  await eventually(() => expect(isAlive(first)).toBe(false));
});

it('the agent runtime rejects calls from other programs of the same user', async () => {
  await link({});
  await connected();
  // Uses the same socket as the desktop but sends no credentials with its calls. Being able to
  // open the socket must not be enough.
  const stranger = new LocalRuntimeServiceClient(
    `unix:${join(folder, 'runtime.sock')}`,
    credentials.createInsecure(),
  );
  onTestFinished(() => stranger.close());
  const request = { conversationId: 'c', permissionMode: 'full_access' };
  const refused = { code: status.UNAUTHENTICATED };
  await expect(
    new Promise((resolve, reject) => {
      stranger.updateConversationPermissionMode(request, (error, answer) =>
        error ? reject(error) : resolve(answer),
      );
    }),
  ).rejects.toMatchObject(refused);
  const stream = stranger.watchEvents({});
  // `once` rejects if the stream emits `error` while it waits for `end`, so the refusal of a
  // stream can be checked like that of a single call.
  await expect(once(stream, 'end')).rejects.toMatchObject(refused);
});

it('the desktop configures the agent runtime again after a failed attempt', async () => {
  // Just the first attempt fails, so a connection can come about only if the desktop tries again.
  await link({ ConfigureRuntime: { fail: { status: 'UNAVAILABLE' }, times: 1 } });
  await connected();
});

it('the desktop configures a new agent runtime if the previous one ended during its configuration', async () => {
  let readKeys = () => {};
  let reads = 0;
  const held = new Promise<void>((resolve) => {
    readKeys = resolve;
  });
  backend = createRuntimeConnection({
    folder,
    service,
    credentials: {
      detectMachineCredentials: async () => emptyMachineCredentialState(),
      getLocalProviderCredentialSnapshot: async () => {
        reads += 1;
        // Holds the first configuration at the point where it reads the credentials. Later reads
        // return at once, so a new runtime isn't held up.
        if (reads === 1) await held;
        return createEmptyProviderCredentials();
      },
    },
  });
  await backend.initialize();
  await eventually(() => expect(reads).toBe(1));
  const first = processId();
  process.kill(first, 'SIGKILL');
  // The process ID must be neither the killed one nor 0, which stands for no process. This waits
  // until a replacement really runs.
  await eventually(() => expect([first, 0]).not.toContain(processId()));
  await eventually(() => expect(backend.isSidecarReady()).toBe(true));
  // The first read is released only after the replacement is ready. The configuration begun for
  // the dead process thus resumes late, and the new process must still end up configured.
  readKeys();
  await connected();
});

it('the agent runtime handles requests of the desktop application, such as drafting a pull request', async () => {
  const providers = new SimulatedProviders([{ text: '# Greet in Dutch\n\nSays hallo.\n' }]);
  const environment = await providers.start();
  onTestFinished(() => providers.stop());
  await linkWithKey(environment);
  const runtime = await getReadyDraftSidecar(backend);

  const request = {
    branch: 'hallo',
    baseBranch: 'main',
    modelSelection: { provider: 'openai', modelId: 'a_model' },
    commits: ['Greet in Dutch'],
    changedFiles: ['greeting.txt'],
    diffstat: ' greeting.txt | 2 +-',
    branchDiffSummary: '-Hello\n+Hallo',
    workingTreeDiff: '',
  };
  // The heading of the model's answer becomes the title, without `#`, and the remaining text
  // becomes the body, without surrounding blank lines.
  expect(await runtime.generatePullRequestDraft(request)).toEqual({
    title: 'Greet in Dutch',
    body: 'Says hallo.',
  });
  expect(providers.requests[0]?.body).toContain('+Hallo');
  // From here on, the provider refuses requests. The draft must still succeed, with the commit as
  // a list item in its body. The title is "Greet in Dutch" and not the chat's title "Greetings".
  providers.refusal = { status: 401, body: {} };
  const next = { ...request, conversationTitle: 'Greetings' };
  expect(await runtime.generatePullRequestDraft(next)).toEqual({
    title: 'Greet in Dutch',
    body: '- Greet in Dutch',
  });

  const proof = await runtime.getRepositoryRuntimeProof();
  expect(proof).toMatchObject({ runtimeId: 'runtime-1', runtimeGeneration: 1 });
  expect(proof.proof).not.toBe('');
  expect(await runtime.prepareCloudHandoff('origin-1')).toBe(1);
});

it('the desktop restarts an agent runtime that keeps crashing, and reports the reason', async () => {
  const program = join(folder, 'program');
  // Stands in for a runtime that fails at once. What it prints to the error output, "No room",
  // must come back as the reason in `missingLink`.
  await writeFile(program, '#!/bin/sh\necho No room >&2\nexit 1\n');
  await chmod(program, 0o755);
  await link({}, program);
  // At the third attempt, the failure counts as lasting enough to be reported, but the desktop
  // keeps trying.
  await eventually(() => expect(heard).toContain('try 3'));
  expect(backend.getRuntimeAvailability()).toMatchObject({
    connected: false,
    missingLink: { name: 'runtime', hasFailed: true, reason: 'No room' },
  });
  // Overwriting keeps the file executable, so no second `chmod` is needed. `exec` replaces the
  // shell with the real runtime under the same process ID, and `"$@"` passes on the desktop's
  // arguments. A later attempt then succeeds without any further action.
  await writeFile(program, `#!/bin/sh\nexec "${RUNTIME_PROGRAM}" "$@"\n`);
  await connected();
  expect(backend.getRuntimeAvailability().missingLink).toBeNull();
});

it('shutting down while the agent runtime starts leaves no process behind', async () => {
  // A delay of ten minutes means that the runtime is still starting when the shutdown comes.
  await link({ Listen: { late_ms: 600_000 } });
  await eventually(() => expect(processId()).toBeGreaterThan(0));
  const starting = processId();
  await backend.shutdown();
  await eventually(() => expect(isAlive(starting)).toBe(false));
  // The runtime was ended before it sent anything to the cloud service.
  expect(service.received).toEqual([]);
});

it('when the agent runtime is shut down, running requests from the cloud service are completed, but new requests are refused', async () => {
  const server = createRealtimeMessageServer(folder);
  onTestFinished(server.close);
  const subject = 'host-actions.desk';
  let finish = () => {};
  const execute = vi.fn(
    (request: HostActionRequest) =>
      new Promise<HostActionResponse>((resolve) => {
        // The action stays open until the test calls `finish`, which makes it possible to shut
        // down in the middle of it.
        finish = () => resolve(HostActionResponse.fromPartial({ actionId: request.actionId }));
      }),
  );
  const requestCredential: RequestHostActionCredential = async (runtimeId, generation) => {
    const { url, desktopCredentials } = await server.running();
    // The credentials are valid for one hour, so they can't expire during the test.
    const credentials = await desktopCredentials(subject, new Date(Date.now() + 3_600_000));
    return { servers: [url], credentials, subject, runtimeId, generation };
  };
  backend = createRuntimeConnection({
    folder,
    service,
    hostActions: { requestCredential, execute },
  });
  await backend.initialize();
  // Requests are sent once no link is missing. Earlier, nothing might be listening on the subject
  // yet.
  await eventually(() => expect(backend.getRuntimeAvailability().missingLink).toBeNull());
  const { runtimeId = '', generation = 0 } = backend.getRuntimeSessionIdentity() ?? {};
  const ask = async (conversationId: string) => {
    const expectedRuntime = { runtimeId, generation };
    const request = { protocolMajor: 1, actionId: 'a', operationName: 'git.status' };
    const body = HostActionRequest.fromPartial({ ...request, conversationId, expectedRuntime });
    const { connection } = await server.running();
    return connection.request(subject, HostActionRequest.encode(body).finish(), { timeout: 5000 });
  };
  // This request stays open across the shutdown. Its errors are caught here, because a rejection
  // before the final `await` would be reported as unhandled.
  const running = ask('one').catch(() => {});
  await eventually(() => expect(execute).toHaveBeenCalledTimes(1));
  const agents = processId();
  // Not awaited yet: the first action is still running and finishes only further down, so waiting
  // here could block the test.
  const closing = backend.shutdown();
  await expect(ask('other')).rejects.toThrow();
  // The runtime process ends although the action hasn't finished. The action runs in the desktop,
  // through `execute`, and doesn't need that process.
  await eventually(() => expect(isAlive(agents)).toBe(false));
  finish();
  await Promise.all([closing, running]);
  // Still one call: the request for `other` was refused before it reached `execute`.
  expect(execute).toHaveBeenCalledTimes(1);
});

it('a prompt tells the agent the branch and the uncommitted changes only if they have changed since the last prompt', async () => {
  const providers = new SimulatedProviders([{ text: 'Good.' }]);
  const environment = await providers.start();
  onTestFinished(() => providers.stop());
  const project = await createTemporaryFolder(onTestFinished);
  await makeRepository(project);
  // The untracked file is the uncommitted change that the prompt has to mention as "1 untracked".
  await writeFile(join(project, 'new.txt'), 'new');
  service.conversations.set('c', { folder: project, hasWorkElsewhere: true });
  await linkWithKey(environment);

  const git = contextToMetadata(await buildLocalContext(project));
  const promptContextService = new PromptContextService({
    getConversation: async () => ({ metadata: { git } }),
    gitContextService: new GitContextService({ isProjectRootRegistered: () => true }),
  });
  // Git is observed in the background, so the first context may not be fresh yet. Submitting
  // before that could send a prompt without the current state.
  await eventually(async () => {
    const context = await promptContextService.buildForSubmit('c');
    expect(context?.git_prompt_context).toMatchObject({ freshness: 'fresh' });
  });
  const { submitPrompt } = createHostCommandService({
    getBackend: () => backend,
    promptContextService,
  });
  const modelSelection = { provider: 'openai', model_id: 'a_model' };
  const prompt = { conversationId: 'c', clientMessageId: 'm', message: 'Hello', modelSelection };
  expect(await submitPrompt(prompt)).toMatchObject({ success: true });
  await eventually(() => expect(providers.requests).toHaveLength(1));
  const read = providers.requests[0]?.body ?? '';
  // The body is JSON, in which a line break is a backslash followed by `n`. The pattern therefore
  // matches `\\n` and not a real line break.
  expect(read).toMatch(
    /State of the checkout when the prompt was sent:\\nBranch: main\\nCommit: \w{10}\\nUncommitted files: 1 untracked\\n/,
  );
  expect(read).toContain('Earlier work of this chat: on the computer of a former collaborator');
  await submitPrompt({ ...prompt, clientMessageId: 'm2', message: 'And now?' });
  await eventually(() => expect(providers.requests).toHaveLength(2));
  // The second request repeats the first message as history, including its state of the checkout.
  // One match means that the new message added none; two would mean that the unchanged state was
  // sent again.
  expect(providers.requests[1]?.body.match(/State of the checkout/g)).toHaveLength(1);
});
