import { SETTING } from '../../../base/common/setting-names';

/** The git that the application has found for its programs. */
export const getGitPath = (): string => process.env[SETTING.gitPath] || 'git';
