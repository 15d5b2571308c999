/*
 * Tests how saved keys and detected sign-ins reach the agent runtime, using the real credential
 * services with a fake shell and a mocked runtime. Requests go through the shell's channels as
 * they would from the window, and the mock `refreshCredentials` records each delivery. All state
 * lies in a temporary folder, so creating the credentials a second time on that folder acts as a
 * restart.
 */
import { mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { removeFolderWithRetries } from '../../../base/node/remove-folder-fixture';
import { SimulatedAccounts } from '../../../tests/simulated-accounts';
import { credentialChannels } from '../../shared/channels/credentials';
import { createFakeDesktopShell } from '../../shell/fake';
import {
  accountCredentials,
  credentialRequests,
  providerSignInRequests,
} from '../services/credentials';
import { createTestAccessToken } from '../session/test-tokens';

let folder: string;
let env: Record<string, string>;
let shell: ReturnType<typeof createFakeDesktopShell>;
let credentials: ReturnType<typeof accountCredentials.create>;
let createCredentials: (env: Record<string, string>) => typeof credentials;
/**
 * This mock is created once for the whole file, so the later tests reset it before they count
 * calls or need it to succeed.
 */
const refreshCredentials = vi.fn(async (_options: object) => {});

beforeEach(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  folder = await mkdtemp(join(tmpdir(), 'credentials-'));
  env = { VOSTREL_CODEX_OAUTH_STORE_DIR: join(folder, 'codex-oauth') };
  shell = createFakeDesktopShell();
  vi.spyOn(shell.application, 'homeFolder').mockReturnValue(folder);
  const context = { shell, env: {}, userDataPath: folder, apiBaseUrl: 'http://cloud' };
  const services = {
    backendLifecycle: { current: () => ({ isSidecarReady: () => true, refreshCredentials }) },
    providerRuntimes: { setup: Promise.resolve({}) },
    // Returns the variable's current object at each call, so settings that a test adds to `env`
    // afterwards are still seen.
    runtimeEnvironment: async () => env,
    sessionSupervisor: { getAccessToken: () => createTestAccessToken({ sub: 'ada' }) },
  } as never;
  // Each call creates new credentials on the same folder: what was saved is kept, and what was
  // only in memory is lost.
  createCredentials = (applicationEnv) =>
    accountCredentials.create({ ...context, env: applicationEnv } as never, services);
  credentials = createCredentials({});
  const all = { ...(services as object), accountCredentials: credentials } as never;
  // `create` returns a function that undoes the setup, which runs when the test ends.
  onTestFinished(credentialRequests.create(context as never, all));
  onTestFinished(providerSignInRequests.create(context as never, all));
});
afterEach(async () => {
  vi.restoreAllMocks();
  await removeFolderWithRetries(folder);
});

it("API keys and connected accounts can be changed even if the runtime can't receive them yet", async () => {
  // Every delivery fails from here on, yet the requests below must succeed, because the change has
  // already been saved.
  refreshCredentials.mockRejectedValue(new Error('The runtime is busy.'));
  const { saveApiKeys, deleteApiKey, codexOAuth } = credentialChannels;
  const keys = { anthropic_api_key: 'a-key' };
  expect(await shell.call(saveApiKeys, keys, {})).toEqual({ success: true });
  expect(await credentials.getSavedProviderCredential('anthropic')).toBe('a-key');
  expect(await shell.call(deleteApiKey, 'anthropic')).toEqual({ success: true });
  expect(await shell.call(codexOAuth.disconnect)).toMatchObject({ connected: false });
  // One delivery was attempted for each change: saving, deleting and disconnecting.
  expect(refreshCredentials).toHaveBeenCalledTimes(3);
  expect(refreshCredentials).toHaveBeenLastCalledWith(
    expect.objectContaining({ retryOnFailure: true }),
  );
});

it('the runtime receives API keys immediately, even if checking the sign-in to Claude Code takes long', async () => {
  refreshCredentials.mockReset().mockResolvedValue();
  env.VOSTREL_CLAUDE_CLI_PATH = join(folder, 'claude');
  const answer = join(folder, 'answer');
  // The script waits until the answer file has content, then prints it. So the test decides when
  // the check of the sign-in ends, instead of relying on a fixed delay.
  const script = `#!/bin/sh\nwhile [ ! -s ${answer} ]; do sleep 0.05; done; cat ${answer}\n`;
  await writeFile(env.VOSTREL_CLAUDE_CLI_PATH, script, { mode: 0o755 });
  const detect = () => credentials.forRuntime.detectMachineCredentials(false);
  // The detection returns while the script is still waiting, and reports the sign-in as not valid
  // for the time being.
  expect(await detect()).toMatchObject({ claude: { valid: false } });
  expect(refreshCredentials).not.toHaveBeenCalled();
  await writeFile(answer, '{"loggedIn":true}');
  // Once the script has finished, the runtime is refreshed a second way: by the completed check,
  // without another request.
  await vi.waitFor(() => expect(refreshCredentials).toHaveBeenCalledTimes(1));
  expect(await detect()).toMatchObject({ claude: { valid: true } });
});

it("OpenRouter's models stay as available as before if OpenRouter can't be reached after a restart", async () => {
  refreshCredentials.mockReset().mockResolvedValue();
  const accounts = new SimulatedAccounts();
  const online = await accounts.start();
  onTestFinished(() => accounts.stop());
  // Stands for a site that can't be reached, so the restart has to rely on what was saved before.
  const offline = { VOSTREL_OPENROUTER_SITE: 'http://127.0.0.1:1' };
  accounts.secrets.push('first-key', 'second-key');
  const saveKey = (openrouter: string) =>
    credentials.store.saveLocalProviderCredentials('ada', { openrouter });
  /** Starts the application, and returns which of OpenRouter's models the agent runtime may use. */
  const getModelsAfterRestart = async (env: Record<string, string>) => {
    const { forRuntime, store } = createCredentials(env);
    const { metadata } = await forRuntime.getLocalProviderCredentialSnapshot();
    // Waits until the answer has been saved, because the store runs its operations one after the other.
    await store.readLocalProviderCredentialSnapshot('ada');
    // In this test, null is the result while the account has credits, and an empty list is the
    // result without credits.
    return metadata.openrouter?.available_model_ids;
  };

  await saveKey('first-key');
  expect(await getModelsAfterRestart(online)).toBeNull();
  expect(await getModelsAfterRestart(offline)).toBeNull();
  accounts.credits = 0;
  expect(await getModelsAfterRestart(online)).toEqual([]);
  // The empty list comes from the previous online start. If it hadn't been saved, this start would
  // give null.
  expect(await getModelsAfterRestart(offline)).toEqual([]);
  accounts.credits = 10;
  expect(await getModelsAfterRestart(online)).toBeNull();
  expect(await getModelsAfterRestart(offline)).toBeNull();

  accounts.credits = 0;
  await getModelsAfterRestart(online);
  // The saved empty list belonged to the first key. A new key must not inherit it, so the result
  // is null although nothing could be checked.
  await saveKey('second-key');
  expect(await getModelsAfterRestart(offline)).toBeNull();
});
