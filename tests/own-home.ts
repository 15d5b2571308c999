import { mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';

/** What a person has set for git, GitHub, programs of ours, the desktop or the language. */
const OF_THE_PERSON =
  /^(GIT_|GH_|GITHUB_|VOSTREL_(?!CHROMIUM$)|XDG_|DBUS_|SSH_|LC_|LANG(UAGE)?$|TZ$|EMAIL$|EDITOR$|VISUAL$|PAGER$|BROWSER$|(WAYLAND_)?DISPLAY$)|_(API_KEY|TOKEN|SECRET|PASSWORD)$/;

const GIT_SETTINGS = `[user]
	name = Test
	email = test@example.com
[init]
	defaultBranch = main
`;

/**
 * Runs once, before any test starts: nothing of the machine's owner gets into the tests, nor anything of
 * theirs to the owner.
 */
export default async function moveIn(): Promise<() => Promise<void>> {
  const home = await mkdtemp(join(tmpdir(), 'home-of-tests-'));
  await writeFile(join(home, '.gitconfig'), GIT_SETTINGS);
  for (const name of Object.keys(process.env)) {
    if (OF_THE_PERSON.test(name)) delete process.env[name];
  }
  const launcher = join(home, '.program-launcher.mjs');
  await build({
    entryPoints: [join(import.meta.dirname, '../base/node/program-launcher-process.ts')],
    outfile: launcher,
    bundle: true,
    platform: 'node',
    format: 'esm',
  });
  // Not GIT_CONFIG_GLOBAL: it would hide the settings of tests that have a home of their own.
  const own = {
    HOME: home,
    USERPROFILE: home,
    GIT_CONFIG_NOSYSTEM: '1',
    LANG: 'C.UTF-8',
    TZ: 'UTC',
    PROGRAM_LAUNCHER: launcher,
  };
  Object.assign(process.env, own);
  return () => removeFolderWithRetries(home);
}
