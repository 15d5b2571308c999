import { type Environment, SETTING } from '../../base/common/setting-names';

/** The page's policy admits these services exactly where the page uses them. */

export const isAnalyticsOn = (env: Environment): boolean =>
  env[SETTING.analyticsEnabled] === 'true' && env[SETTING.applicationEnvironment] === 'production';

export const isSupportWidgetOn = (env: Environment): boolean =>
  env[SETTING.supportWidgetEnabled] === 'true' &&
  ['production', 'staging'].includes(env[SETTING.applicationEnvironment] ?? '');
