import { type ChildProcess, spawn } from 'node:child_process';
import { constants } from 'node:fs';
import { access } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { delimiter, join } from 'node:path';
import { createInterface } from 'node:readline';
import { connect, credsAuthenticator, type NatsConnection } from 'nats';
import { succeeds } from '../../../base/common/succeeds';
import {
  ensurePrivateDirectory,
  writePrivateFileAtomically,
} from '../../../base/node/private-file';
import { createDesktopRequestSender, type RequestDesktop } from './desktop-requests';

// Loads the package's CommonJS version. Its ES module signs much more slowly, and clients would have to wait for that.
const {
  createAccount,
  createOperator,
  createUser,
  encodeAccount,
  encodeOperator,
  encodeUser,
  fmtCreds,
}: typeof import('nats-jwt') = createRequire(import.meta.url)('nats-jwt');

const START_WITHIN = 10_000;
/** Some operating systems install servers in folders that are not in a user's PATH. */
const USUAL_FOLDERS = ['/usr/local/bin', '/usr/local/sbin', '/usr/sbin', '/opt/homebrew/bin'];
/** How long a desktop may take to respond. The longest operations run for three minutes. */
const RESPONSE_WITHIN_NANOSECONDS = 10 * 60 * 1e9;

/**
 * The service sends pings to the message server, and replaces the server if it doesn't respond. Desktop applications
 * send pings more often, so they notice the failure earlier, and have disconnected before the server is replaced.
 */
const SERVICE_PING_OPTIONS = { pingInterval: 10_000, maxPingOut: 2 };

const NO_LIMITS = {
  conn: -1,
  subs: -1,
  data: -1,
  payload: -1,
  imports: -1,
  exports: -1,
  wildcards: true,
};

/**
 * The shell script that runs the message server. The script's standard input closes when the service's process ends for
 * any reason. The script then kills the server, which has no data to save.
 */
const SERVER_SCRIPT = `"$0" --config "$1" & server=$!
trap 'kill -9 $server 2>/dev/null; wait $server' EXIT
trap 'exit 1' INT TERM HUP
read -r farewell`;

export class MessageServerMissing extends Error {
  constructor() {
    super('Vostrel needs the program nats-server for this action. Install it, then try again.');
    this.name = 'MessageServerMissing';
  }
}

/** A running message server, and the connection of the cloud service to it. */
interface MessageServer {
  url: string;
  connection: NatsConnection;
  request: RequestDesktop;
  desktopCredentials(subject: string, expiresAt: Date): Promise<string>;
}

async function findMessageServer(): Promise<string> {
  const folders = [...(process.env.PATH ?? '').split(delimiter), ...USUAL_FOLDERS];
  for (const folder of folders.filter((name) => name !== '')) {
    const path = join(folder, 'nats-server');
    if (await succeeds(access(path, constants.X_OK))) {
      return path;
    }
  }
  throw new MessageServerMissing();
}

/** Waits until the server has started, and returns its address. The server chooses a free port itself. */
function waitForServerAddress(shell: ChildProcess): Promise<string> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error('nats-server did not start.')), START_WITHIN);
    let lastLine = '';
    if (shell.stderr) {
      createInterface({ input: shell.stderr }).on('line', (line) => {
        lastLine = line;
        const address = /Listening for client connections on (127\.0\.0\.1:\d+)/.exec(line)?.[1];
        if (!address) return;
        clearTimeout(timer);
        resolve(`nats://${address}`);
      });
    }
    shell.once('error', reject);
    shell.stderr?.once('close', () => {
      clearTimeout(timer);
      reject(new Error(`nats-server ended: ${lastLine}`));
    });
  });
}

