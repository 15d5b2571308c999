import type { Locator } from 'playwright-core';

/** Clicks a "Retry" button. The page may also retry by itself at any time, which removes the button. */
export const clickRetry = (retry: Locator) =>
  Promise.race([retry.click().catch(() => {}), retry.waitFor({ state: 'detached' })]);
