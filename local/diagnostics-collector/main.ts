/*
 * Runs the collector in a child process until a deadline passes or the parent goes away. The loop
 * calls `turn` again at once while there may be more to send, otherwise looks again after two
 * seconds, and pauses for longer after repeated errors. The parent can move the deadline with a
 * message.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { Collector } from './collector';

const LOOK_EVERY_MS = 2000;
const LONGEST_PAUSE_MS = 60_000;
const UPLOAD_TIMEOUT_MS = 40_000;

const setting = (name: string): string => {
  const value = process.env[name];
  if (!value) throw new Error(`${name} is not set.`);
  return value;
};

let expiresAt = Number(setting('DIAG_PROOF_EXPIRES_AT'));
process.on('message', (message: { expiresAt?: unknown }) => {
  if (typeof message.expiresAt === 'number') expiresAt = message.expiresAt;
});
process.on('disconnect', () => process.exit(0));
process.on('SIGTERM', () => process.exit(0));
// If the channel was closed before the listener above was added, no 'disconnect' event follows.
if (!process.connected) process.exit(0);

const uploadUrl = setting('DIAG_UPLOAD_URL');
const relayToken = setting('DIAG_RELAY_TOKEN');
const collector = new Collector({
  logFolder: setting('DIAG_LOG_DIR'),
  storageFolder: setting('DIAG_STORAGE_DIR'),
  homeFolder: process.env.HOME,
  flushMs: Number.parseFloat(setting('DIAG_BATCH_FLUSH_TIMEOUT')) * 1000,
  async upload(batch) {
    // A redirect or a timeout rejects, so the batch stays saved and the loop sends it again.
    const answer = await fetch(uploadUrl, {
      method: 'POST',
      headers: {
        Authorization: `Bearer ${relayToken}`,
        'Content-Type': 'application/x-protobuf',
      },
      body: batch,
      redirect: 'error',
      signal: AbortSignal.timeout(UPLOAD_TIMEOUT_MS),
    });
    await answer.body?.cancel();
    return answer.status;
  },
});

let failures = 0;
while (Date.now() < expiresAt) {
  try {
    const hasMore = await collector.turn();
    failures = 0;
    if (!hasMore) await delay(LOOK_EVERY_MS);
  } catch {
    // An error loses no records, because they stay in the log files until they are sent.
    await delay(Math.min(1000 * 2 ** failures, LONGEST_PAUSE_MS));
    // Counted after the pause, so the pauses last 1, 2, 4, 8, 16 and 32 seconds, and then 60.
    failures += 1;
  }
}
process.exit(0);
