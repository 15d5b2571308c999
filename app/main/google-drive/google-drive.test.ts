/*
 * Tests the Google Drive connection and tools end to end against simulated Google accounts, with a
 * fake desktop shell and a credential store in a temporary folder. Connection tests go through the
 * IPC channels, while tool tests go through the adapter and the permission broker, where helpers
 * play the user who answers the prompt. The variables below are rebuilt before each test, and
 * tests change some of them halfway through to imitate events such as a switch of account.
 */
import { mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { ToolRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import { PermissionBroker } from 'vostrel-sidecar-runtime/services/permission-broker';
import { SimulatedAccounts } from '../../../tests/simulated-accounts';
import { googleDriveChannels } from '../../shared/channels/google-drive';
import type { PermissionDecision, PermissionPrompt } from '../../shared/permission-prompt';
import { createFakeDesktopShell } from '../../shell/fake';
import { createSealedSecrets } from '../credentials/sealed-secrets';
import { isTextType } from './drive-files';
import { setupGoogleDriveIpc } from './google-drive-channels';
import { GoogleDriveCredentialStore } from './google-drive-credential-store';
import { GoogleDriveService } from './google-drive-service';
import { GoogleDriveToolAdapter } from './google-drive-tool-adapter';
import { requestGoogleDriveToolApproval } from './request-drive-approval';

let folder: string;
let accounts: SimulatedAccounts;
let env: Record<string, string>;
/**
 * The Vostrel account that is signed in. The service gets it through a function, so an assignment
 * in the middle of a test takes effect at the service's next lookup.
 */
let account: string | null;
let shell: ReturnType<typeof createFakeDesktopShell>;
let store: GoogleDriveCredentialStore;
let service: GoogleDriveService;
let broker: PermissionBroker<PermissionPrompt, PermissionDecision>;
const catalogChanged = vi.fn(async (_reason: string) => {});

beforeEach(async () => {
  for (const level of ['info', 'warn'] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
  folder = await mkdtemp(join(tmpdir(), 'drive-'));
  accounts = new SimulatedAccounts();
  env = await accounts.start();
  account = 'ann';
  shell = createFakeDesktopShell();
  store = new GoogleDriveCredentialStore(folder, createSealedSecrets(shell.secrets));
  const getVostrelAccountId = () => account;
  service = new GoogleDriveService({
    store,
    getVostrelAccountId,
    env,
    openUrl: shell.opener.openUrl,
  });
  broker = new PermissionBroker();
  // The mock is created once for all tests, so calls from an earlier test must be cleared before
  // they are counted.
  catalogChanged.mockClear();
  setupGoogleDriveIpc(shell.channels, service, catalogChanged);
});
afterEach(async () => {
  accounts.stop();
  await rm(folder, { recursive: true });
  vi.restoreAllMocks();
});

/**
 * Plays a whole connection. The channel call can't be awaited at once, because it finishes only
 * after the page it opens has been confirmed. Taking the URL out of the list with shift() keeps a
 * later connection from picking up an old page. The answer changes what the simulated callback
 * sends, and shown is the page the user sees at the end.
 */
async function connect(googleAccount = 'g-1', answer = {}) {
  accounts.googleAccount = googleAccount;
  const connected = shell.call(googleDriveChannels.connect);
  const page = await vi.waitFor(() => {
    const url = shell.opener.openedUrls.shift();
    expect(url).toBeDefined();
    return String(url);
  });
  const shown = await accounts.confirmConnection(page, answer);
  return { ...(await connected), shown };
}

/**
 * Looks up the account's folder name instead of assuming it, and takes the first entry. This is
 * enough while a single Vostrel account has stored connections.
 */
const connectionsFile = async () => {
  const [name] = await readdir(join(folder, 'google-drive', 'accounts'));
  return join(folder, 'google-drive', 'accounts', String(name), 'connections.json');
};

describe('connecting Google Drive', () => {
  it('stores each account once, with an encrypted token, until it is disconnected', async () => {
    expect(await connect()).toMatchObject({
      success: true,
      configured: true,
      connections: [{ connected: true, googleAccountEmail: 'g-1@example.com' }],
      shown: expect.stringContaining('Google Drive is connected'),
    });
    await connect('g-2');
    // Connecting g-1 a second time must update its entry, not add a third one or move it behind
    // g-2.
    const again = await connect('g-1');
    expect(again.connections.map(({ googleAccountId }) => googleAccountId)).toEqual(['g-1', 'g-2']);
    // Three connections succeeded but two notifications are expected, as many as there are
    // distinct accounts.
    expect(catalogChanged.mock.calls).toEqual([['google-drive-connect'], ['google-drive-connect']]);
    const stored = await readFile(await connectionsFile(), 'utf8');
    for (const secret of accounts.secrets) expect(stored).not.toContain(secret);

    // With encryption unavailable, reading the status fails and a new connection fails in the step
    // that saves it. The comparison with the earlier content shows that the failed save left the
    // file as it was.
    shell.secrets.available = false;
    expect(await shell.call(googleDriveChannels.status)).toMatchObject({ success: false });
    expect(await connect('g-3')).toMatchObject({
      success: false,
      errorPhase: 'credential_persistence',
    });
    expect(await readFile(await connectionsFile(), 'utf8')).toBe(stored);
    shell.secrets.available = true;

    // An ID without a stored credential is skipped by the service, so both connections stay and
    // the call still succeeds.
    expect(await shell.call(googleDriveChannels.disconnect, 'unknown')).toMatchObject({
      connections: again.connections,
    });
    const left = await shell.call(googleDriveChannels.disconnect);
    expect(left).toMatchObject({ success: true, connections: [] });
    // One revocation each for g-1 and g-2. The earlier request for the unknown account must not
    // have sent one.
    expect(accounts.at('/revoke')).toHaveLength(2);
    // Just the rejection of readFile is matched here. An error from connectionsFile() would be
    // thrown before expect runs and fail the test, so the folder above must still exist.
    await expect(readFile(await connectionsFile())).rejects.toThrow('ENOENT');
  });

  it('removes a connection on request even if Google does not respond', async () => {
    await connect();
    accounts.ignoresRevocations = true;
    // The original function is kept because the mock would otherwise call itself without end. Each
    // timeout becomes 50 ms whatever length was asked for, so the wait for the unanswered
    // revocation is short.
    const { timeout } = AbortSignal;
    vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => timeout.call(AbortSignal, 50));
    expect(await service.disconnect('g-1')).toMatchObject({ connections: [] });
  });

  // Each row holds the altered callback, the expected result of the channel call, and text that
  // the browser page must show. In the second row the space and both angle brackets each turn into
  // an underscore, so "access <denied>" becomes "access__denied_" and can't act as markup on the
  // page. In the third row the callback itself is accepted, and the failure comes from exchanging
  // the code.
  it.each([
    [{ state: 'foreign' }, { error: 'Google OAuth state mismatch' }, 'did not match'],
    [
      { error: 'access <denied>' },
      {
        error: 'callback receipt failed. Google returned access__denied_.',
        errorPhase: 'callback_receipt',
      },
      'access__denied_',
    ],
    [
      { code: 'guessed' },
      { error: expect.stringContaining('HTTP 400'), errorPhase: 'token_exchange' },
      'token exchange',
    ],
  ])(
    'reports the failure after the callback %j, and works the next time',
    async (answer, expected, shown) => {
      const failed = await connect('g-1', answer);
      expect(failed).toMatchObject({ success: false, ...expected });
      expect(failed.shown).toContain(shown);
      // A failed attempt must leave nothing behind that blocks the next one.
      expect(await connect()).toMatchObject({ success: true });
    },
  );

  it('requires an OAuth client, and saves the connection for the Vostrel account that started it', async () => {
    const connected = shell.call(googleDriveChannels.connect);
    // An opened URL shows that the service has already noted ann as the owner, so the switch to
    // bob comes after that point.
    await vi.waitFor(() => expect(shell.opener.openedUrls).toHaveLength(1));
    account = 'bob';
    await accounts.confirmConnection(String(shell.opener.openedUrls.shift()));
    // The result lists the connections of the account signed in at the end. Bob has none, so the
    // list is empty although the connection succeeded, and the check below finds it under ann.
    expect(await connected).toMatchObject({ success: true, connections: [] });
    account = 'ann';
    expect((await service.status()).connections).toHaveLength(1);
    // The service holds this same object and reads it on each call, so the change works without a
    // new service. A secret of blanks counts as missing.
    env.VOSTREL_GOOGLE_DRIVE_OAUTH_CLIENT_SECRET = ' ';
    expect(await shell.call(googleDriveChannels.connect)).toMatchObject({
      success: false,
      configured: false,
      error: 'Google Drive OAuth client ID and secret are not configured',
    });
  });
});

describe('the Google Drive tools', () => {
  // Built anew for each call, so that it uses the service and broker of the current test.
  const adapter = () =>
    new GoogleDriveToolAdapter(service, (request, { requestId, signal }) =>
      requestGoogleDriveToolApproval(request, { service, broker, requestId, signal }),
    );
  /** Calls a tool. The arguments have the same format as in a message from the agent runtime. */
  const call = (tool: string, args: object = {}, signal = new AbortController().signal) =>
    adapter().execute(ToolRequest.fromJSON({ [tool]: args, toolCallId: 't' }), {
      requestId: 'r',
      signal,
    });
  // Waits until a prompt is open and returns it unanswered, which lets a test change something
  // while the user is still deciding.
  const question = () =>
    vi.waitFor(() => {
      const [prompt] = broker.snapshot().prompts;
      expect(prompt).toBeDefined();
      return prompt as PermissionPrompt;
    });
  // Settles the open prompt for request r, the ID that each call here uses. A different choiceId
  // imitates a reply that allows the call but names a choice that wasn't offered.
  const answer = async (allowed: boolean, choiceId = allowed ? 'allow_once' : '') => {
    const prompt = await question();
    await broker.claim('r')?.settleLocally?.({ requestId: 'r', allowed, reason: '', choiceId });
    return prompt;
  };
  const allow = async (tool: string, args: object = {}) => {
    const called = call(tool, args);
    called.catch(() => {});
    // A call that fails before it asks anything would leave answer() waiting for a prompt. The
    // race passes that failure on at once, and gives a null prompt if the call finishes without
    // asking.
    const prompt = await Promise.race([answer(true), called.then(() => null)]);
    const outcome = (await called)?.outcome;
    return { prompt, result: outcome && Object.values(outcome)[1] };
  };
  const DENIED = { outcome: { failure: { code: 'permission_denied', recoverable: false } } };

  // Runs after the outer setup, so ann starts each test here with g-1 as the sole connection.
  beforeEach(async () => {
    await connect();
    accounts.files.set('f1', { id: 'f1', name: 'Plan', mimeType: 'text/plain', content: 'abcdef' });
    accounts.files.set('dir', { id: 'dir', name: 'Work', mimeType: 'folder' });
  });

  it('show the user what a call will do, and carry it out after approval', async () => {
    const { prompt, result } = await allow('google_drive_list');
    expect(prompt).toMatchObject({
      command: 'list files: Google Drive',
      reason: 'Account: g-1@example.com. Target: Google Drive.',
      risk: 'medium',
      choices: [{ label: 'Allow list files' }],
    });
    expect(result).toMatchObject({ success: true, files: [{ name: 'Plan' }, { name: 'Work' }] });
    const listed = accounts.at('/files').at(-1)?.query;
    // The call gave no arguments, so these are the defaults: files in the trash are left out and a
    // page holds 50.
    expect([listed?.get('q'), listed?.get('pageSize')]).toEqual(['trashed = false', '50']);

    await allow('google_drive_search', { query: 'a or b', name_contains: "it's" });
    // String.raw keeps the backslash, which escapes the apostrophe so that it doesn't end the
    // quoted name in the query.
    expect(accounts.at('/files').at(-1)?.query.get('q')).toBe(
      String.raw`a or b and name contains 'it\'s' and trashed = false`,
    );

    const moved = await allow('google_drive_move', {
      file_id: 'f1',
      name: 'Draft',
      add_parent_id: 'dir',
    });
    // The prompt shows the names of the file and folder, though the call gave just the IDs f1 and
    // dir.
    expect(moved.prompt?.command).toBe(
      'move a file: Plan Rename “Plan” to “Draft”. Add to folder: “Work”.',
    );
    // The content has six characters, so a limit of 4 bytes returns "abcd" and sets truncated. The
    // name Draft confirms that the move above was carried out.
    const read = await allow('google_drive_read', { file_id: 'f1', max_bytes: 4 });
    expect(read.result).toMatchObject({
      file: { name: 'Draft' },
      content: 'abcd',
      contentEncoding: 'utf-8',
      truncated: true,
    });
    // The text has 5 characters but 7 bytes in UTF-8, so a mix-up of the two lengths or a wrong
    // encoding would show in the stored content.
    const created = await allow('google_drive_create', { name: 'new', content: 'Grüße' });
    expect(created.result).toMatchObject({ success: true, file: { name: 'new' } });
    // A Map keeps insertion order, so the last file is the one just created.
    expect([...accounts.files.values()].at(-1)).toMatchObject({ content: 'Grüße' });

    const deleted = await allow('google_drive_delete', { file_id: 'f1', permanent: true });
    expect(deleted.prompt).toMatchObject({
      risk: 'critical',
      choices: [{ label: 'Permanently delete “Draft”' }],
      reason: expect.stringMatching(/permanently deletes the file and cannot be undone\.$/),
    });
    expect(accounts.files.has('f1')).toBe(false);
  });

  it('change nothing if the user denied or canceled the call, or allowed it for another account', async () => {
    // Each refusal below uses the same permanent deletion, so a single check at the end, that f1
    // still exists, covers them all.
    const remove = (signal?: AbortSignal) =>
      call('google_drive_delete', { file_id: 'f1', permanent: true }, signal);
    for (const refuse of [() => answer(false), () => answer(true, 'something_else')]) {
      const refused = remove();
      await refuse();
      expect(await refused).toMatchObject(DENIED);
    }
    const ending = new AbortController();
    const withdrawn = remove(ending.signal);
    await question();
    // The abort comes while the prompt is open. It must end the call as denied and also take the
    // prompt away.
    ending.abort();
    expect(await withdrawn).toMatchObject(DENIED);
    expect(broker.snapshot().prompts).toEqual([]);

    const [ann] = (await service.status()).connections;
    // Gives bob a working entry of his own, so a refusal after the switch can't be explained by a
    // missing connection.
    const ofBob = { ...ann, googleAccountId: 'g-9', refreshToken: 'x' } as never;
    await store.saveCredential('bob', ofBob);
    const switched = remove();
    await question();
    account = 'bob';
    await answer(true);
    expect(await switched).toMatchObject(DENIED);
    account = 'ann';

    // Here the Vostrel account stays the same, but its Google account changes from g-1 to g-9
    // during the prompt. The call names no account, so the permission given for g-1 must not carry
    // over to g-9.
    const replaced = remove();
    await question();
    await store.deleteCredential('ann', 'g-1');
    await store.saveCredential('ann', ofBob);
    await answer(true);
    expect(await replaced).toMatchObject(DENIED);
    await store.deleteCredential('ann', 'g-9');
    expect(accounts.files.has('f1')).toBe(true);
    // With no connection left there is nothing to show in a prompt, so the call rejects instead of
    // returning a denied result.
    await expect(remove()).rejects.toThrow('Connect Google Drive in desktop settings first.');
  });

  it('fail for unknown files, invalid MIME types and ambiguous accounts', async () => {
    // The file is looked up for the prompt, so an unknown ID rejects before the user is asked.
    await expect(call('google_drive_read', { file_id: 'none' })).rejects.toThrow('File not found');
    // CR LF ends a header line, so this type would add a header of its own if it were sent
    // unchecked. The error arises after approval, where the service turns it into a result with
    // success set to false instead of a rejection.
    const forged = { name: 'a', content: 'b', mime_type: 'text/plain\r\nX: y' };
    expect((await allow('google_drive_create', forged)).result).toMatchObject({
      success: false,
      error: {
        code: 'google_drive_error',
        message: 'The MIME type contains characters that are not allowed.',
      },
      connection: { connected: false },
    });
    // With two connections, a call that names no account is ambiguous and must be rejected.
    await connect('g-2');
    await expect(call('google_drive_list')).rejects.toThrow('Specify google_account_id.');
  });
});

// Parameters after the semicolon don't matter, and a +xml suffix counts as text. The long office
// type also contains "xml" but is not text, so a plain search for those letters would give the
// wrong answer.
it.each([
  ['text/plain; charset=utf-8', true],
  ['application/json', true],
  ['image/svg+xml', true],
  ['application/vnd.openxmlformats-officedocument.wordprocessingml.document', false],
  ['application/pdf', false],
])('isTextType(%s) returns %s', (type, isText) => expect(isTextType(type)).toBe(isText));
