/*
 * Tests the encryption of secrets end to end: each seal or unseal runs in its own Node process, so
 * a key passes from one call to the next only through files or the keyring. `beforeAll` bundles a
 * small program, `call` builds the shell command that starts it, and `lines` runs such commands
 * and returns what they print. The tests share one home folder and build on each other's files, so
 * they must run in order.
 */
import { execFile, spawnSync } from 'node:child_process';
import { createCipheriv, randomBytes } from 'node:crypto';
import { mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, it } from 'vitest';

const run = promisify(execFile);
const hasKeyring = ['gnome-keyring-daemon', 'dbus-run-session'].every(
  (program) => spawnSync(program, ['--version']).status === 0,
);

let folder: string;
let programs: string;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'secrets-'));
  // `one` and `two` serve as user-data folders of two applications; `run` and `data` hold the
  // runtime files and the data of the key store.
  await Promise.all(['run', 'data', 'one', 'two'].map((name) => mkdir(join(folder, name), 0o700)));
  // The program must be inside the project, because it imports packages from `node_modules`. So it is written to
  // `dist`.
  await mkdir('dist', { recursive: true });
  programs = await mkdtemp(join('dist', 'secrets-'));
  // The program prints error messages as normal output and exits with code 0, so that tests can
  // compare them like results. It polls `isAvailable` because `open` stops waiting after three
  // seconds; with `IS_LOCKED` it skips the loop, which would otherwise not end while the key store
  // stays locked.
  await build({
    stdin: {
      contents: `
        import { createSecretEncryption } from './secrets';
        const [folder, action, value] = process.argv.slice(2);
        const secrets = createSecretEncryption();
        await secrets.open(folder);
        while (!process.env.IS_LOCKED && !secrets.isAvailable()) {
          await new Promise((resolve) => setTimeout(resolve, 20));
        }
        try {
          console.log(action === 'seal'
            ? Buffer.from(secrets.seal(value)).toString('hex')
            : secrets.unseal(Buffer.from(value, 'hex')));
        } catch (error) {
          console.log(error.message);
        }
        process.exit();`,
      resolveDir: import.meta.dirname,
    },
    outfile: join(programs, 'secrets.mjs'),
    bundle: true,
    platform: 'node',
    format: 'esm',
    packages: 'external',
  });
});

afterAll(async () => {
  await rm(folder, { recursive: true });
  await rm(programs, { recursive: true });
});

/**
 * The shell still interprets `$` and backticks within double quotes, so `value` must be plain text
 * or hexadecimal digits.
 */
const call = (user: string, action: 'seal' | 'unseal', value: string) =>
  `"${process.execPath}" "${programs}/secrets.mjs" "${join(folder, user)}" ${action} "${value}"`;

/**
 * Runs a shell script, and returns the lines of its output. With `keyring`, the script runs in a new D-Bus session that
 * has a key store.
 */
async function lines(script: string, keyring?: 'unlocked' | 'locked'): Promise<string[]> {
  // Each unlocked session uses the same password, so a later one can open the keyring that an
  // earlier one left in `data`. The locked variant passes no password.
  const start = {
    unlocked: 'printf password | gnome-keyring-daemon --unlock --components=secrets >/dev/null; ',
    locked: 'gnome-keyring-daemon --start --components=secrets >/dev/null; ',
  };
  const shell = ['sh', '-c', (keyring ? start[keyring] : '') + script] as const;
  const [program, ...parameters] = keyring ? ['dbus-run-session', '--', ...shell] : shell;
  // `env` replaces the inherited environment, so the address of the real desktop's D-Bus session
  // isn't passed on to the script.
  const { stdout } = await run(program as string, parameters, {
    env: {
      PATH: process.env.PATH,
      HOME: folder,
      XDG_RUNTIME_DIR: join(folder, 'run'),
      XDG_DATA_HOME: join(folder, 'data'),
      ...(keyring === 'locked' && { IS_LOCKED: 'yes' }),
    },
  });
  return stdout.trim().split('\n');
}

/**
 * Must match the message that `getKey` throws in `secrets.ts`.
 */
const LOCKED = 'This computer’s keychain is locked or does not respond. Try again later.';

