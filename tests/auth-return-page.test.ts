/*
 * Opens the page that ends a sign-in in a real browser, once without and once with the focus, and
 * compares which navigations it requests.
 */
import { expect, it, onTestFinished } from 'vitest';
import { authReturnPage, resolveAuthReturnUrl } from '../app/main/sign-in/auth-return-page';
import { openBrowser } from './browser';
import { eventually } from './eventually';

it('after signing in, the browser returns to the application only if the sign-in page still has the focus', async () => {
  const browser = await openBrowser();
  onTestFinished(() => browser.close());
  const html = authReturnPage({ title: 'Signed in', message: 'Done.', autoOpen: true });
  const opened = async (hasFocus: boolean) => {
    const page = await browser.newPage();
    // Runs before the page's own scripts, so they already get the fixed answer.
    await page.addInitScript(`document.hasFocus = () => ${hasFocus}`);
    const asked: string[] = [];
    const session = await page.context().newCDPSession(page);
    await session.send('Page.enable');
    // Records the address when the page requests it, whether or not the browser can open it.
    session.on('Page.frameRequestedNavigation', ({ url }) => void asked.push(url));
    await page.route('http://127.0.0.1/', (route) =>
      route.fulfill({ contentType: 'text/html', body: html }),
    );
    await page.goto('http://127.0.0.1/');
    return asked;
  };
  const away = await opened(false);
  const here = await opened(true);
  await eventually(() => expect(here).toEqual([resolveAuthReturnUrl()]));
  // This page was opened first, so it has had more time to ask than the one that did.
  expect(away).toEqual([]);
});
