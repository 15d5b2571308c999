/*
 * Serves git over HTTPS from bare repositories on disk and passes API requests to a handler.
 * Clients reach it through a local proxy that hands their CONNECT tunnels to the HTTPS server,
 * which presents a certificate made at startup. `answer` then separates API from git by the host,
 * lets callbacks replace or refuse a request, and finally pipes it through a git process. The
 * returned settings and environment point programs at the proxy and the certificate.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { writeFile } from 'node:fs/promises';
import {
  createServer,
  type IncomingMessage,
  type RequestListener,
  type ServerResponse,
} from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo, Socket } from 'node:net';
import { join } from 'node:path';
import { createGunzip } from 'node:zlib';
import { generate } from 'selfsigned';

export interface GitRequest {
  fullName: string;
  isPush: boolean;
  /** The password that git has sent. */
  token: string;
}

const SERVICES = ['git-upload-pack', 'git-receive-pack'];

const API_HOST = 'api.github.com';

/**
 * Starts a server for bare repositories and GitHub's API. Programs use GitHub's own HTTPS addresses, and a proxy
 * forwards their requests to this server.
 */
export async function startGitServer(
  folder: string,
  mayUse: (request: GitRequest) => boolean,
  nameOf: (fullName: string) => string | undefined,
  answerApi: RequestListener,
  answerInstead: (request: string) => Promise<Response | undefined>,
) {
  const names = ['github.com', API_HOST].map((value) => ({ type: 2 as const, value }));
  const made = await generate([{ name: 'commonName', value: 'github.com' }], {
    keyType: 'ec',
    extensions: [{ name: 'subjectAltName', altNames: names }],
  });
  const certificate = join(folder, 'certificate.pem');
  await writeFile(certificate, made.cert);

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (request.headers.host === API_HOST) {
      answerApi(request, response);
      return;
    }
    const { pathname, searchParams } = new URL(request.url ?? '', 'https://github.com');
    const instead = await answerInstead(`${request.method} ${request.url}`);
    if (instead) {
      if (instead.type === 'error') request.socket.destroy();
      else response.writeHead(instead.status).end(await instead.text());
      return;
    }
    // "/ada/shop.git/info/refs" gives "ada/shop" and "info/refs". The name is matched lazily so
    // that an optional ".git" stays out of it.
    const [, fullName = '', place] = /^\/([^/]+\/[^/]+?)(?:\.git)?\/(.+)$/.exec(pathname) ?? [];
    // Git names the service in the query when it lists refs, and in the path when it transfers
    // data.
    const service = (place === 'info/refs' ? searchParams.get('service') : place) ?? '';
    const login = Buffer.from(request.headers.authorization?.split(' ')[1] ?? '', 'base64');
    const token = login.toString().split(':')[1] ?? '';
    const isPush = service === 'git-receive-pack';
    // Git first asks without a password. The 401 makes it consult its credential helper and try
    // again, whereas a 403 tells it that the password was refused.
    if (!SERVICES.includes(service) || !mayUse({ fullName, isPush, token })) {
      const status = token ? 403 : 401;
      response.writeHead(status, { 'WWW-Authenticate': 'Basic realm="GitHub"' }).end();
      return;
    }
    const isList = place === 'info/refs';
    const now = nameOf(fullName) ?? fullName;
    // Names are compared without case, so "Ada/Shop" isn't redirected to "ada/shop". Redirecting
    // the list of refs is enough, because git sends its next requests to the new address.
    if (isList && now.toLowerCase() !== fullName.toLowerCase()) {
      response.writeHead(301, { Location: request.url?.replace(fullName, now) }).end();
      return;
    }
    const kind = isList ? 'advertisement' : 'result';
    response.writeHead(200, { 'Content-Type': `application/x-${service}-${kind}` });
    const line = `# service=${service}\n`;
    // Each packet starts with its length in four hex digits, which count themselves. For
    // git-upload-pack the line has 26 characters, so 30 is written as "001e". The "0000" ends this
    // section.
    if (isList) response.write(`${(line.length + 4).toString(16).padStart(4, '0')}${line}0000`);
    const path = join(folder, `${fullName.toLowerCase()}.git`);
    const words = ['--stateless-rpc', ...(isList ? ['--advertise-refs'] : []), path];
    const { GIT_DIR: _, ...env } = process.env;
    const git = spawn('git', [service.slice('git-'.length), ...words], {
      env: { ...env, GIT_PROTOCOL: String(request.headers['git-protocol'] ?? '') },
      stdio: ['pipe', 'pipe', 'inherit'],
    });
    // Git may compress a request body, but the spawned process expects plain input.
    const isPacked = request.headers['content-encoding'] === 'gzip';
    (isPacked ? request.pipe(createGunzip()) : request).pipe(git.stdin);
    // If git exits before it has read the whole body, the pipe fails. Without a listener, that
    // error would end the test process.
    git.stdin.on('error', () => {});
    git.stdout.pipe(response);
  }

  const github = createSecureServer({ key: made.private, cert: made.cert }, answer);
  const sockets = new Set<Socket>();
  const proxy = createServer().on('connect', (_request, socket: Socket) => {
    sockets.add(socket.on('error', () => {}));
    socket.write('HTTP/1.1 200 Connection established\r\n\r\n');
    // The requested host is ignored, so each tunnel ends at this server. TLS begins on the socket
    // after the plain reply above.
    github.emit('connection', socket);
  });
  proxy.listen(0, '127.0.0.1');
  await once(proxy, 'listening');
  const address = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  return {
    settings: `[http "https://github.com/"]
	proxy = ${address}
	sslCAInfo = ${certificate}
	sslCAPath = ${folder}
`,
    environment: { HTTPS_PROXY: address, NO_PROXY: '127.0.0.1', SSL_CERT_FILE: certificate },
    // The proxy no longer manages sockets after CONNECT, so closing it would leave them open. They
    // are destroyed separately.
    close() {
      for (const socket of sockets) socket.destroy();
      proxy.close();
    },
  };
}

export type GitServer = Awaited<ReturnType<typeof startGitServer>>;
