import { mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';

/**
 * Matches the names of environment variables that contain credentials, or the user's settings for git, GitHub, Vostrel,
 * the desktop or the language.
 */
const USER_VARIABLES =
  /^(GIT_|GH_|GITHUB_|VOSTREL_(?!CHROMIUM$)|XDG_|DBUS_|SSH_|LC_|LANG(UAGE)?$|TZ$|EMAIL$|EDITOR$|VISUAL$|PAGER$|BROWSER$|(WAYLAND_)?DISPLAY$)|_(API_KEY|TOKEN|SECRET|PASSWORD)$/;

const GIT_SETTINGS = `[user]
	name = Test
	email = test@example.com
[init]
	defaultBranch = main
`;

/**
 * Creates a home folder for all tests before they start, so that they neither use nor change the user's settings and
 * data.
 */
export default async function createTestHome(): Promise<() => Promise<void>> {
  const home = await mkdtemp(join(tmpdir(), 'home-of-tests-'));
  await writeFile(join(home, '.gitconfig'), GIT_SETTINGS);
  for (const name of Object.keys(process.env)) {
    if (USER_VARIABLES.test(name)) delete process.env[name];
  }
  const launcher = join(home, '.program-launcher.mjs');
  await build({
    entryPoints: [join(import.meta.dirname, '../base/node/program-launcher-process.ts')],
    outfile: launcher,
    bundle: true,
    platform: 'node',
    format: 'esm',
  });
  // Don't set `GIT_CONFIG_GLOBAL`: git would then ignore the `.gitconfig` in the home folders that some tests create.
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