it('the key for secrets is in a private file if the system has no key store', async () => {
  const [sealed = ''] = await lines(call('one', 'seal', 'grüße'));
  expect(await lines(call('one', 'unseal', sealed))).toEqual(['grüße']);
  // The mask removes the file-type bits from the mode and leaves the permissions.
  expect((await stat(join(folder, '.vostrel', 'secret-key'))).mode & 0o777).toBe(0o600);
  // Changes the last encrypted byte in every case: an ending `7f` becomes `00`, and `00` becomes
  // `01`. The authentication tag then no longer matches.
  const changed = sealed.slice(0, -2) + (sealed.endsWith('00') ? '01' : '00');
  expect(await lines(call('one', 'unseal', changed))).not.toEqual(['grüße']);
  // Checks that all applications of a user share one key, even if they have different user-data folders.
  expect(await lines(call('two', 'unseal', sealed))).toEqual(['grüße']);
});

it('a damaged key file is renamed and replaced by a new one', async () => {
  const keys = join(folder, '.vostrel');
  // This text decodes to fewer than the 32 bytes of a key, so `readKeyFile` rejects it.
  await writeFile(join(keys, 'secret-key'), 'cut sh');
  const [sealed = ''] = await lines(call('one', 'seal', 'new'));
  expect(await lines(call('two', 'unseal', sealed))).toEqual(['new']);
  const [aside = ''] = (await readdir(keys)).filter((name) => name.includes('damaged'));
  expect(await readFile(join(keys, aside), 'utf8')).toBe('cut sh');
});

it('texts that an earlier version encrypted with a key from the user data folder can still be decrypted', async () => {
  const key = randomBytes(32);
  await writeFile(join(folder, 'two', 'secret-key'), key.toString('base64'));
  // Builds the format by hand: one byte for the store (2 is the key file in the user-data folder),
  // 12 bytes of nonce, 16 bytes of tag, then the encrypted text. The header is authenticated too,
  // so it must be passed to `setAAD`.
  const header = Buffer.from([2]);
  const nonce = randomBytes(12);
  const cipher = createCipheriv('aes-256-gcm', key, nonce).setAAD(header);
  const text = Buffer.concat([cipher.update('grüße'), cipher.final()]);
  const sealed = Buffer.concat([header, nonce, cipher.getAuthTag(), text]).toString('hex');
  expect(await lines(call('two', 'unseal', sealed))).toEqual(['grüße']);
  // The folder `one` contains no key file, and the shared key must not be tried in its place.
  expect(await lines(call('one', 'unseal', sealed))).toEqual([
    'The key that encrypted this text is missing.',
  ]);
});

it.skipIf(!hasKeyring)(
  "secrets can be decrypted again after the system's keyring was locked and unlocked",
  async () => {
    const [fromFile = ''] = await lines(call('one', 'seal', 'older'));
    // Also removes the old key file of the previous test, so that the folder shows below whether a
    // key file was created despite the keyring.
    await rm(join(folder, 'two'), { recursive: true });
    // `wait` keeps the shell, and with it the D-Bus session, alive until the background process
    // has finished. Either process may print first, which is why results are sorted.
    const first = `${call('one', 'seal', 'a')} & ${call('two', 'seal', 'b')}; wait`;
    const sealed = await lines(first, 'unlocked');
    const both = sealed.map((text) => call('two', 'unseal', text)).join('; ');
    // Checks that both processes used the same key, although they started at the same time.
    expect((await lines(both, 'unlocked')).sort()).toEqual(['a', 'b']);
    expect(await readdir(join(folder, 'two')).catch(() => [])).toEqual([]);
    // Key files are still read when a keyring is present, so older texts stay readable.
    expect(await lines(call('one', 'unseal', fromFile), 'unlocked')).toEqual(['older']);

    // Expects the message three times, for two unseals and one seal. Sealing must not fall back to
    // the existing key file while the keyring is only locked.
    expect(await lines(`${both}; ${call('two', 'seal', 'c')}`, 'locked')).toEqual(
      Array(3).fill(LOCKED),
    );
    // Shows that the locked session didn't replace the key.
    expect((await lines(both, 'unlocked')).sort()).toEqual(['a', 'b']);
  },
);
