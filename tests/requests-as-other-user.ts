import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

const VISIT = `require('node:http').get(process.argv[1], { agent: false }, (answer) => {
  answer.pipe(process.stdout);
}).on('error', ({ code }) => console.log(code));`;

const ORDERS = `const [, port, goodbye] = process.argv;
const order = 'DELETE / HTTP/1.1\\r\\nHost: localhost\\r\\n\\r\\n';
for (let i = 0; i < 20; i += 1) {
  const socket = require('node:net').connect(port, '127.0.0.1', () => {
    socket.write(order, () => socket[goodbye]());
  });
}`;

/**
 * Whether tests can send requests as another user, and servers can detect which user sent them. This requires root and
 * Linux.
 */
export const canRunAsOtherUser = process.platform === 'linux' && process.getuid?.() === 0;

async function runAsOther(script: string, ...args: string[]): Promise<string> {
  const { stdout } = await promisify(execFile)(process.execPath, ['-e', script, ...args], {
    uid: 65534,
    gid: 65534,
    cwd: '/',
  });
  return stdout.trim();
}

/** Requests a page as another user of this computer. Returns the text of the response, or the error code. */
export const requestAsOtherUser = (url: string) => runAsOther(VISIT, url);

/** Sends requests as another user, and closes each connection immediately. */
export const sendRequestsAsOtherUser = (port: number, goodbye: 'destroy' | 'resetAndDestroy') =>
  runAsOther(ORDERS, String(port), goodbye);
