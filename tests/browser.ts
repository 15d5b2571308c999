import { type Browser, chromium } from 'playwright-core';
import { findBrowser } from '../app/shell/chromium/find-browser';

/** The browser that also shows the application's windows, without a visible one. */
export async function openBrowser(): Promise<Browser> {
  const isRoot = process.getuid?.() === 0;
  return chromium.launch({
    executablePath: await findBrowser(),
    args: isRoot ? ['--no-sandbox'] : [],
  });
}
