/*
 * Writes secret files into two temporary folders, has them read, and checks which values disappear
 * from a text. Each value stands for one rule about what counts as secret, and a second read
 * follows after a file has changed.
 */
import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { runGit } from '../../../base/node/git/run-git-fixture';
import { KnownSecrets } from './known-secrets';

it('KnownSecrets removes from a text all values that the project’s secret files have contained since the turn began', async () => {
  const parent = await realpath(await mkdtemp(join(tmpdir(), 'known-secrets-')));
  onTestFinished(() => rm(parent, { recursive: true }));
  const [project, folder] = [join(parent, 'shop'), join(parent, 'tree')];
  const write = async (path: string, text: string) => {
    await mkdir(join(path, '..'), { recursive: true });
    await writeFile(path, text);
  };
  await write(join(project, 'server/.env'), 'DATABASE=db-password\nPORT=3000');
  await write(join(project, 'node_modules/tls/test.key'), 'of-a-package');
  // At 260 KiB, the file exceeds the limit of 256 KiB, so its values are never learned and stay
  // visible.
  await write(join(folder, 'big.pem'), `of-large-file\n${'x'.repeat(260 * 1024)}`);
  // The URL also occurs in `readme.md`, which makes it public. `in-ignored-file` occurs elsewhere
  // only in a file that git ignores, so the search misses it and it stays secret.
  await write(
    join(folder, '.env'),
    'URL=https://shop.example\nKEY=first-key\nHIDDEN=in-ignored-file',
  );
  await write(join(folder, 'readme.md'), 'See https://shop.example/about');
  await write(join(folder, '.gitignore'), '.env\nnotes.txt\n');
  await write(join(folder, 'notes.txt'), 'in-ignored-file');
  await runGit(['init', '-q'], folder);

  const secrets = new KnownSecrets({ folder, project });
  const all = 'db-password 3000 of-a-package of-large-file https://shop.example in-ignored-file';
  await secrets.read();
  expect(secrets.hide(`${all}\nfirst-key`)).toBe(
    '[REDACTED] 3000 of-a-package of-large-file https://shop.example [REDACTED]\n[REDACTED]',
  );
  // Overwrites the file, so `first-key` is gone from disk. It must still be hidden, because
  // learned secrets are kept until the turn's object is dropped.
  await write(join(folder, '.env'), 'KEY=second-key');
  await secrets.read();
  expect(secrets.hide('first-key second-key')).toBe('[REDACTED] [REDACTED]');
});