/** Starts the message server when it is first needed, and again after it has ended. */
export function createRealtimeMessageServer(
  configurationFolder: string,
  findServerProgram = findMessageServer,
) {
  let currentServer: Promise<MessageServer> | null = null;
  let shell: ChildProcess | null = null;
  let closed = false;

  async function start(): Promise<MessageServer> {
    const program = await findServerProgram();
    const operator = createOperator();
    const account = createAccount();
    const accountKey = account.getPublicKey();
    // The server's system account reports which clients connect and disconnect.
    const system = createAccount();
    const notices = { name: 'clients', type: 'stream' as const };
    const noticesOf = (key: string) => `$SYS.ACCOUNT.${key}.*`;
    const accountToken = await encodeAccount(
      'vostrel',
      account,
      {
        limits: NO_LIMITS,
        imports: [{ ...notices, subject: noticesOf(accountKey), account: system.getPublicKey() }],
      },
      { signer: operator },
    );
    const systemToken = await encodeAccount(
      'system',
      system,
      {
        limits: NO_LIMITS,
        exports: [{ ...notices, subject: noticesOf('*'), account_token_position: 3 }],
      },
      { signer: operator },
    );
    const configuration = [
      'host: "127.0.0.1"',
      'port: -1',
      // Allows messages of 8 MB, because responses can contain whole diffs.
      'max_payload: 8MB',
      // The default of two seconds is too short for clients to sign in on a busy computer.
      'authorization: { timeout: 30 }',
      `operator: "${await encodeOperator('vostrel', operator)}"`,
      `system_account: ${system.getPublicKey()}`,
      'resolver: MEMORY',
      `resolver_preload: { ${accountKey}: "${accountToken}", ${system.getPublicKey()}: "${systemToken}" }`,
    ];
    await ensurePrivateDirectory(configurationFolder);
    const configurationFile = join(configurationFolder, 'nats-server.conf');
    await writePrivateFileAtomically(configurationFile, `${configuration.join('\n')}\n`);
    if (closed) throw new Error('The service is shutting down.');

    const started = spawn('/bin/sh', ['-c', SERVER_SCRIPT, program, configurationFile], {
      stdio: ['pipe', 'ignore', 'pipe'],
      // With a single thread, the server forwards messages sooner, because no other thread has to wake up.
      env: { ...process.env, GOMAXPROCS: '1' },
    });
    shell = started;
    // Ignores errors of writing to a shell that has ended.
    started.stdin?.on('error', () => {});
    try {
      const url = await waitForServerAddress(started);
      const user = createUser();
      const token = await encodeUser('service', user, account, {
        pub: { allow: ['host-actions.*'], deny: [] },
        sub: { allow: ['_INBOX.>', noticesOf(accountKey)], deny: [] },
      });
      const connection = await connect({
        servers: url,
        name: 'vostrel-cloud',
        authenticator: credsAuthenticator(fmtCreds(token, user)),
        reconnect: false,
        noAsyncTraces: true,
        ...SERVICE_PING_OPTIONS,
      });
      void connection.closed().then(() => {
        started.stdin?.end();
        if (shell === started) currentServer = null;
      });
      return {
        url,
        connection,
        request: await createDesktopRequestSender(connection, noticesOf(accountKey)),
        async desktopCredentials(subject, expiresAt) {
          const desktop = createUser();
          const desktopToken = await encodeUser(
            subject,
            desktop,
            account,
            {
              sub: { allow: [subject], deny: [] },
              pub: { allow: [], deny: ['>'] },
              resp: { max: 1, ttl: RESPONSE_WITHIN_NANOSECONDS },
            },
            { exp: Math.floor(expiresAt.getTime() / 1000) },
          );
          return new TextDecoder().decode(fmtCreds(desktopToken, desktop));
        },
      };
    } catch (error) {
      started.stdin?.end();
      throw error;
    }
  }

  return {
    running(): Promise<MessageServer> {
      currentServer ??= start().catch((error) => {
        currentServer = null;
        throw error;
      });
      return currentServer;
    },
    async close(): Promise<void> {
      closed = true;
      const server = await currentServer?.catch(() => null);
      await server?.connection.close();
      shell?.stdin?.end();
    },
  };
}
