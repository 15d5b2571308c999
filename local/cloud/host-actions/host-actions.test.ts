/*
 * Tests the forwarding of host actions from an HTTP request through a NATS connection to a
 * simulated desktop and back. `start` must run first in a test, because the helpers use the shared
 * `service`. A desktop then connects its runtime, exchanges the session for NATS credentials and
 * subscribes to the subject it receives, while `execute` plays the window that asks for an
 * operation. In the fixture, `ann` hosts conversation `c1` on runtime `desk`, `bob` collaborates,
 * and `eve` has no part in it.
 */
import { join } from 'node:path';
import { connect, credsAuthenticator, type NatsConnection } from 'nats';
import { afterEach, expect, it } from 'vitest';
import {
  HostActionActorRole,
  HostActionRequest,
  HostActionResponse,
} from '../../../vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import {
  connectRuntime,
  createTemporaryFolder,
  type ServiceFixture,
  startTestActorService,
} from '../conversation-actor/service-fixture';
import { createModuleThatForwardsActionsToHost } from '.';
import { MessageServerMissing } from './message-server';

let service: ServiceFixture;
/**
 * Filled in the order of creation: the folder, then the service, then the NATS connections.
 */
const cleanUps: (() => unknown)[] = [];

async function start(findProgram?: () => Promise<string>) {
  const folder = createTemporaryFolder();
  cleanUps.push(folder.remove);
  service = await startTestActorService(folder.path, {
    createModules: (context, fixture) => [
      createModuleThatForwardsActionsToHost(context, {
        actors: {
          // Looks up the fixture at the time of the call, so that the module can be created before
          // the fixture is used.
          runtimeOf: (id) => fixture().actors.runtimeOf(id),
          runtimeSession: (user, id) => fixture().actors.runtimeSession(user, id),
        },
        directory: {
          // These values differ from what the tests send as a client, which shows whose value
          // reaches the desktop.
          checkout: () => ({ projectId: 'proj_1', projectPath: '/home/ann/p', checkoutId: 'ck' }),
        },
        sources: {
          isOnGitHub: () => true,
          sourceOf: async () => ({
            sourceStorageProvider: 'github',
            authorizedRepository: 'ann/shop',
          }),
        },
        folder: join(folder.path, 'messages'),
        findProgram,
      }),
    ],
  });
  cleanUps.push(() => service.close());
  service.hosts.set('c1', { userId: 'ann', originRuntimeId: 'desk' });
  service.collaborators.set('c1', ['bob']);
}

afterEach(async () => {
  // Runs in reverse order, so that connections close before the service and the folder is removed
  // last. `splice(0)` also empties the list for the next test.
  for (const cleanUp of cleanUps.splice(0).reverse()) await cleanUp();
});

async function issueCredentials(user: string, runtimeId: string) {
  const response = await service.request(user, 'POST', '/chat/host-actions/nats-credentials', {
    runtime_id: runtimeId,
    generation: 1,
  });
  const body = await response.json();
  return { status: response.status, body: body as Record<string, string> & { servers: string[] } };
}

/**
 * Returns the bare HTTP status if the request is refused, and the decoded response otherwise. An
 * operation that fails on the way to the desktop still arrives as a decoded response with an error
 * outcome.
 */
async function execute(user: string, operation: string, payload = {}) {
  const path = '/chat/conversations/c1/host-operations/execute';
  const response = await service.request(user, 'POST', path, {
    action_id: 'act-1',
    operation_name: operation,
    payload,
  });
  if (!response.ok) return response.status;
  const { response: answer } = (await response.json()) as { response: object };
  return HostActionResponse.fromJSON(answer);
}

async function connectDesktop(user: string, runtimeId: string) {
  await connectRuntime(service, user, runtimeId);
  return await connectAgain(user, runtimeId);
}

/**
 * Opens another NATS connection for the same runtime session. The generation stays 1, so the
 * subject is the same as that of earlier connections.
 */
async function connectAgain(user: string, runtimeId: string) {
  const { body } = await issueCredentials(user, runtimeId);
  const credentials = new TextEncoder().encode(body.credentials);
  const connection: NatsConnection = await connect({
    servers: body.servers,
    authenticator: credsAuthenticator(credentials),
    reconnect: false,
  });
  cleanUps.push(() => connection.close());
  return { connection, subject: body.subject ?? '' };
}

