import { existsSync, readFileSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';

/** Returns whether a process is running. Ended processes can remain in the system as zombies, which don't count. */
export function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    const stat = `/proc/${pid}/stat`;
    return !existsSync(stat) || !/\) Z /.test(readFileSync(stat, 'utf8'));
  } catch {
    return false;
  }
}

/** Sends a signal to a process, unless it has already ended. */
export function signalIfAlive(pid: number, signal: NodeJS.Signals): void {
  try {
    process.kill(pid, signal);
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ESRCH') throw error;
  }
}

export const killIfAlive = (pid: number): void => signalIfAlive(pid, 'SIGKILL');

/** Returns the processes whose command line or environment contains a text. */
export async function findProcesses(
  text: string,
  file: 'cmdline' | 'environ' = 'cmdline',
): Promise<number[]> {
  const ids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
  const found = await Promise.all(
    ids.map(async (id) => {
      const line = await readFile(`/proc/${id}/${file}`, 'utf8').catch(() => '');
      return line.includes(text) ? [Number(id)] : [];
    }),
  );
  return found.flat();
}
