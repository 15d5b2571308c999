/*
 * Runs the opener against the real `xdg-open`: shell scripts in a temporary folder play the
 * browser, and environment variables lead the desktop tools to them. The tests in the group share
 * that folder, one opener and one `browse` mock, whose recorded calls show whether the fallback
 * was used, so their order matters. The group is skipped where `xdg-open` can't be run, while the
 * quoting checks at the end need no desktop tools.
 */
import { spawnSync } from 'node:child_process';
import { chmod, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it, onTestFinished, vi } from 'vitest';
import { isLinkSchemeHandler, quoteForDesktopEntry, registerLinkScheme } from './link-scheme';
import { createUrlAndFileOpener } from './opener';

/**
 * If the program isn't installed, `spawnSync` doesn't throw but returns the status null, which
 * also counts as "not available".
 */
const hasDesktopTools = spawnSync('xdg-open', ['--version']).status === 0;

describe.skipIf(!hasDesktopTools)('the system opener on Linux', () => {
  let folder: string;
  let browser: string;
  const browse = vi.fn(async (_url: string) => {});
  const opener = createUrlAndFileOpener(browse);

  beforeAll(async () => {
    folder = await mkdtemp(join(tmpdir(), 'opening-'));
    browser = join(folder, 'browser');
    // Writes each argument on its own line, so that the test sees exactly how the command line was
    // split.
    await writeFile(browser, `#!/bin/sh\nprintf '%s\\n' "$@" > "${folder}/opened"\n`);
    await chmod(browser, 0o755);
    await mkdir(join(folder, 'home'));
    // Keeps the registration out of the real settings of the user who runs the tests.
    for (const name of ['HOME', 'XDG_DATA_HOME', 'XDG_CONFIG_HOME']) {
      vi.stubEnv(name, join(folder, 'home'));
    }
    for (const name of ['XDG_CURRENT_DESKTOP', 'DESKTOP_SESSION', 'BROWSER']) {
      vi.stubEnv(name, '');
    }
    // Sets the environment variable `DISPLAY`, because `xdg-open` would otherwise try only text browsers. The test
    // doesn't open any windows on this display.
    vi.stubEnv('DISPLAY', ':0');
    vi.stubEnv('VOSTREL_USER_DATA_PATH', join(folder, 'data'));
    vi.stubEnv('VOSTREL_START_SCRIPT', undefined);
  });

  afterAll(async () => {
    vi.unstubAllEnvs();
    await rm(folder, { recursive: true });
  });

  it('registers the application as the handler of a link scheme, and opens such links with it', async () => {
    expect(await isLinkSchemeHandler('vostrel-test')).toBe(false);
    const launch = { executable: browser, arguments: ['--from', '/a/script.mjs'] };
    expect(await registerLinkScheme('vostrel-test', launch)).toBe(true);
    expect(await isLinkSchemeHandler('vostrel-test')).toBe(true);

    await opener.openUrl('vostrel-test://auth/return?a=1&b=$HOME');
    // The script may still be running when `openUrl` returns, so this polls; a file that doesn't
    // exist yet just causes another attempt. The `$HOME` in the link must arrive literally, which
    // shows that no shell has expanded it.
    await vi.waitFor(
      async () =>
        expect((await readFile(join(folder, 'opened'), 'utf8')).split('\n')).toEqual([
          '--from',
          '/a/script.mjs',
          'vostrel-test://auth/return?a=1&b=$HOME',
          '',
        ]),
      60_000,
    );
  });

  it("opens web addresses in the application's own browser if the system has none, and fails for other addresses", async () => {
    vi.stubEnv('BROWSER', join(folder, 'missing'));
    // Time stands still for these two functions, so a timeout based on them can't fire in this
    // process, however slowly `xdg-open` fails.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    onTestFinished(() => void vi.useRealTimers());
    const url = 'https://example.com/?a=1&b=%20';
    await opener.openUrl(url);
    expect(browse).toHaveBeenCalledWith(url);
    browse.mockRejectedValueOnce(new Error('No display'));
    await expect(opener.openUrl(url)).rejects.toThrow(`yourself: ${url}`);
    await expect(opener.openUrl('mailto:zoe@example.com')).rejects.toThrow('could not open it');
    // Counts the successful and the rejected fallback; the `mailto:` address must not have added a
    // third call.
    expect(browse).toHaveBeenCalledTimes(2);
    await expect(opener.openPath(join(folder, 'nothing'))).rejects.toThrow('ENOENT');
    await expect(opener.openUrl('--version')).rejects.toThrow('Invalid URL');
  });

  it("opens a URL in the application's browser if the user's default browser exits with an error", async () => {
    const slow = join(folder, 'slow');
    const isTaken = join(folder, 'is-taken');
    // The script blocks until the file `is-taken` exists and then fails, so the test itself
    // decides when the failure happens.
    await writeFile(slow, `#!/bin/sh\nuntil test -e "${isTaken}"; do sleep 0.1; done; exit 1\n`);
    await chmod(slow, 0o755);
    vi.stubEnv('BROWSER', slow);
    // Points the search for installed browsers to a folder that contains none.
    vi.stubEnv('XDG_DATA_DIRS', join(folder, 'home'));
    browse.mockClear();
    const url = 'https://example.com/';
    await opener.openUrl(url);
    // `openUrl` has already resolved although the script is still waiting, so the fallback can
    // only come from the late-failure callback.
    expect(browse).not.toHaveBeenCalled();
    await writeFile(isTaken, '');
    await vi.waitFor(() => expect(browse).toHaveBeenCalledExactlyOnceWith(url), 20_000);
  });
});

it.each([
  ['/usr/bin/node', '/usr/bin/node'],
  ['a "b" $c', String.raw`"a \\"b\\" \\$c"`],
  ['100%', '"100%%"'],
])('quoteForDesktopEntry converts the argument %s to %s', (word, quoted) => {
  // In a desktop entry, `%` begins a field code and is therefore doubled. Backslashes are doubled
  // because the file format's own unescaping comes before the unquoting.
  expect(quoteForDesktopEntry(word)).toBe(quoted);
});
