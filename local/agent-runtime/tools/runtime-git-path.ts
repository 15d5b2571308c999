import { SETTING } from '../../../base/common/setting-names';

/** Returns the path of the git program that the desktop application has chosen for this process. */
export const getGitPath = (): string => process.env[SETTING.gitPath] || 'git';
