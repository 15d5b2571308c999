import { mkdtemp, realpath } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { vi } from 'vitest';
import type { GitHub } from '../../../../../tests/github/github';

/**
 * Creates the home folder of a user who is signed in to GitHub, and makes all programs that this process starts use it.
 */
export async function createHomeFolderSignedInToGitHub(githubTestServer: GitHub): Promise<string> {
  const home = await realpath(await mkdtemp(join(tmpdir(), 'home-')));
  for (const [name, value] of Object.entries(githubTestServer.settings)) vi.stubEnv(name, value);
  for (const name of ['GH_TOKEN', 'GITHUB_TOKEN', 'GH_CONFIG_DIR', 'GIT_SSL_CAINFO']) {
    vi.stubEnv(name, undefined);
  }
  vi.stubEnv('HOME', home);
  vi.stubEnv('XDG_CONFIG_HOME', join(home, '.config'));
  await githubTestServer.signIn(home);
  return home;
}
