import { SETTING } from '../../../base/common/setting-names';

/** Returns the path of the git program that the desktop has chosen for this process. */
export const runtimeGitPath = (): string => process.env[SETTING.gitPath] || 'git';
