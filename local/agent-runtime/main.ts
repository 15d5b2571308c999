import { dirname, join } from 'node:path';
import { parseArgs } from 'node:util';
import { Server, ServerCredentials } from '@grpc/grpc-js';
import { LocalRuntimeServiceService } from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import { SETTING } from '../../base/common/setting-names';
import { AgentRuntime } from './agent-runtime';
import { guardCalls, readSecretForCallsFromDesktop } from './call-guard';
import { createFaultInjector } from './faults';
import { createRuntimeService } from './runtime-service';

const PARENT_CHECK_MS = 1000;
const LONGEST_STOP_MS = 600;

const { values } = parseArgs({ options: { 'socket-path': { type: 'string' } } });
const socketPath = values['socket-path'];
if (!socketPath) {
  console.error('Usage: agent-runtime --socket-path PATH');
  process.exit(2);
}

// The ID of the process that started this one. The start script passes it, because `process.ppid` is wrong if the
// starting process has already ended.
const parent = Number(process.env.VOSTREL_STARTER_PID) || process.ppid;
delete process.env.VOSTREL_STARTER_PID;
// The desktop passes the path of its data folder. If another program has started the runtime, uses the folder that
// contains the socket.
const userDataPath = process.env[SETTING.userDataPath] || dirname(socketPath);
const callSecret = readSecretForCallsFromDesktop();
const runtime = new AgentRuntime(join(userDataPath, 'agent-runtime'));
const server = new Server({
  'grpc.max_receive_message_length': 64 * 1024 * 1024,
  'grpc.max_send_message_length': 64 * 1024 * 1024,
  interceptors: callSecret === null ? [] : [guardCalls(callSecret)],
});

let stopping = false;
async function stop(reason: string, isAsked = false): Promise<void> {
  if (stopping) return;
  stopping = true;
  runtime.log(`stopping: ${reason}`);
  // Ends this process even if something hangs. Commands that are still running end with it.
  setTimeout(() => process.exit(0), LONGEST_STOP_MS);
  if (isAsked) await runtime.turns.endAllForUserExit();
  await runtime.stop();
  server.forceShutdown();
  process.exit(0);
}

process.on('SIGTERM', () => stop('received a signal to stop'));
process.on('SIGINT', () => stop('received a signal to stop'));
setInterval(() => {
  if (process.ppid !== parent) stop('the application has ended');
}, PARENT_CHECK_MS);
// If the program that reads the log ends first, writing to the log fails. Ignores these errors.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
// An error in one turn must not end the other turns.
process.on('unhandledRejection', (error: unknown) => {
  runtime.log(`unhandled: ${error instanceof Error ? error.stack : String(error)}`);
});

const injectFault = createFaultInjector(process.env.VOSTREL_RUNTIME_FAULTS);
server.addService(
  LocalRuntimeServiceService,
  createRuntimeService({
    runtime,
    socketPath,
    injectFault,
    onShutdown: () => stop('the application requested it', true),
  }),
);
// Lets tests delay the start, as on a slow computer.
await injectFault('Listen', async () => {});
// Creates the socket with permissions for this user only.
const usualMask = process.umask(0o077);
server.bindAsync(`unix:${socketPath}`, ServerCredentials.createInsecure(), (error) => {
  process.umask(usualMask);
  if (error) {
    console.error(`Cannot listen on ${socketPath}: ${error.message}`);
    process.exit(1);
  }
  runtime.log(`listening on ${socketPath}`);
});
