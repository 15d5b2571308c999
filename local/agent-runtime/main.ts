import { dirname, join } from 'node:path';
import { parseArgs } from 'node:util';
import { Server, ServerCredentials } from '@grpc/grpc-js';
import { LocalRuntimeServiceService } from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import { SETTING } from '../../base/common/setting-names';
import { AgentRuntime } from './agent-runtime';
import { guardCalls, readDesktopCallSecret } from './call-guard';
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

// The parent can be gone before this line is read; the program's first line noted it in time.
const parent = Number(process.env.VOSTREL_STARTER_PID) || process.ppid;
delete process.env.VOSTREL_STARTER_PID;
// The desktop names its own folder; a runtime that somebody else started keeps to its socket's.
const userDataPath = process.env[SETTING.userDataPath] || dirname(socketPath);
const callSecret = readDesktopCallSecret();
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
  // Whatever hangs is cut off; commands that are left end with this process.
  setTimeout(() => process.exit(0), LONGEST_STOP_MS);
  if (isAsked) await runtime.turns.endAllForUserExit();
  await runtime.stop();
  server.forceShutdown();
  process.exit(0);
}

process.on('SIGTERM', () => stop('asked by signal'));
process.on('SIGINT', () => stop('asked by signal'));
// Standard input is closed from the start, so only the parent's id tells that it is gone.
setInterval(() => {
  if (process.ppid !== parent) stop('the desktop is gone');
}, PARENT_CHECK_MS);
// The readers of the log can go before this process does.
for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
// One turn's defect must not end the others.
process.on('unhandledRejection', (error: unknown) => {
  runtime.log(`unhandled: ${error instanceof Error ? error.stack : String(error)}`);
});

const strike = createFaultInjector(process.env.VOSTREL_RUNTIME_FAULTS);
server.addService(
  LocalRuntimeServiceService,
  createRuntimeService({
    runtime,
    socketPath,
    strike,
    onShutdown: () => stop('asked by the desktop', true),
  }),
);
// A slow computer, as tests play it.
await strike('Listen', async () => {});
// Only this user may speak to the runtime.
const usualMask = process.umask(0o077);
server.bindAsync(`unix:${socketPath}`, ServerCredentials.createInsecure(), (error) => {
  process.umask(usualMask);
  if (error) {
    console.error(`Cannot listen on ${socketPath}: ${error.message}`);
    process.exit(1);
  }
  runtime.log(`listening on ${socketPath}`);
});
