import { mkdtemp } from 'node:fs/promises';
import { join } from 'node:path';
import { build } from 'esbuild';

const root = join(import.meta.dirname, '..');

/** The source files of a small application that uses the desktop shell. */
export interface TestProgram {
  main: string;
  /** The source files of the page scripts, keyed by the names of the built files. */
  pageScripts: Record<string, string>;
}

/** Builds a test program in a new folder of the repository, where it finds its packages. Returns the folder. */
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
