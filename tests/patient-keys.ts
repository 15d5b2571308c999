import type { Locator, Page } from 'playwright-core';

const USABLE = 'xpath=self::*[not(@disabled) and not(@aria-disabled="true")]';

let isPatient = false;

/** A click waits for a button that can't be used yet. Now a key does so, too: it would be lost. */
export function letKeysWait(page: Page): void {
  if (isPatient) return;
  isPatient = true;
  const locators = Object.getPrototypeOf(page.locator(USABLE)) as Locator;
  const { press } = locators;
  locators.press = function pressUsable(this: Locator, ...how) {
    return press.apply(this.locator(USABLE), how);
  };
}
