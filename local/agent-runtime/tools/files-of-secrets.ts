import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { hasSecretName } from './secret-of-call';

/** Git's own files, and packages, which anybody can install. */
const LEFT_OUT = /^(?:\.git|node_modules|bower_components|\.?venv|site-packages)$/;

/** All files in a folder whose names say that they hold secrets. */
export async function filesOfSecrets(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const found = await Promise.all(
    entries.map((entry) => {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) return LEFT_OUT.test(entry.name) ? [] : filesOfSecrets(path);
      return hasSecretName(entry.name) ? [path] : [];
    }),
  );
  return found.flat();
}
