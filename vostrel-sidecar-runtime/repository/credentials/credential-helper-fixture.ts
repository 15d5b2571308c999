import { join } from 'node:path';
import { build } from 'esbuild';

/** Builds the credential helper that git runs, and returns its path. */
export async function buildCredentialHelper(folder: string): Promise<string> {
  const outfile = join(folder, 'credential-helper.js');
  await build({
    entryPoints: [join(import.meta.dirname, 'credential-helper.ts')],
    outfile,
    bundle: true,
    platform: 'node',
    format: 'cjs',
    logLevel: 'warning',
  });
  return outfile;
}
