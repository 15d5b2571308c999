import type { Locator, Page } from 'playwright-core';

const USABLE = 'xpath=self::*[not(@disabled) and not(@aria-disabled="true")]';

let isInstalled = false;

/** Makes `press` wait until a button is enabled, as `click` already does. Otherwise the key would have no effect. */
export function makeKeyPressesWait(page: Page): void {
  if (isInstalled) return;
  isInstalled = true;
  const locators = Object.getPrototypeOf(page.locator(USABLE)) as Locator;
  const { press } = locators;
  locators.press = function pressUsable(this: Locator, ...how) {
    return press.apply(this.locator(USABLE), how);
  };
}
