/**
 * `npm run bench:credentials`: measures the delay that the main process adds when it changes the headers of the
 * window's requests. For comparison, it sends the same requests to `localhost`, where the headers stay unchanged.
 */
import { createHash } from 'node:crypto';
import { expect, it, onTestFinished, vi } from 'vitest';
import { TestApplication, TestCloud } from './application-fixture';
import { WAIT } from './eventually';
import { median } from './large-project';
import { callBridge, createCloudClient, signIn } from './signed-in-window';

const ROUNDS = 41;
const UPLOADS = 9;
const UPLOAD_BYTES = 10 * 1024 * 1024;

const print = (name: string, value: number) =>
  process.stdout.write(`${name}\t${value.toFixed(2)}\tx\n`);

it('measures the delay that the main process adds to requests from the window', async () => {
  const cloud = await TestCloud.start();
  onTestFinished(() => cloud.stop());
  const unwatched = cloud.address.replace('127.0.0.1', 'localhost');
  expect(unwatched).not.toBe(cloud.address);
  const application = await TestApplication.start(cloud.address);
  onTestFinished(() => application.remove());
  const page = await signIn(application, cloud);
  const accessToken = await vi.waitFor(async () => {
    const session = await callBridge<{ accessToken: string }>(page, 'auth.getSession');
    expect(session.accessToken).toBeTruthy();
    return session.accessToken;
  }, WAIT);
  const headers = { Authorization: `Bearer ${accessToken}` };

  /** Returns how many milliseconds a request takes in the page. */
  const time = (url: string, init: string): Promise<number> =>
    page.evaluate(`(async () => {
      const init = ${init};
      const start = performance.now();
      const response = await fetch(${JSON.stringify(url)}, init);
      await response.arrayBuffer();
      if (!response.ok) throw new Error(response.status + ' ' + response.url);
      return performance.now() - start;
    })()`);
  const compare = async (path: string) => {
    const init = JSON.stringify({ headers });
    const [watched, plain]: [number[], number[]] = [[], []];
    for (let round = 0; round < ROUNDS; round += 1) {
      watched.push(await time(cloud.address + path, init));
      plain.push(await time(unwatched + path, init));
    }
    return median(watched) / median(plain);
  };
  print('request-ratio', await compare('/auth/me'));
  // Waits until the application has searched this computer for credentials, which only happens once.
  await callBridge(page, 'credentials.detectMachine');
  print('provider-request-ratio', await compare('/config/credentials/providers'));

  const ask = await createCloudClient(cloud);
  const { id } = await ask('POST', '/chat/conversations', {});
  const content_hash = createHash('sha256').update(Buffer.alloc(UPLOAD_BYTES)).digest('hex');
  const upload = async (round: number, address?: string) => {
    const attachment = `att_${round.toString(16).padStart(32, '0')}`;
    const response = await fetch(`${cloud.address}/chat/conversations/${id}/attachments/uploads`, {
      method: 'POST',
      headers: {
        ...headers,
        'Content-Type': 'application/json',
        'X-Vostrel-Attachment-Id': attachment,
      },
      body: JSON.stringify({
        filename: 'large.bin',
        size: UPLOAD_BYTES,
        mime_type: 'application/octet-stream',
        content_hash,
      }),
    });
    const ticket = (await response.json()) as { upload_url: string; headers: object };
    const init = `{ method: 'PUT', credentials: 'omit', headers: ${JSON.stringify(ticket.headers)},
      body: new Blob([new Uint8Array(${UPLOAD_BYTES})]) }`;
    const { pathname, search } = new URL(ticket.upload_url);
    return time(address ? address + pathname + search : ticket.upload_url, init);
  };
  const [watched, plain]: [number[], number[]] = [[], []];
  for (let round = 0; round < UPLOADS; round += 1) {
    watched.push(await upload(2 * round));
    plain.push(await upload(2 * round + 1, unwatched));
  }
  print('upload-ratio', median(watched) / median(plain));
});
