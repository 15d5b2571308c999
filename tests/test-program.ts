import { mkdtemp } from 'node:fs/promises';
import { join } from 'node:path';
import { build } from 'esbuild';

const root = join(import.meta.dirname, '..');

/** A small application of its own on the desktop shell: its main process, and the scripts of its pages. */
export interface TestProgram {
  main: string;
  /** By the name under which the main process finds them. */
  pageScripts: Record<string, string>;
}

/** Built inside the repository, where the program finds its packages. Answers the folder. */
export async function buildTestProgram({ main, pageScripts }: TestProgram): Promise<string> {
  const outdir = await mkdtemp(join(root, 'dist', 'test-program-'));
  const common = { bundle: true, absWorkingDir: root, outdir, logLevel: 'warning' } as const;
  await Promise.all([
    build({
      ...common,
      entryPoints: { main },
      platform: 'node',
      format: 'esm',
      packages: 'external',
      alias: { 'vostrel-sidecar-runtime': './vostrel-sidecar-runtime' },
    }),
    build({ ...common, entryPoints: pageScripts, platform: 'browser', format: 'iife' }),
  ]);
  return outdir;
}
