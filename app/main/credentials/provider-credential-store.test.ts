import { mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { createFakeDesktopShell } from '../../shell/fake';
import { createAccountFilePathGetters } from './account-paths';
import { createProviderCredentialStore } from './provider-credential-store';
import { createSealedSecrets } from './sealed-secrets';

const OPENAI = 'sk-openai-key-1234';
const ANTHROPIC = 'sk-ant-key-5678';

let home: string;
beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'keys-'));
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(async () => {
  await rm(home, { recursive: true });
  vi.restoreAllMocks();
});

function createStore() {
  const { secrets } = createFakeDesktopShell();
  const folders = createAccountFilePathGetters(home);
  return {
    secrets,
    folders,
    store: createProviderCredentialStore(folders, createSealedSecrets(secrets)),
  };
}

/** Writes the account's file directly, to simulate a file from an earlier version or a manual change. */
async function writeStoredFile(content: unknown): Promise<string> {
  const path = await createStore().folders.providerCredentialPath('ann');
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, typeof content === 'string' ? content : JSON.stringify(content));
  return path;
}

describe('API keys', () => {
  it('are stored encrypted in a private file, with the results of their validation', async () => {
    const { store, folders } = createStore();
    const checked = { validation_status: 'valid', redacted_label: '' } as const;
    await Promise.all([
      store.saveLocalProviderCredentials('ann', { openai: ` ${OPENAI} ` }, { openai: checked }),
      store.saveLocalProviderCredentials('ann', { anthropic: ANTHROPIC, openai: '  ' }),
    ]);
    const { credentials, metadata } = await store.readLocalProviderCredentialSnapshot('ann');
    expect(credentials).toEqual({
      openai: { api_key: OPENAI },
      anthropic: { api_key: ANTHROPIC },
    });
    const { updated_at } = metadata.openai ?? {};
    expect(metadata).toMatchObject({
      openai: { validation_status: 'valid', redacted_label: 'sk-o...1234' },
      anthropic: { validation_status: 'unverified', last_validated_at: null },
    });
    expect(metadata.openai?.last_validated_at).toBe(updated_at);

    const path = await folders.providerCredentialPath('ann');
    expect(path).toMatch(/\.vostrel\/accounts\/[0-9a-f]{32}\/credentials\/providers\.json$/);
    expect(await readFile(path, 'utf8')).not.toMatch(/sk-(openai|ant)-/);
    expect((await stat(path)).mode & 0o777).toBe(0o600);
    expect((await stat(dirname(path))).mode & 0o777).toBe(0o700);
    expect(await readdir(dirname(path))).toEqual(['providers.json']);

    await store.deleteLocalProviderCredential('ann', 'openai');
    const left = await store.readLocalProviderCredentialSnapshot('ann');
    expect(Object.keys(left.metadata)).toEqual(['anthropic']);
    expect(await store.readLocalProviderCredentialSnapshot('bob')).toMatchObject({ metadata: {} });
  });

  it('are neither lost nor replaced while the key store is locked', async () => {
    const { store, secrets, folders } = createStore();
    await store.saveLocalProviderCredentials('ann', { openai: OPENAI });
    const before = await readFile(await folders.providerCredentialPath('ann'), 'utf8');
    secrets.available = false;
    const locked = 'The operating system’s key store is not available.';
    await expect(store.readLocalProviderCredentialSnapshot('ann')).rejects.toThrow(locked);
    await expect(
      store.saveLocalProviderCredentials('ann', { anthropic: ANTHROPIC }),
    ).rejects.toThrow(locked);
    expect(await readFile(await folders.providerCredentialPath('ann'), 'utf8')).toBe(before);
    secrets.available = true;
    const { credentials } = await store.readLocalProviderCredentialSnapshot('ann');
    expect(credentials).toEqual({ openai: { api_key: OPENAI } });
  });

  it("that can't be decrypted anymore count as missing, and can be entered again", async () => {
    const { store } = createStore();
    const entry = { redacted_label: 'a...b', validation_status: 'valid' };
    await writeStoredFile({
      version: 2,
      providers: { openai: { ...entry, sealed_api_key: 'Zm9yZWlnbg==' } },
    });
    expect(await store.readLocalProviderCredentialSnapshot('ann')).toMatchObject({
      credentials: {},
      metadata: { openai: { redacted_label: 'a...b', validation_status: 'invalid' } },
    });
    await store.saveLocalProviderCredentials('ann', { openai: OPENAI });
    const { credentials } = await store.readLocalProviderCredentialSnapshot('ann');
    expect(credentials.openai).toEqual({ api_key: OPENAI });
  });

  it('that earlier versions stored unencrypted are kept, and encrypted', async () => {
    const { store } = createStore();
    const entry = { redacted_label: 'x', validation_status: 'valid', last_validated_at: null };
    const path = await writeStoredFile({
      version: 1,
      providers: {
        openai: { ...entry, encryption: 'plain', api_key_blob: OPENAI },
        google: { ...entry, encryption: 'other', api_key_blob: 'unreadable' },
      },
    });
    const snapshot = {
      credentials: { openai: { api_key: OPENAI } },
      metadata: {
        openai: { validation_status: 'valid' },
        google: { validation_status: 'invalid' },
      },
    };
    expect(await store.readLocalProviderCredentialSnapshot('ann')).toMatchObject(snapshot);
    expect(await readFile(path, 'utf8')).not.toContain(OPENAI);
    expect(await store.readLocalProviderCredentialSnapshot('ann')).toMatchObject(snapshot);

    await writeStoredFile({ version: 2, providers: { openai: { ...entry, api_key: OPENAI } } });
    expect((await store.readLocalProviderCredentialSnapshot('ann')).credentials).toEqual({
      openai: { api_key: OPENAI },
    });
    await store.saveLocalProviderCredentials('ann', {});
    expect(await readFile(path, 'utf8')).not.toContain(OPENAI);
    expect(
      (await store.readLocalProviderCredentialSnapshot('ann')).credentials.openai,
    ).toBeDefined();
  });
});

it("the files that an earlier version saved for an account are moved to the account's new folder", async () => {
  const { accountDir, checkpointRepositoryPath } = createAccountFilePathGetters(home);
  const accounts = join(home, '.vostrel', 'accounts');
  await mkdir(join(accounts, 'ann'), { recursive: true });
  await writeFile(join(accounts, 'ann', 'file'), '');
  const folders = await Promise.all([accountDir('ann'), accountDir('ann'), accountDir('ann')]);
  expect(new Set(folders).size).toBe(1);
  expect(await readdir(String(folders[0]))).toEqual(['file']);

  await mkdir(join(home, 'foreign'));
  for (const id of ['../../foreign', '..', '.']) {
    expect(await accountDir(id)).toMatch(/[0-9a-f]{32}$/);
  }
  expect(await readdir(home)).toEqual(['.vostrel', 'foreign']);
  expect(await checkpointRepositoryPath('ann', 'proj_0123456789ab')).toBe(
    join(String(folders[0]), 'checkpoints', 'proj_0123456789ab.git'),
  );
  await expect(checkpointRepositoryPath('ann', 'proj_../x')).rejects.toThrow('Not a project id');
});
