/*
 * Checks that a save of an API key is complete or has no effect, by running it in a separate
 * process that can be killed or denied disk writes. The saving program is bundled once and then
 * started with a home folder, a first number and a count. Key, label and status all derive from
 * the same number, so the reader can tell if they come from different saves. The tests share the
 * home folder, and the second one needs the key that the first one left.
 */
import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, readdir } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { removeFolderWithRetries } from '../../../base/node/remove-folder-fixture';
import { createFakeDesktopShell } from '../../shell/fake';
import { createAccountFilePathGetters } from './account-paths';
import { createProviderCredentialStore } from './provider-credential-store';
import { createSealedSecrets } from './sealed-secrets';

const run = promisify(execFile);

let home: string;
let programs: string;
let program: string;

/** The source code of a program that saves one API key after another, each with its own label and status. */
const SAVING_PROGRAM = `
  import { createFakeDesktopShell } from '../../shell/fake';
  import { createAccountFilePathGetters } from './account-paths';
  import { createProviderCredentialStore } from './provider-credential-store';
  import { createSealedSecrets } from './sealed-secrets';
  const [home, first, count] = process.argv.slice(2);
  const folders = createAccountFilePathGetters(home);
  const store = createProviderCredentialStore(folders, createSealedSecrets(createFakeDesktopShell().secrets));
  for (let n = Number(first); n < Number(first) + Number(count); n++) {
    const openai = { redacted_label: 'label ' + n, validation_status: n % 2 ? 'valid' : 'invalid' };
    await store.saveLocalProviderCredentials('ann', { openai: 'key ' + n }, { openai }).then(
      () => console.log('saved ' + n),
      (error) => console.log(error.code),
    );
  }`;

beforeAll(async () => {
  home = await mkdtemp(join(tmpdir(), 'saves-'));
  await mkdir('dist', { recursive: true });
  // The bundle leaves packages external, and Node looks for them from the program's own location.
  // In the system's temporary folder it wouldn't find the project's packages.
  programs = await mkdtemp(join('dist', 'saves-'));
  program = join(programs, 'save.mjs');
  await build({
    stdin: { contents: SAVING_PROGRAM, resolveDir: import.meta.dirname, loader: 'ts' },
    outfile: program,
    bundle: true,
    platform: 'node',
    format: 'esm',
    packages: 'external',
  });
});
afterAll(async () => {
  await removeFolderWithRetries(home);
  await removeFolderWithRetries(programs);
});

async function readSavedNumber(): Promise<number> {
  const secrets = createSealedSecrets(createFakeDesktopShell().secrets);
  const store = createProviderCredentialStore(createAccountFilePathGetters(home), secrets);
  const { credentials, metadata } = await store.readLocalProviderCredentialSnapshot('ann');
  // For example, `key 12` gives 12, which requires `label 12` and the status `invalid`, because 12
  // is even. Without a saved key the number is `NaN`, and the check below fails.
  const number = Number(credentials.openai?.api_key.slice('key '.length));
  expect(metadata.openai).toMatchObject({
    redacted_label: `label ${number}`,
    validation_status: number % 2 ? 'valid' : 'invalid',
  });
  return number;
}

it('an API key is saved together with its label and status, or not at all if the process is killed', async () => {
  for (let round = 0; round < 8; round++) {
    // Rounds start at 1, 1001, 2001 and so on, so a number from this round can't be mistaken for
    // one from an earlier round.
    const first = 1 + round * 1000;
    const child = spawn(process.execPath, [program, home, String(first), '1000']);
    // Listens before the process is killed, so that its exit can't be missed.
    const ended = once(child, 'exit');
    const lines = createInterface({ input: child.stdout });
    const [line] = await once(lines, 'line');
    expect(line).toBe(`saved ${first}`);
    // Waits one millisecond longer in each round, so that the kill hits different moments of a
    // save.
    await delay(round);
    // A process can't handle this signal, so it gets no chance to finish or clean up.
    child.kill('SIGKILL');
    await ended;
    // The first save was reported as done and must have survived. Later ones may have been
    // completed before the kill.
    expect(await readSavedNumber()).toBeGreaterThanOrEqual(first);
  }
});

it('the previous API key is kept if the disk is full', async () => {
  const before = await readSavedNumber();
  // Makes each write to a file fail, as if the disk were full.
  const command = `ulimit -f 0; "${process.execPath}" "${program}" "${home}" 1000000 1`;
  const { stdout } = await run('sh', ['-c', command]);
  // The program prints the error's code instead of failing. Its output goes through a pipe, which
  // the file size limit doesn't affect.
  expect(stdout).toBe('EFBIG\n');
  expect(await readSavedNumber()).toBe(before);
  await run(process.execPath, [program, home, '7', '1']);
  const path = await createAccountFilePathGetters(home).providerCredentialPath('ann');
  // After a normal save, no temporary files from the killed and failed saves are left.
  expect(await readdir(dirname(path))).toEqual(['providers.json']);
});
