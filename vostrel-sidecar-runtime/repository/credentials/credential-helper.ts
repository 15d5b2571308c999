// A git credential helper. Git writes the properties of the credential to standard input, and adds the operation to
// the command line.
import { createConnection } from 'node:net';
import { json, text } from 'node:stream/consumers';
import { isRecord } from '../../../base/common/is-record';

async function ask(socketPath: string, question: object): Promise<Record<string, unknown>> {
  const socket = createConnection(socketPath);
  socket.end(JSON.stringify(question));
  const response = await json(socket);
  return isRecord(response) ? response : {};
}

async function main(): Promise<void> {
  const [socketPath = '', operation = ''] = process.argv.slice(-2);
  // Ignores the operation "store", because the application keeps the credential itself.
  if (operation !== 'get' && operation !== 'erase') return;
  const lines = (await text(process.stdin)).split('\n');
  const fields = lines.map((line) => [line.split('=', 1)[0], line.slice(line.indexOf('=') + 1)]);
  const { protocol = '', host = '', path = '' } = Object.fromEntries(fields);
  const response = await ask(socketPath, { protocol, host, path, operation });
  if (response.error) throw new Error(String(response.error));
  for (const name of ['username', 'password', 'password_expiry_utc']) {
    if (response[name] !== undefined) console.log(`${name}=${response[name]}`);
  }
}

main().catch((error) => {
  const isSocketGone = error.code === 'ENOENT' || error.code === 'ECONNREFUSED';
  const reason = isSocketGone
    ? 'the agent’s turn that started this command has ended.'
    : error.message;
  console.error(`Vostrel has no credential for this repository: ${reason}`);
  process.exitCode = 1;
});
