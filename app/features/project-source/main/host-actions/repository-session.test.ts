/*
 * Checks with a real `git push` against a local test service that Vostrel Git accepts commits
 * while a repository session is open, and refuses them without its environment or after it was
 * closed. The setup starts the service and shares one owner, one simulated runtime and one hosted
 * project. `openClient` opens a session for the project's work folder, and `connectCheckout` adds
 * the remote without credentials, so that the outcome of a push depends on the environment it
 * gets.
 */
import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { RepositoryRuntimeProofResponse } from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import { connectRepositoryApplication } from 'vostrel-sidecar-runtime/repository/connect-repository-client';
import { buildCredentialHelper } from 'vostrel-sidecar-runtime/repository/credentials/credential-helper-fixture';
import { createGitHubCliTransport } from 'vostrel-sidecar-runtime/repository/gh/transport';
import { runProgram } from '../../../../../base/node/run-program';
import {
  createHostedTestProject,
  type HostedProject,
} from '../../../../../local/cloud/git-host/git-host-fixture';
import { connectSimulatedAgentRuntime } from '../../../../../local/cloud/test-clients';
import {
  startTestService,
  type TestCaller,
  type TestService,
} from '../../../../../local/cloud/test-service';
import { closeRepositoryApplications } from '../custody/repository-application';
import { desktopRepositoryApplicationResolver } from '../custody/repository-session';
import { configureManagedRemote } from '../publishing/managed-remote';

let service: TestService;
let owner: TestCaller;
let runtime: Awaited<ReturnType<typeof connectSimulatedAgentRuntime>>;
let project: HostedProject;

beforeAll(async () => {
  service = await startTestService();
  owner = await service.signIn('host');
  // The runtime is registered with the hash of the text that `openClient` later presents as its
  // proof, so both places must use the same text.
  const digest = createHash('sha256').update('proof').digest('hex');
  runtime = await connectSimulatedAgentRuntime(service.address, owner.token, 'runtime', [], digest);
  project = await createHostedTestProject(owner, 'shop');
  await project.mint();
});
// The service is closed last, because the sessions, the runtime and the project all belong to it.
afterAll(async () => {
  await closeRepositoryApplications();
  runtime.close();
  await project.remove();
  await service.close();
});

async function openClient() {
  const proof = { proof: 'proof', repositoryClientAvailable: true };
  const resolve = desktopRepositoryApplicationResolver({
    apiBaseUrl: service.address,
    getAccountId: () => owner.id,
    getAccessToken: async () => owner.token,
    getRuntimeProof: async () => RepositoryRuntimeProofResponse.fromPartial(proof),
    projectId: async () => project.id,
    connectRepositoryApplication,
    host: {
      helperProgramPath: await buildCredentialHelper(project.folder),
      gitPath: 'git',
      githubTransport: createGitHubCliTransport({ resourceRoot: '/', executablePath: '/gh' }),
      certificateOf: async () => project.certificate,
    },
  });
  // The resolver may return no client. Stopping here gives a clearer failure than a later access
  // to a missing session.
  const client = await resolve(project.work);
  if (!client) throw new Error('No session was opened.');
  return client;
}

/** Connects the checkout to Vostrel Git without credentials. */
const connectCheckout = (remoteUrl: string) =>
  configureManagedRemote(project.work, {
    remoteUrl,
    credentialHelper: '',
    certificate: join(project.folder, 'certificate.pem'),
  });

it('Vostrel Git accepts a push only with the credentials of an open repository session', async () => {
  // The session comes first, because the URL for the checkout is taken from it.
  const client = await openClient();
  await connectCheckout(client.canonicalUrl);
  const first = await project.commit('a.txt', 'first');
  const push = (env: NodeJS.ProcessEnv) =>
    runProgram('git', ['push', 'origin', 'main'], { cwd: project.work, env });
  // With `GIT_TERMINAL_PROMPT` set to 0, git fails when it lacks credentials instead of waiting
  // for someone to type them.
  expect((await push({ GIT_TERMINAL_PROMPT: '0' })).code).not.toBe(0);
  expect(await push(await client.environment())).toMatchObject({ code: 0 });
  expect(await project.git('rev-parse', 'origin/main')).toBe(first);

  const base = {
    GIT_CONFIG_COUNT: '1',
    GIT_CONFIG_KEY_0: 'user.name',
    GIT_CONFIG_VALUE_0: 'Ada',
    GH_TOKEN: 'secret',
  };
  const { env } = await client.managedTransport(client.canonicalUrl, base);
  // The count rises from 1 to 8 while entry 0 stays the caller's: the session adds seven entries
  // after the existing ones rather than overwriting them.
  expect(env).toMatchObject({ GIT_CONFIG_COUNT: '8', GIT_CONFIG_VALUE_0: 'Ada' });
  expect(env).not.toHaveProperty('GH_TOKEN');
  await client.close();
  // Uses the environment obtained before the session was closed. Git contacts the remote even if
  // there is nothing new to push, so the failure shows that these credentials have ended.
  expect(await push(env)).not.toMatchObject({ code: 0 });
});
