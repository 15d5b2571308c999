import { type Environment, isDevelopmentRun } from '../../../base/common/setting-names';
import type { ShellApplication } from '../../shell';

/** Returns whether another program controls the application over standard input, while the window stays hidden. */
export function isStdinControlEnabled(
  application: Pick<ShellApplication, 'isPackaged'>,
  env: Environment = process.env,
): boolean {
  return (
    env.VOSTREL_HEADLESS_OUTAGE_CONTROL === '1' && isDevelopmentRun(env) && !application.isPackaged
  );
}

/** Returns whether the agent runtime is simulated, so that screens can be tested without one. */
export function isMockedE2eRuntimeIpcEnabled(env: Environment = process.env): boolean {
  return env.VOSTREL_E2E_MOCK_RUNTIME_READY === '1' && isDevelopmentRun(env);
}

export function isBlankStartPageRequestedByTest(env: Environment = process.env): boolean {
  return env.VOSTREL_E2E_BOOTSTRAP_BLANK === '1';
}

/** Returns the fixed size and background color of the window for UX reviews, or null in normal use. */
export function getWindowOptionsForUxReview(
  env: Environment = process.env,
): { width: number; height: number; background: string } | null {
  if (env.VOSTREL_E2E_UX_REVIEW !== '1') return null;
  return { width: 1440, height: 820, background: '#f7f7f7' };
}
