import { type Environment, SETTING } from '../../base/common/setting-names';

/**
 * These functions decide whether the page uses a third-party service. The page's content security policy depends
 * on them too, so that it allows exactly the services that are used.
 */

export const isAnalyticsOn = (env: Environment): boolean =>
  env[SETTING.analyticsEnabled] === 'true' && env[SETTING.applicationEnvironment] === 'production';

export const isSupportWidgetOn = (env: Environment): boolean =>
  env[SETTING.supportWidgetEnabled] === 'true' &&
  ['production', 'staging'].includes(env[SETTING.applicationEnvironment] ?? '');
