import { createHash } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

/** Copies a program to the path where the packaged application expects `gh`, and returns this path. */
export async function installPackagedGh(
  resourceRoot: string,
  program: string | Uint8Array,
): Promise<string> {
  const folder = join(resourceRoot, 'bin');
  await mkdir(folder, { recursive: true });
  const executablePath = join(folder, 'gh');
  await writeFile(executablePath, program, { mode: 0o755 });
  const binary_sha256 = createHash('sha256').update(program).digest('hex');
  const targets = { [`${process.platform}-${process.arch}`]: { binary_sha256 } };
  await writeFile(join(folder, 'github-cli-manifest.json'), JSON.stringify({ targets }));
  return executablePath;
}
