import { once } from 'node:events';
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { CodexOAuthStore } from 'vostrel-sidecar-runtime/services/codex-oauth-store';
import { SETTING } from '../../../../base/common/setting-names';
import { createTestAccessToken } from '../../session/test-tokens';
import { createAccountFilePathGetters } from '../account-paths';
import { createDetectedSignInStorage } from '../detected-sign-in-files';
import { codexModelIdsFromValidResponse } from './codex-models';
import { MachineCredentials } from './machine-credentials';
import { canReuseMachineDetection } from './reuse-detection';
import { createAgentEnvironmentGetter } from './sign-in-detection-environment';

let home: string;
let catalog: Server;
let env: Record<string, string>;
let models: unknown;
let requests: number;

beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'machine-'));
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.stubEnv('CLAUDE_CODE_OAUTH_TOKEN', '');
  vi.stubEnv('CLAUDE_CODE_SESSION_TOKEN', '');
  requests = 0;
  models = [{ slug: 'gpt-a' }, { id: ' gpt-b ' }];
  catalog = createServer((_request, response) => {
    requests += 1;
    response.end(JSON.stringify({ models }));
  });
  catalog.listen(0, '127.0.0.1');
  await once(catalog, 'listening');
  env = {
    VOSTREL_CODEX_OAUTH_STORE_DIR: join(home, 'codex-oauth'),
    [SETTING.chatGptUrl]: `http://127.0.0.1:${(catalog.address() as AddressInfo).port}`,
  };
});
afterEach(async () => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  catalog.close();
  await rm(home, { recursive: true });
});

const files = () => createDetectedSignInStorage(createAccountFilePathGetters(home));
const detector = () => new MachineCredentials(home, files());
const detect = () => detector().getMachineCredentials('ann', env);

