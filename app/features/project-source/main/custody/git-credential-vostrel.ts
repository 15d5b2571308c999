// The credential helper that git starts, also in the user's terminal. It asks the running application for a credential.
import { readFile } from 'node:fs/promises';
import { type IncomingMessage, request } from 'node:http';
import { text } from 'node:stream/consumers';

/** Parses lines of the form "name=value", which both git and the application write. */
function readFields(lines: string): Map<string, string> {
  const fields = lines.split('\n').map((line): [string, string] => {
    const end = line.indexOf('=');
    return [line.slice(0, end), line.slice(end + 1)];
  });
  return new Map(fields);
}

/**
 * Sends git's request for a credential to the application on this computer. The nonce comes from the application's
 * private file, which proves that the sender can read this file.
 */
function ask(port: string, nonce: string, question: URLSearchParams): Promise<IncomingMessage> {
  return new Promise((resolve, reject) => {
    const sent = request(
      {
        host: '127.0.0.1',
        port,
        path: '/credential',
        method: 'POST',
        headers: { Authorization: `Bearer ${nonce}` },
        // Connects directly. The default agent may use a proxy, which can't reach this computer.
        agent: false,
      },
      resolve,
    );
    sent.once('error', reject);
    sent.end(question.toString());
  });
}

async function main(): Promise<void> {
  // The arguments are the operation, the option `--broker` and its value.
  const [operation, _brokerOption, descriptorPath = ''] = process.argv.slice(2);
  const requested = readFields(await text(process.stdin));
  // Git also calls this program with the operations "store" and "erase", which need no action.
  if (operation !== 'get') return;
  // The application writes its port and the nonce into this file.
  const broker = readFields(await readFile(descriptorPath, 'utf8'));
  const question = new URLSearchParams();
  for (const name of ['protocol', 'host', 'path']) question.set(name, requested.get(name) ?? '');
  const response = await ask(broker.get('port') ?? '', broker.get('nonce') ?? '', question);
  const credential = await text(response);
  if (response.statusCode !== 200) throw new Error(credential);
  process.stdout.write(credential);
}

main().catch(() => {
  console.error(
    'Git could not get credentials from Vostrel. Start Vostrel, sign in, then try again.',
  );
  process.exitCode = 1;
});
