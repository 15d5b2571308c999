import { devNull } from 'node:os';
import { SETTING } from '../../../base/common/setting-names';
import { GIT_MUTATION_COMMAND_TIMEOUT_MS, withGitSettings } from '../../../base/node/git';

/** Builds keep the computer busy, and an answer that comes late must not pass for none. */
export const HOST_GIT_TIMEOUT_MS = GIT_MUTATION_COMMAND_TIMEOUT_MS;

export const hostGitPath = () => process.env[SETTING.gitPath] || 'git';

/** Git with the host's settings alone, whatever the user's own files and variables say. */
export function hostGitEnvironment(hooks: string): NodeJS.ProcessEnv {
  const inherited = Object.entries(process.env).filter(
    ([name]) => !name.startsWith('GIT_') || name === 'GIT_EXEC_PATH',
  );
  const env = {
    ...Object.fromEntries(inherited),
    LC_ALL: 'C',
    GIT_CONFIG_NOSYSTEM: '1',
    GIT_CONFIG_GLOBAL: devNull,
    GIT_ATTR_NOSYSTEM: '1',
  };
  return withGitSettings(env, [
    { key: 'core.hooksPath', value: hooks },
    // What was acknowledged has reached the disk.
    { key: 'core.fsync', value: 'committed' },
    { key: 'core.fsyncMethod', value: 'batch' },
    // A project made of a template may have no older commits, and nobody could add them.
    { key: 'receive.shallowUpdate', value: 'true' },
    // Only the host itself writes these: they keep the commits of pull requests.
    { key: 'receive.hideRefs', value: 'refs/pull' },
  ]);
}
