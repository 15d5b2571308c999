import type { RunAnswer, RunRequest } from './program-launcher';
import { runProgram } from './run-program';

const running = new Map<number, AbortController>();

process.on('message', async ({ id, run }: RunRequest) => {
  if (!run) return running.get(id)?.abort();
  const controller = new AbortController();
  running.set(id, controller);
  const { program, parameters, options } = run;
  const { signal } = controller;
  const result = await runProgram(program, parameters, { ...options, signal });
  running.delete(id);
  process.send?.({ id, result } satisfies RunAnswer);
});
process.on('disconnect', () => process.exit());
// Reports to the parent process that this process is ready, unless the parent has already ended.
if (process.connected) process.send?.('ready');
