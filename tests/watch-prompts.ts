import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';

interface Arrival {
  at: number;
  /** The secret that the agent runtime requires from its callers. */
  secret: string;
}

/**
 * Records the prompts that reach the agent runtime of an application. The application must be started with the returned
 * environment.
 */
export async function recordPromptArrivals() {
  const folder = await mkdtemp(join(tmpdir(), 'prompts-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const file = join(folder, 'arrivals');
  return {
    environment: {
      PROMPTS_FILE: file,
      NODE_OPTIONS: `--import ${join(import.meta.dirname, 'prompt-monitor.mjs')}`,
    },
    async arrivals(): Promise<Arrival[]> {
      const notes = await readFile(file, 'utf8').catch(() => '');
      const lines = notes.split('\n').filter(Boolean);
      return lines.map((line) => {
        const [at, secret = ''] = line.split(' ');
        return { at: Number(at), secret };
      });
    },
  };
}
