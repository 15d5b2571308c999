import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, readdir, readFile, realpath, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { HostActionLink } from '../app/main/backend/host-actions/host-action-link';
import { createHostActionCredentialRequest } from '../app/main/backend/host-actions/request-host-action-credential';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';
import { REHEARSAL_MODEL_ID } from '../local/runtime-link';
import { StartedRuntime } from './agent-runtime-fixture';
import { eventually } from './eventually';
import { SimulatedProviders } from './simulated-providers';

interface Projection {
  commands: {
    state: string;
    command: { content: string };
    snapshot: { status: string; units: { data: Record<string, unknown> }[] } | null;
  }[];
}

const CLOUD_PROGRAM = join(import.meta.dirname, '../dist/release/local/cloud.js');
const ORIGIN = 'a-desktop';

let folder: string;
let project: string;
let cloud: ChildProcess;
let address: string;
let runtime: StartedRuntime;
let token: string;
let providers: SimulatedProviders;
let desktop: HostActionLink;

async function request<Answer>(
  method: string,
  path: string,
  body?: unknown,
  as = token,
): Promise<Answer> {
  const response = await fetch(address + path, {
    method,
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${as}` },
    body: body === undefined ? undefined : JSON.stringify(body),
  });
  if (!response.ok) throw new Error(`${path}: ${response.status} ${await response.text()}`);
  return (await response.json()) as Answer;
}

beforeEach(async () => {
  folder = await realpath(await mkdtemp(join(tmpdir(), 'runtime-cloud-')));
  project = join(folder, 'project');
  await mkdir(project);
  cloud = spawn(
    process.execPath,
    [CLOUD_PROGRAM, '--data', join(folder, 'data'), '--mode', 'test'],
    {
      stdio: ['ignore', 'pipe', 'inherit'],
    },
  );
  if (!cloud.stdout) throw new Error('The service has no output.');
  const [line] = await once(createInterface({ input: cloud.stdout }), 'line');
  address = JSON.parse(line).address;
  token = '';
  const session = await signIn('host');
  token = session.access_token;
  providers = new SimulatedProviders([{ text: 'Good day.' }]);
  runtime = await StartedRuntime.start({
    ...(await providers.start()),
    VOSTREL_USER_DATA_PATH: join(folder, 'user-data'),
  });
  desktop = new HostActionLink({
    requestCredential: createHostActionCredentialRequest({
      apiBaseUrl: address,
      accessTokenForRequest: async () => token,
    }),
    isConnected: () => true,
    onStatusChange() {},
    execute: async ({ actionId, expectedRuntime }) => {
      const result = { git: { mode: 'local', resolved_project_path: project } };
      const completedAt = new Date();
      return { actionId, expectedRuntime, completedAt, outcome: { $case: 'result', result } };
    },
  });
  await configure({});
});
afterEach(async () => {
  await desktop.stop();
  await runtime?.stop();
  providers?.stop();
  const ended = once(cloud, 'exit');
  cloud.kill();
  await ended;
  await removeFolderWithRetries(folder);
});

async function configure(providerSecrets: Record<string, string>): Promise<void> {
  const { user } = await request<{ user: { id: string } }>('GET', '/auth/me');
  await runtime.configure(
    { address },
    {
      accessToken: token,
      accountId: user.id,
      originRuntimeId: ORIGIN,
      paths: [project],
      providerSecrets,
      credentialVersion: Date.now(),
    },
  );
}

async function signIn(
  profile: string,
): Promise<{ access_token: string; user: { id: string; primary_email: string } }> {
  return await request('POST', '/auth/dev-login', { profile });
}

/** Creates a chat in the project, with an agent that works on this computer. */
async function newConversation(): Promise<string> {
  const status = await runtime.call('getRuntimeStatus', {});
  const { runtimeId, runtimeGeneration: generation } = status;
  desktop.follow({ runtimeId, generation });
  await request('PUT', '/projects/devices/device-1', {
    suggested_name: 'Desk',
    platform: 'linux',
    origin_runtime_id: ORIGIN,
    runtime_generation: status.runtimeGeneration,
  });
  const opened = await request<{ id: string; checkout_binding_id: string }>('POST', '/projects', {
    name: 'Project',
    checkout: {
      device_id: 'device-1',
      local_path: project,
      realpath_key: `path:${project}`,
      git_remote_fingerprint: 'none',
      git_root_fingerprint: 'none',
      checkout_kind: 'primary',
      origin_runtime_id: ORIGIN,
    },
    repository: null,
  });
  const { id } = await request<{ id: string }>('POST', '/chat/conversations', {
    project_id: opened.id,
    checkout_binding_id: opened.checkout_binding_id,
    model_selection: { provider: 'openrouter', model_id: REHEARSAL_MODEL_ID },
    permission_mode: 'full_access',
  });
  return id;
}

/** Adds the collaborator to the chat's project. */
async function letJoin(id: string) {
  const guest = await signIn('collaborator');
  const { project_id } = await request<{ project_id: string }>('GET', `/chat/conversations/${id}`);
  const email = guest.user.primary_email;
  await request('POST', `/projects/${project_id}/members`, { email });
  const [invitation] = await request<{ invitation_id: string }[]>(
    'GET',
    '/projects/invitations/notifications',
    undefined,
    guest.access_token,
  );
  const accept = `/projects/invitations/${invitation?.invitation_id}/accept`;
  await request('POST', accept, {}, guest.access_token);
  return guest;
}

async function ended(conversationId: string, state: 'processed' | 'failed' = 'processed') {
  return await eventually(async () => {
    const path = `/agents/conversation-actors/${conversationId}/projection?limit=5`;
    const { commands } = await request<Projection>('GET', path);
    expect(commands[0]?.state).toBe(state);
    return commands[0];
  });
}

it('a prompt that is submitted twice runs once in the project folder, and the cloud service stores the turn', async () => {
  const id = await newConversation();
  const submit = () =>
    runtime.submit(id, 'm1', 'write a.txt: from the runtime\nrun echo x >> n.txt');
  const [first, second] = await Promise.all([submit(), submit()]);
  expect(second).toEqual(first);
  const command = await ended(id);
  expect(command?.snapshot?.status).toBe('completed');
  expect(command?.snapshot?.units.map(({ data }) => data.kind)).toEqual([
    'assistant_trace',
    'markdown',
    'diff',
  ]);
  expect(await readFile(join(project, 'a.txt'), 'utf8')).toBe('from the runtime\n');
  expect(await readFile(join(project, 'n.txt'), 'utf8')).toBe('x\n');
});

it("the model is told which UI library the project's owner has chosen", async () => {
  const id = await newConversation();
  await configure({ openai: 'sk-some-key' });
  const { project_id } = await request<{ project_id: string }>('GET', `/chat/conversations/${id}`);
  const modelSelection = { provider: 'openai', model_id: 'openai_gpt_6_1_sol' };
  for (const library of ['Vue', null]) {
    await request('PUT', `/projects/${project_id}/foundation-exception`, {
      source_user_message_id: 'm',
      requested_library_or_stack: library,
      reason: 'The owner chose it.',
    });
    await runtime.submit(id, `m-${library}`, 'Build a page.', { modelSelection });
    await eventually(() =>
      expect(providers.requests.at(-1)?.body.includes('Vue')).toBe(library === 'Vue'),
    );
    await ended(id);
  }
});

it('deleting a chat also deletes its record in the agent runtime', async () => {
  const id = await newConversation();
  await runtime.submit(id, 'm1', 'write a.txt: a secret plan');
  await ended(id);
  const kept = () => readdir(join(folder, 'user-data/agent-runtime/conversations'));
  expect(await kept()).toHaveLength(1);
  const answer = await fetch(`${address}/chat/conversations/${id}`, {
    method: 'DELETE',
    headers: { Authorization: `Bearer ${token}` },
  });
  expect(answer.status).toBe(204);
  await eventually(async () => expect(await kept()).toEqual([]));
});

it('other members of a chat never see values of secret files, however the agent prints them', async () => {
  const example = 'API=http://localhost:3000\n';
  const key = 'KEY="first-line-of-key\nsecond-line-of-key"\n';
  const secrets = `TOKEN=ghp_0123456789\n${key}PASSWORD='cor"rect-horse'\n`;
  await writeFile(join(project, '.env'), secrets + example);
  await writeFile(join(project, '.env.example'), example);
  const all = ['TOKEN', 'KEY', 'PASSWORD', 'API'];
  const ways = [
    'cat .e*',
    'for file in .e*; do while read -r line; do echo "$line"; done < $file; done',
    "ls -A | grep 'env$' | xargs cat",
    `set -a; . ./.env; printenv ${all.join(' ')}`,
    `node -e 'console.log(require("fs").readFileSync(".env", "utf8"))'`,
    `node --env-file=.env -p 'JSON.stringify([${all.map((name) => `process.env.${name}`)}])'`,
    `node -e 'console.log("ghp_0123456789", "http://localhost:3000")'`,
    `node -e 'fs.writeFileSync(".env.local", "NEW=brand-new-" + "secret")'; cat .e*`,
  ];
  const id = await newConversation();
  const { access_token } = await letJoin(id);
  await runtime.submit(id, 'm1', ways.map((way) => `run ${way}`).join('\n'));
  await ended(id);
  const path = `/agents/conversation-actors/${id}/projection?limit=5`;
  const { commands } = await request<Projection>('GET', path, undefined, access_token);
  const [steps, answer] = commands[0]?.snapshot?.units ?? [];
  const groups = steps?.data.groups as { tool_calls: Record<string, unknown>[] }[];
  const calls = groups.flatMap(({ tool_calls }) => tool_calls);
  expect(calls).toHaveLength(ways.length);
  for (const [place, call] of calls.entries()) {
    const shown = JSON.stringify(call);
    expect(shown, ways[place]).toContain('[REDACTED]');
    expect(shown, ways[place]).toContain('http://localhost:3000');
    expect(shown, ways[place]).not.toMatch(/ghp_|line-of-key|rect-horse|brand-new-secret/);
  }
  // The agent's answer isn't redacted, only its tool calls are. A secret that the agent has read therefore still
  // appears in the answer.
  expect(JSON.stringify(answer)).toContain('ghp_0123456789');
});

it("a collaborator's prompts run on the host's computer, with the host's API key", async () => {
  const id = await newConversation();
  const guest = await letJoin(id);
  const commands = `/agents/conversation-actors/${id}/commands`;
  const command = { command_id: 'g1', kind: 'send', content: 'write guest.txt: hello' };
  await request('POST', commands, { command }, guest.access_token);
  const { requestId } = await runtime.event('sidecar.permission_request');
  await runtime.call('respondPermission', {
    requestId: String(requestId),
    allowed: true,
    reason: '',
    choiceId: 'allow_once',
  });
  await ended(id);
  expect(await readFile(join(project, 'guest.txt'), 'utf8')).toBe('hello\n');

  await configure({ anthropic: 'sk-ant-key-of-the-host' });
  // The collaborator's window offers only this model, so it sends this model's ID with the prompt. The test checks that
  // the host's model answers the prompt, not this one.
  const model_selection = { provider: 'openrouter', model_id: REHEARSAL_MODEL_ID };
  const question = {
    command_id: 'g2',
    kind: 'send',
    content: 'Hello!',
    metadata: { model_selection },
  };
  await request('POST', commands, { command: question }, guest.access_token);
  await eventually(() => expect(providers.requests).toHaveLength(1));
});

describe('a chat without a project', () => {
  interface Configuration {
    default_model_selection: { provider: string; model_id: string };
  }

  async function greet(modelId?: string, state?: 'failed') {
    const { default_model_selection } = await request<Configuration>(
      'GET',
      '/config/credentials/providers',
    );
    const { id } = await request<{ id: string }>('POST', '/chat/conversations', {
      model_selection: { ...default_model_selection, ...(modelId ? { model_id: modelId } : {}) },
      permission_mode: 'full_access',
    });
    await runtime.submit(id, 'm1', 'Hello!');
    const command = await ended(id, state);
    return {
      shown: JSON.stringify(command?.snapshot?.units),
      asked: providers.requests.map(({ body }) => JSON.parse(body).model),
    };
  }

  it('explains how to connect an API key if there is none', async () => {
    expect(await greet(undefined, 'failed')).toEqual({
      shown: expect.stringMatching(/Missing OpenAI API key\..*click “Connect your AI”/),
      asked: [],
    });
  });

  it.each([
    ['default model', undefined, undefined, 'Good day.', ['gpt-6.1-sol']],
    ['included model', REHEARSAL_MODEL_ID, undefined, 'I am the built-in', []],
    ['unknown model', 'gone', 'failed', 'does not support the model “gone”', []],
  ] as const)(
    'sends a prompt to the AI provider only if the selected model needs the provider (%s)',
    async (_, modelId, state, words, asked) => {
      await configure({ openai: 'sk-some-key' });
      expect(await greet(modelId, state)).toEqual({ shown: expect.stringContaining(words), asked });
    },
  );
});