it('a collaborator’s request for an action on the host’s computer is forwarded to that computer', async () => {
  await start();
  const { connection, subject } = await connectDesktop('ann', 'desk');
  const heard: HostActionRequest[] = [];
  connection.subscribe(subject, {
    queue: 'host-action',
    callback: (_error, message) => {
      const request = HostActionRequest.decode(message.data);
      heard.push(request);
      message.respond(
        HostActionResponse.encode({
          actionId: request.actionId,
          expectedRuntime: request.expectedRuntime,
          completedAt: new Date(),
          outcome: { $case: 'result', result: { success: true } },
        }).finish(),
      );
    },
  });
  // Waits until the server has processed the subscription. Otherwise, the request could be sent
  // before anyone listens.
  await connection.flush();
  const answer = await execute('bob', 'project.provision_worktree', {
    projectPath: '/etc',
    managedRemoteUrl: 'https://elsewhere.example',
    workspacePath: '/w',
  });
  expect(answer).toMatchObject({
    actionId: 'act-1',
    outcome: { $case: 'result', result: { success: true } },
  });
  expect(heard[0]).toMatchObject({
    protocolMajor: 1,
    conversationId: 'c1',
    actorUserId: 'bob',
    actorRole: HostActionActorRole.COLLABORATOR,
    expectedRuntime: { runtimeId: 'desk', generation: 1 },
  });
  // The client's `/etc` is replaced by the path of the checkout, and `managedRemoteUrl` is
  // dropped. `workspacePath` isn't reserved for the service, so it passes unchanged.
  expect(heard[0]?.payload).toEqual({
    workspacePath: '/w',
    projectPath: '/home/ann/p',
    projectId: 'proj_1',
    checkoutId: 'ck',
    repositoryClientEnabled: true,
  });
  // Pull request operations get the repository from the project's source, so `eve/shop` becomes
  // `ann/shop`. The checkout's path isn't added for this operation.
  await execute('bob', 'repository.pr.list', { numbers: [7], authorizedRepository: 'eve/shop' });
  expect(heard[1]?.payload).toEqual({
    numbers: [7],
    sourceStorageProvider: 'github',
    authorizedRepository: 'ann/shop',
    repositoryClientEnabled: true,
  });
  // `eve` is neither host nor collaborator, so the request ends before anything is forwarded.
  expect(await execute('eve', 'git.status')).toBe(404);
});

it('a request to the host’s computer waits for a slow response as long as that computer stays connected', async () => {
  await start();
  const desktop = await connectDesktop('ann', 'desk');
  const questions = desktop.connection.subscribe(desktop.subject)[Symbol.asyncIterator]();
  await desktop.connection.flush();

  const answered = execute('ann', 'git.status');
  const { value: question } = await questions.next();
  // This connection opens after the request was sent, so it isn't among the request's receivers.
  // Closing it must not fail the request, although it has the same subject.
  const later = await connectAgain('ann', 'desk');
  await later.connection.close();
  const answer = HostActionResponse.fromPartial({
    outcome: { $case: 'result', result: { success: true } },
  });
  question?.respond(HostActionResponse.encode(answer).finish());
  expect(await answered).toMatchObject({ outcome: answer.outcome });

  // The reverse case: the connection that received the request closes while a newer one is
  // subscribed to the same subject. The request must fail, because the newer connection never
  // received it.
  const lost = execute('ann', 'git.status');
  // Makes sure that the first connection has the request before the second one subscribes.
  await questions.next();
  const { connection, subject } = await connectAgain('ann', 'desk');
  connection.subscribe(subject);
  await connection.flush();
  await desktop.connection.close();
  expect(await lost).toMatchObject({
    outcome: { error: { retryable: true, message: expect.stringContaining('was lost') } },
  });
});

it('the desktop application can’t subscribe to requests that are meant for another computer', async () => {
  await start();
  const { subject } = await connectDesktop('ann', 'desk');
  const other = await connectDesktop('eve', 'laptop');
  // Tries the exact subject of the other computer, a wildcard for one level and a wildcard for
  // everything.
  for (const forbidden of [subject, 'host-actions.*', '>']) {
    // The promise settles when the subscription's callback runs, which for a forbidden subject
    // happens with the server's error.
    const refused = new Promise((resolve) =>
      other.connection.subscribe(forbidden, { callback: (error) => resolve(error?.code) }),
    );
    expect(await refused).toBe('PERMISSIONS_VIOLATION');
  }
  // Sessions are looked up by user and runtime id together, so `eve` can't obtain credentials by
  // naming `ann`'s runtime.
  expect((await issueCredentials('eve', 'desk')).status).toBe(409);
});

it('an action on the host’s computer waits while that computer is reconnecting', async () => {
  await start();
  const offline = { $case: 'error', error: { code: 17, retryable: true } };
  // No runtime is connected at all, so the service answers without sending anything.
  expect(await execute('ann', 'git.status')).toMatchObject({ outcome: offline });
  await connectRuntime(service, 'ann', 'desk');
  // The runtime is connected but no desktop listens. This answer arrives only after the service
  // has used up its retries, with the same error code as before.
  expect(await execute('ann', 'git.status')).toMatchObject({ outcome: offline });

  // Starts before the desktop has subscribed. The first attempts find no receiver, and a later one
  // reaches the subscription below.
  const early = execute('ann', 'git.status');
  const { connection, subject } = await connectAgain('ann', 'desk');
  const answer = HostActionResponse.fromPartial({
    outcome: { $case: 'result', result: { success: true } },
  });
  connection.subscribe(subject, {
    callback: (_error, question) => question.respond(HostActionResponse.encode(answer).finish()),
  });
  expect(await early).toMatchObject({ outcome: answer.outcome });
});

it('if the NATS message server is missing, requests to the host’s computer fail with an explanation', async () => {
  // The rejected search for the program makes the message server unavailable. Both endpoints must
  // pass on the explanation, each in its own error format.
  await start(() => Promise.reject(new MessageServerMissing()));
  await connectRuntime(service, 'ann', 'desk');
  expect(await issueCredentials('ann', 'desk')).toMatchObject({
    status: 503,
    body: { error: { retryable: true, message: expect.stringContaining('nats-server') } },
  });
  expect(await execute('ann', 'git.status')).toMatchObject({
    outcome: { error: { retryable: true, message: expect.stringContaining('nats-server') } },
  });
});
