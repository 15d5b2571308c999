import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';

interface Arrival {
  at: number;
  /** What the runtime's socket asks of its callers. */
  secret: string;
}

/** Tells which prompts have reached the agent runtime of an application started with this environment. */
export async function watchPrompts() {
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
