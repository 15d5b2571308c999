/*
 * Tests the diagnostics routes over HTTP, with a new service and an empty log folder for each
 * test. The first test follows the revisions of a consent, the second one the files that uploaded
 * logs leave in the folder.
 */
import { mkdtemp, readdir, rm, utimes } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { eventually } from '../../../tests/eventually';
import { startTestService, type TestService } from '../test-service';

let folder: string;
let service: TestService;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'shared-logs-'));
  service = await startTestService(undefined, { diagnosticsFolder: folder });
});
afterEach(async () => {
  await service.close();
  await rm(folder, { recursive: true });
});

const device = { 'X-Vostrel-Device-Id': 'laptop' };
const change = (state: string, expected_revision: number, change_id: string) => ({
  state,
  policy_version: 'v1',
  expected_revision,
  change_id,
});

it('the consent to share logs is stored separately for each account and computer', async () => {
  const host = await service.signIn('host');
  const decide = (...of: Parameters<typeof change>) =>
    host.request('PUT', '/diagnostics/consent', change(...of), device);
  expect(await host.json('GET', '/diagnostics/consent', undefined, device)).toMatchObject({
    state: 'unset',
    revision: 0,
    enabled: false,
    upload_available: true,
  });
  const first = await (await decide('allowed', 0, 'one')).json();
  expect(first).toMatchObject({ state: 'allowed', revision: 1, enabled: true });
  // Repeats the change with the ID `one`. The revision is 1 by now, but the known ID is recognized
  // before the revisions are compared, so the stored answer returns instead of a 409.
  expect(await (await decide('allowed', 0, 'one')).json()).toEqual(first);
  // A new ID with the outdated revision 0 is a real conflict.
  expect((await decide('denied', 0, 'two')).status).toBe(409);
  expect(await (await decide('denied', 1, 'three')).json()).toMatchObject({
    revision: 2,
    consent_epoch: null,
    enabled: false,
  });
  const elsewhere = { 'X-Vostrel-Device-Id': 'desk' };
  expect(await host.json('GET', '/diagnostics/consent', undefined, elsewhere)).toMatchObject({
    revision: 0,
  });
});

it('shared logs are kept for 30 days, and are refused without the user’s consent', async () => {
  const host = await service.signIn('host');
  const { consent_epoch } = await host.json<{ consent_epoch: string }>(
    'PUT',
    '/diagnostics/consent',
    change('allowed', 0, 'one'),
    device,
  );
  const send = async (text: string, epoch = consent_epoch) =>
    (
      await host.request('POST', '/diagnostics/v1/logs', text, {
        ...device,
        'X-Vostrel-Diagnostics-Epoch': epoch,
      })
    ).status;
  expect(await Promise.all([send('a'), send('b')])).toEqual([200, 200]);
  // Sending the same text again succeeds but must not add a file, so the folder still contains two
  // files below.
  expect(await send('a')).toBe(200);
  expect(await send('c', 'an earlier one')).toBe(403);
  const [old = ''] = await readdir(folder);
  expect(await readdir(folder)).toHaveLength(2);

  // `utimes` expects seconds, hence the division. An age of 31 days is just past the 30 days for
  // which logs are kept.
  const month = Date.now() / 1000 - 31 * 24 * 60 * 60;
  await utimes(join(folder, old), month, month);
  await service.restart();
  // The old file may be deleted after the restart has finished, so the test waits for it.
  await eventually(async () => expect(await readdir(folder)).toHaveLength(1));
});
