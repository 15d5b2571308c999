import { mkdtemp, realpath } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { vi } from 'vitest';
import type { GitHub } from '../../../../../tests/github/github';

/** The home of a user whose git and `gh` know GitHub; all that this process starts lives there. */
export async function openGitHubHome(github: GitHub): Promise<string> {
  const home = await realpath(await mkdtemp(join(tmpdir(), 'home-')));
  for (const [name, value] of Object.entries(github.settings)) vi.stubEnv(name, value);
  for (const name of ['GH_TOKEN', 'GITHUB_TOKEN', 'GH_CONFIG_DIR', 'GIT_SSL_CAINFO']) {
    vi.stubEnv(name, undefined);
  }
  vi.stubEnv('HOME', home);
  vi.stubEnv('XDG_CONFIG_HOME', join(home, '.config'));
  await github.signIn(home);
  return home;
}