async function installClaude(script: string): Promise<void> {
  env.VOSTREL_CLAUDE_CLI_PATH = join(home, 'claude');
  await writeFile(env.VOSTREL_CLAUDE_CLI_PATH, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
}

async function connectChatGpt(plan = 'plus'): Promise<void> {
  const claims = { sub: 'x', 'https://api.openai.com/auth': { chatgpt_plan_type: plan } };
  await new CodexOAuthStore(join(home, 'codex-oauth')).replaceFromLogin('ann', {
    type: 'oauth',
    access: createTestAccessToken(claims),
    refresh: 'refresh',
    expires: Date.now() + 3_600_000,
    accountId: 'chatgpt-1',
  });
}

describe('Claude Code', () => {
  it.each<[string, () => Promise<void> | void, object]>([
    ['nothing', () => {}, { detected: false, valid: false, source: null, detail: null }],
    [
      'a token alone',
      () => {
        env.CLAUDE_CODE_OAUTH_TOKEN = 'token';
      },
      {
        detected: true,
        valid: false,
        source: 'environment',
        detail: expect.stringContaining('no executable CLI'),
      },
    ],
    [
      'a program that is signed in, whatever its exit code',
      () => installClaude(`echo '{"loggedIn":true,"authMethod":"oauth"}'; exit 3`),
      {
        detected: true,
        valid: true,
        source: 'claude-cli',
        detail: 'Claude Code reports an authenticated session (oauth).',
      },
    ],
    [
      'a file that the program does not confirm',
      async () => {
        await writeFile(join(home, '.claude.json'), '{}');
        await installClaude('echo nothing');
      },
      {
        detected: true,
        valid: false,
        source: 'config-file',
        detail: expect.stringContaining('could not validate'),
      },
    ],
  ])('has the correct sign-in status with %s', async (_, prepare, expected) => {
    await prepare();
    expect((await detect()).claude).toMatchObject(expected);
  });
});

describe('Codex', () => {
  it('is signed in on this computer only if its credentials file is complete', async () => {
    env.CODEX_HOME = join(home, 'codex');
    await mkdir(env.CODEX_HOME);
    const auth = (content: object) =>
      writeFile(join(home, 'codex', 'auth.json'), JSON.stringify(content));
    await auth({ api_key: ' ' });
    expect((await detect()).codex).toMatchObject({
      detected: true,
      valid: false,
      detail: expect.stringContaining('is incomplete.'),
      subscription_connected: false,
      model_discovery_status: 'unknown',
    });
    await auth({ tokens: { access_token: 'a', refresh_token: 'b' } });
    expect((await detect()).codex).toMatchObject({ valid: true, source: 'CODEX_HOME' });
  });

  it('still offers the known models of a connected ChatGPT account if updating the list of models fails', async () => {
    await connectChatGpt();
    const connected = { subscription_connected: true, discovery_account_id: 'chatgpt-1' };
    expect((await detect()).codex).toMatchObject({
      ...connected,
      source: 'oauth-store',
      model_discovery_status: 'success',
      available_model_ids: ['gpt-a', 'gpt-b'],
    });
    models = [{ name: 'nameless' }];
    expect((await detect()).codex).toMatchObject({
      ...connected,
      model_discovery_status: 'cached',
      available_model_ids: ['gpt-a', 'gpt-b'],
    });
  });

  it("offers no models on a free plan, and doesn't request any", async () => {
    await connectChatGpt('Free');
    const { codex } = await detect();
    expect(codex).toMatchObject({ model_discovery_status: 'success', available_model_ids: [] });
    expect(requests).toBe(0);
  });

  it.each([
    [{ models: [{ model: 'a' }, { id: 'b' }] }, ['a', 'b']],
    [{ models: [] }, []],
    [{ models: [{ slug: 'a' }, {}] }, null],
    [{ models: [['a']] }, null],
    [[], null],
  ])('accepts a model catalog only if all of its entries are valid: %j', (answer, ids) =>
    expect(codexModelIdsFromValidResponse(answer)).toEqual(ids),
  );
});

it("simultaneous requests for the coding agents' sign-in status share a single check", async () => {
  await connectChatGpt();
  const machine = detector();
  const ask = (force = false) => machine.getMachineCredentials('ann', env, force);
  const first = await Promise.all([ask(), ask(), ask(true)]);
  expect(new Set(first).size).toBe(1);
  expect(await ask()).toBe(first[0]);
  expect(requests).toBe(1);
  await writeFile(join(home, '.claude.json'), '{}');
  expect((await ask()).claude.detected).toBe(true);
  await ask(true);
  expect(requests).toBe(3);
  expect(await files().readMachineDetectionState('ann')).toEqual(await ask());
});

it("the Claude Code sign-in check runs the CLI at most twice, even if every run modifies the CLI's settings file", async () => {
  const log = join(home, 'starts');
  await installClaude(
    `echo >> ${log}; echo >> ${join(home, '.claude.json')}; echo '{"loggedIn":true}'`,
  );
  const starts = async () => (await readFile(log, 'utf8')).length;
  const machine = detector();
  const first = machine.getMachineCredentials('ann', env);
  await vi.waitFor(starts);
  const found = await Promise.all([first, machine.getMachineCredentials('ann', env)]);
  expect(new Set(found).size).toBe(1);
  expect(found[0].claude.valid).toBe(true);
  for (let request = 0; request < 3; request++) {
    expect(await machine.getMachineCredentials('ann', env)).toBe(found[0]);
  }
  expect(await starts()).toBe(2);
});

it("the check for AI accounts that are signed in on this computer succeeds even if the result can't be saved", async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  await writeFile(join(home, '.vostrel'), 'no folder');
  expect(await detect()).toMatchObject({ claude: { detected: false } });
  expect(console.warn).toHaveBeenCalledOnce();
});

it.each([
  ['success', 1, 239, true],
  ['success', 1, 241, false],
  ['failed', 1, 14, true],
  ['failed', 1, 16, false],
  ['failed', 2, 29, true],
  ['failed', 3, 59, true],
  ['failed', 4, 61, false],
] as const)(
  'the list of AI accounts can be reused (last request for models: %s, failed requests: %d, age of the list: %d seconds): %s',
  async (status, failures, age, isGood) => {
    await connectChatGpt();
    const detection = await detect();
    detection.codex.model_discovery_status = status;
    const now = Date.parse(detection.codex.checked_at ?? '') + age * 1000;
    expect(canReuseMachineDetection(detection, now, failures)).toBe(isGood);
  },
);

it("the environment variables for the agents' programs can't be read while these programs are still being installed", async () => {
  let finish = () => {};
  const setup = new Promise<void>((resolve) => {
    finish = resolve;
  });
  const getEnvironment = createAgentEnvironmentGetter(setup, async () => ({ A: '1' }), 50);
  const both = [getEnvironment(), getEnvironment()].map((asked) =>
    expect(asked).rejects.toThrow('still being installed'),
  );
  await Promise.all(both);
  vi.useFakeTimers();
  await expect(getEnvironment()).rejects.toThrow('still being installed');
  vi.useRealTimers();
  finish();
  await setup;
  expect(await getEnvironment()).toEqual({ A: '1' });
});
