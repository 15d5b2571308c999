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

// Its ES module signs much slower than this one, and whoever is connected waits meanwhile.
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
/** Some systems keep servers where a user's PATH does not reach. */
const USUAL_FOLDERS = ['/usr/local/bin', '/usr/local/sbin', '/usr/sbin', '/opt/homebrew/bin'];
/** How long a desktop may take to answer; the longest operations run for three minutes. */
const ANSWER_WITHIN_NANOSECONDS = 10 * 60 * 1e9;

/**
 * A server that answers none of two pings hangs, and a new one takes its place. Desktops have given it up
 * by then, so that no answer is lost by it.
 */
const PINGS = { pingInterval: 10_000, maxPingOut: 2 };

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
 * Runs the server and ends it with the service: the shell waits on a pipe that the system closes when
 * the service's process is gone, however it ended. The server has nothing to save, and one that hangs
 * would hear no kinder signal.
 */
const KEEPER = `"$0" --config "$1" & server=$!
trap 'kill -9 $server 2>/dev/null; wait $server' EXIT
trap 'exit 1' INT TERM HUP
read -r farewell`;

export class MessageServerMissing extends Error {
  constructor() {
    super('Host operations need the program nats-server, which is not installed.');
    this.name = 'MessageServerMissing';
  }
}

/** A running server with the service's own connection to it. */
interface MessageServer {
  url: string;
  connection: NatsConnection;
  request: RequestDesktop;
  /** A credentials file for one desktop: it hears its subject, answers, and can do nothing else. */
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

/** The address that the server says it listens on; it picks a free port by itself. */
function listeningAddress(keeper: ChildProcess): Promise<string> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error('nats-server did not start.')), START_WITHIN);
    let last = '';
    if (keeper.stderr) {
      createInterface({ input: keeper.stderr }).on('line', (line) => {
        last = line;
        const found = /Listening for client connections on (127\.0\.0\.1:\d+)/.exec(line)?.[1];
        if (!found) return;
        clearTimeout(timer);
        resolve(`nats://${found}`);
      });
    }
    keeper.once('error', reject);
    keeper.stderr?.once('close', () => {
      clearTimeout(timer);
      reject(new Error(`nats-server ended: ${last}`));
    });
  });
}

/** Starts the server when it is first asked for, and again after it has ended. */
export function createMessageServer(folder: string, findProgram = findMessageServer) {
  let current: Promise<MessageServer> | null = null;
  let keeper: ChildProcess | null = null;
  let closed = false;

  async function start(): Promise<MessageServer> {
    const program = await findProgram();
    // The keys live as long as the server: whoever is cut off asks for new credentials anyway.
    const operator = createOperator();
    const account = createAccount();
    const accountKey = account.getPublicKey();
    // It tells the other one whose clients come and go.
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
      // Answers hold whole diffs.
      'max_payload: 8MB',
      // On a busy machine, the usual two seconds are too short for a client to sign in.
      'authorization: { timeout: 30 }',
      `operator: "${await encodeOperator('vostrel', operator)}"`,
      `system_account: ${system.getPublicKey()}`,
      'resolver: MEMORY',
      `resolver_preload: { ${accountKey}: "${accountToken}", ${system.getPublicKey()}: "${systemToken}" }`,
    ];
    await ensurePrivateDirectory(folder);
    const configurationFile = join(folder, 'nats-server.conf');
    await writePrivateFileAtomically(configurationFile, `${configuration.join('\n')}\n`);
    if (closed) throw new Error('The service is shutting down.');

    const started = spawn('/bin/sh', ['-c', KEEPER, program, configurationFile], {
      stdio: ['pipe', 'ignore', 'pipe'],
      // A message arrives sooner when no second thread has to wake for it.
      env: { ...process.env, GOMAXPROCS: '1' },
    });
    keeper = started;
    // Writing to a keeper that is gone must not end the service.
    started.stdin?.on('error', () => {});
    try {
      const url = await listeningAddress(started);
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
        ...PINGS,
      });
      void connection.closed().then(() => {
        started.stdin?.end();
        if (keeper === started) current = null;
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
              resp: { max: 1, ttl: ANSWER_WITHIN_NANOSECONDS },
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
      current ??= start().catch((error) => {
        current = null;
        throw error;
      });
      return current;
    },
    async close(): Promise<void> {
      closed = true;
      const server = await current?.catch(() => null);
      await server?.connection.close();
      keeper?.stdin?.end();
    },
  };
}
