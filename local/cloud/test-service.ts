import { mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import Database from 'libsql';
import { removeFolderWithRetries } from '../../base/node/remove-folder-fixture';
import { type CloudService, type CloudServiceOptions, startCloudService } from './cloud-service';
import type { Profile } from './sign-in/accounts';
import { connectRealtimeClient, connectSimulatedAgentRuntime } from './test-clients';

/** A signed-in user, in whose name a test sends requests. */
export interface TestCaller {
  id: string;
  token: string;
  signOut(): Promise<unknown>;
  request(
    method: string,
    path: string,
    body?: unknown,
    headers?: Record<string, string>,
  ): Promise<Response>;
  /** Returns the JSON of a successful response, and throws an error for any other. */
  json<Answer = Record<string, never>>(
    method: string,
    path: string,
    body?: unknown,
    headers?: Record<string, string>,
  ): Promise<Answer>;
}

export interface TestService {
  address: string;
  dataFolder: string;
  signIn(profile: Profile): Promise<TestCaller>;
  /** Makes one kind of database write fail during `work`. `write` names it, such as "DELETE ON projects". */
  refuseWrite(write: string, work: () => Promise<unknown>, reason?: string): Promise<void>;
  restart(): Promise<void>;
  /** Ends the service, but keeps its data folder. */
  stop(): Promise<void>;
  /** Ends the service, and deletes its data folder. */
  close(): Promise<void>;
}

/**
 * Starts the whole service in this process, with a data folder of its own. `prepareDataFolder` can write data into the
 * folder first.
 */
export async function startTestService(
  prepareDataFolder = (_dataFolder: string) => {},
  options: Partial<CloudServiceOptions> = {},
): Promise<TestService> {
  const dataFolder = await mkdtemp(join(tmpdir(), 'cloud-'));
  prepareDataFolder(dataFolder);
  const start = () => startCloudService({ dataFolder, runMode: 'test', faults: true, ...options });
  let running: CloudService = await start();
  const { address } = running;

  return {
    address,
    dataFolder,
    async signIn(profile) {
      const answer = await fetch(`${address}/auth/dev-login`, {
        method: 'POST',
        body: JSON.stringify({ profile }),
      });
      const session = (await answer.json()) as {
        user: { id: string };
        access_token: string;
        refresh_token: string;
      };
      const request: TestCaller['request'] = (method, path, body, headers) =>
        fetch(address + path, {
          method,
          headers: { Authorization: `Bearer ${session.access_token}`, ...headers },
          body: body === undefined ? undefined : JSON.stringify(body),
        });
      return {
        id: session.user.id,
        token: session.access_token,
        signOut: () => request('POST', '/auth/logout', { refresh_token: session.refresh_token }),
        request,
        async json<Answer>(...request_: Parameters<TestCaller['request']>) {
          const response = await request(...request_);
          if (!response.ok) throw new Error(`${response.status} ${await response.text()}`);
          return (response.status === 204 ? null : await response.json()) as Answer;
        },
      };
    },
    async refuseWrite(write, work, reason = 'refused') {
      const database = new Database(join(dataFolder, 'cloud.db'));
      database.exec(
        `CREATE TRIGGER refused BEFORE ${write} BEGIN SELECT RAISE(ABORT, '${reason}'); END`,
      );
      try {
        await work();
      } finally {
        database.exec('DROP TRIGGER refused');
        database.close();
      }
    },
    async restart() {
      await running.close();
      running = await start();
      if (running.address !== address) {
        throw new Error(
          `The restart changed the cloud service’s address from ${address} to ${running.address}.`,
        );
      }
    },
    stop: () => running.close(),
    async close() {
      await running.close();
      await removeFolderWithRetries(dataFolder);
    },
  };
}

/** Returns the description of a project folder, as a desktop application would send it. */
export const createTestCheckout = (device: string, folder: string) => ({
  device_id: device,
  local_path: `/home/${folder}`,
  realpath_key: `path:/home/${folder}`,
  git_remote_fingerprint: `sha256:remote-${folder}`,
  git_root_fingerprint: `sha256:root-${folder}`,
  checkout_kind: 'unknown',
  origin_runtime_id: `runtime-of-${device}`,
});

export const connectRuntimeToTestService = (
  { address }: TestService,
  caller: TestCaller,
  runtimeId: string,
) => connectSimulatedAgentRuntime(address, caller.token, runtimeId);

/** Subscribes to a channel, and collects all messages from now on. */
export async function subscribeAndCollectMessages(
  { address }: TestService,
  caller: TestCaller,
  channel: string,
) {
  const client = connectRealtimeClient(address, () =>
    caller.request('POST', '/auth/centrifugo-token'),
  );
  const heard: Record<string, unknown>[] = [];
  const subscription = client.newSubscription(channel);
  subscription.on('publication', ({ data }) => heard.push(data));
  subscription.subscribe();
  await subscription.ready();
  return { heard, close: () => client.disconnect() };
}
