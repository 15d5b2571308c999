import type { Locator } from 'playwright-core';

/** For a page that may try again by itself at any moment, and take the button away. */
export const tryAgain = (retry: Locator) =>
  Promise.race([retry.click().catch(() => {}), retry.waitFor({ state: 'detached' })]);
