import { devNull } from 'node:os';
import { SETTING } from '../../../base/common/setting-names';
import { getVostrelGitServerSettings, withGitSettings } from '../../../base/node/git';

export const getGitExecutablePath = () => process.env[SETTING.gitPath] || 'git';

/** Returns the environment in which the git host runs git. It ignores the user's own git settings and variables. */
export function createGitServerEnvironment(hooksFolder: string): NodeJS.ProcessEnv {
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
  return withGitSettings(env, getVostrelGitServerSettings(hooksFolder));
}
