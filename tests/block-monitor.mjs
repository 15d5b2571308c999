// Records when and for how long the application's main process was blocked. Benchmarks load this file with `--import`.
import { appendFileSync, readFileSync } from 'node:fs';

const { BLOCKS_FILE } = process.env;
const TURN_MS = 2;
const SHORTEST_MS = 5;

/** Returns how long the main thread has waited for a processor so far, because other programs were using it. */
const waited = () => Number(readFileSync('/proc/self/schedstat', 'utf8').split(' ')[1]) / 1e6;

// Only measures the main process. Its child processes also load this file.
if (BLOCKS_FILE && process.argv[1]?.endsWith('load-application.cjs')) {
  let last = { at: performance.now(), waited: waited() };
  setInterval(() => {
    const now = { at: performance.now(), waited: waited() };
    const block = now.at - last.at - TURN_MS - (now.waited - last.waited);
    if (block > SHORTEST_MS) appendFileSync(BLOCKS_FILE, `${Date.now()} ${block}\n`);
    last = now;
  }, TURN_MS).unref();
}
