/*
 * Takes attachments through their whole life over HTTP, from the announcement to the deletion, and
 * looks at the files that remain on disk. The announce helper registers a file and returns
 * functions for sending its bytes and completing it, so that each test can choose, repeat or skip
 * these steps. The tests share one chat and depend on their order: the first needs a chat without
 * a title, and the last deletes the chat.
 */
import { createHash, randomUUID } from 'node:crypto';
import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest';
import { startTestService, type TestCaller, type TestService } from '../test-service';

let service: TestService;
let host: TestCaller;
let base: string;
let folder: string;

beforeAll(async () => {
  service = await startTestService((dataFolder) => {
    // Remembers where the service keeps the files, because the last test inspects and changes that
    // folder directly.
    folder = join(dataFolder, 'attachments');
  });
  host = await service.signIn('host');
  const { id } = await host.json<{ id: string }>('POST', '/chat/conversations', {});
  base = `/chat/conversations/${id}/attachments`;
});
afterAll(() => service.close());

const sha256 = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');

/**
 * The announced size can differ from the real length, so a test can claim a huge file without
 * creating one. After a refusal only the status is useful, because the response then contains no
 * upload address.
 */
async function announce(bytes: Uint8Array, size = bytes.length) {
  // A UUID without its hyphens has 32 hexadecimal digits, which is the form that the service
  // requires after "att_".
  const attachment_id = `att_${randomUUID().replaceAll('-', '')}`;
  const content_hash = sha256(bytes);
  const response = await host.request(
    'POST',
    `${base}/uploads`,
    { filename: 'notes.txt', size, mime_type: 'text/plain', content_hash },
    { 'X-Vostrel-Attachment-Id': attachment_id },
  );
  const ticket = (await response.json()) as {
    attachment_id: string;
    upload_url: string;
    method: string;
    headers: Record<string, string>;
  };
  const complete = () =>
    host.request('POST', `${base}/uploads/${attachment_id}/complete`, {
      attachment_id,
      content_hash,
    });
  const send = (body: Uint8Array, url = ticket.upload_url) =>
    fetch(url, { method: ticket.method, headers: ticket.headers, body: new Uint8Array(body) });
  return { status: response.status, ticket, complete, send };
}

describe('an attachment', () => {
  it('gives a chat its title if the first prompt has no text', async () => {
    const { complete, send } = await announce(new Uint8Array([1]));
    await send(new Uint8Array([1]));
    await complete();
    const chat = base.replace('/attachments', '');
    const titleOfChat = async () => (await host.json<{ title: string | null }>('GET', chat)).title;
    expect(await titleOfChat()).toBeNull();
    // With empty content, the file name is all that is left to make a title from.
    const command = { command_id: 'first', kind: 'send', content: '' };
    const id = chat.split('/').at(-1);
    await host.json('POST', `/agents/conversation-actors/${id}/commands`, { command });
    expect(await titleOfChat()).toBe('notes.txt');
  });

  it('can be read after a restart, until it is deleted', async () => {
    // A file with the maximum size.
    const bytes = new Uint8Array(10 * 1024 * 1024).fill(7);
    const { ticket, complete, send } = await announce(bytes);
    // The record exists, but no bytes have arrived yet, so completing is refused until the file
    // has been sent.
    expect((await complete()).status).toBe(409);
    expect((await send(bytes)).ok).toBe(true);
    expect(await (await complete()).json()).toMatchObject({
      attachment_id: ticket.attachment_id,
      status: 'ready',
      size: bytes.length,
      content_hash: sha256(bytes),
    });
    await service.restart();
    // Makes deleting the chat fail. Its files must still exist afterwards.
    await service.refuseWrite('DELETE ON conversations', async () => {
      expect((await host.request('DELETE', base.replace('/attachments', ''))).status).toBe(500);
    });
    const content = `${base}/by-id/${ticket.attachment_id}/content`;
    const read = new Uint8Array(await (await host.request('GET', content)).arrayBuffer());
    expect(sha256(read)).toBe(sha256(bytes));
    const check = () =>
      host.json<{ allowed: boolean }>('POST', `${base}/preflight`, {
        attachment_ids: [ticket.attachment_id],
      });
    expect((await check()).allowed).toBe(true);
    await host.json('DELETE', `${base}/${ticket.attachment_id}`);
    expect((await check()).allowed).toBe(false);
    expect((await host.request('GET', content)).status).toBe(404);
  });

  it('is refused if its content does not match the announced hash, its signature is forged, or the file is too large', async () => {
    const bytes = new TextEncoder().encode('hello');
    const { ticket, send } = await announce(bytes);
    // "hullo" is as long as "hello", so the size check passes and only the hash reveals the
    // difference.
    expect((await send(new TextEncoder().encode('hullo'))).status).toBe(400);
    const forged = new URL(ticket.upload_url);
    // The new expiry lies about eleven days ahead, so the refusal can't be due to an expired
    // address. The signature still belongs to the old expiry.
    forged.searchParams.set('expires', String(Date.now() + 1e9));
    expect((await send(bytes, forged.href)).status).toBe(403);
    // Only the announced size is one byte over the limit. The content has five bytes, which shows
    // that the refusal comes before any upload.
    expect((await announce(bytes, 10 * 1024 * 1024 + 1)).status).toBe(413);
  });

  it('can be uploaded again while another upload of the same file is still running', async () => {
    const bytes = new Uint8Array(1024 * 1024).fill(8);
    const { complete, send } = await announce(bytes);
    // The attachment isn't complete yet, so all three requests may write the same file at the same
    // time.
    const answers = await Promise.all([send(bytes), send(bytes), send(bytes)]);
    expect(answers.map(({ status }) => status)).toEqual([204, 204, 204]);
    expect((await complete()).status).toBe(200);
    // The attachment is ready by now. Sending it again still succeeds, but the service no longer
    // writes the file.
    expect((await send(bytes)).status).toBe(204);
  });

  it('leaves no file behind after its upload has expired or its chat was deleted', async () => {
    const bytes = new TextEncoder().encode('hello');
    const kept = await announce(bytes);
    await kept.send(bytes);
    await kept.complete();
    // This upload is sent but never completed, so its record stays "announced" and can expire,
    // unlike the record of the kept file.
    const broken = await announce(bytes);
    await broken.send(bytes);
    const files = () => readdirSync(folder);
    expect(files()).toContain(broken.ticket.attachment_id);
    // Imitates a partly written file. No record has this name as its ID, so the service deletes
    // the file when it starts.
    writeFileSync(join(folder, `${kept.ticket.attachment_id}.tmp-of-a-killed-service`), 'hel');

    // 25 hours exceed the 24 hours that an incomplete upload may last. Only Date is faked, because
    // the restart and its requests may need real timers to finish.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 25 * 60 * 60_000 });
    await service.restart().finally(() => vi.useRealTimers());
    await service.restart();
    const stays = expect.stringMatching(/^att_[0-9a-f]{32}$/);
    // Comparing the list with as many matchers as it has entries checks each name, however many
    // files there are. The test has to wait because the service doesn't wait for these deletions
    // when it starts.
    await vi.waitFor(() => expect(files()).toEqual(files().map(() => stays)));
    await vi.waitFor(() => expect(files()).not.toContain(broken.ticket.attachment_id));
    expect(files()).toContain(kept.ticket.attachment_id);

    await host.json('DELETE', base.replace('/attachments', ''));
    await vi.waitFor(() => expect(files()).toEqual([]));
  });
});
