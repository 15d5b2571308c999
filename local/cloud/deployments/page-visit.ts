import { setTimeout as wait } from 'node:timers/promises';
import { getMimeType } from 'hono/utils/mime';
import type { BrowserProcess } from '../../../base/node/browser-process';
import { ProtocolSession } from '../../../base/node/browser-session';

const LOAD_MS = 5000;
const QUIET_MS = 500;
const CLICK_MS = 200;

const THIS_COMPUTER = /^(?:localhost|127\.0\.0\.1|0\.0\.0\.0|\[::1\])$/;
/** A script that waits until the browser is idle, then returns whether the page has loaded and whether it is empty. */
const PAGE_STATE = `new Promise((resolve) => requestIdleCallback(() => resolve({
  isLoaded: document.readyState === 'complete',
  isEmpty: document.contentType === 'text/html' && !document.body?.innerText.trim() && ![...document.querySelectorAll('body *')].some((one) =>
    one.getBoundingClientRect().height > 0 && (one.shadowRoot ||
      one.matches('img, svg, canvas, video, iframe, object, embed, input, button') ||
      getComputedStyle(one).backgroundImage + getComputedStyle(one).backgroundColor !== 'nonergba(0, 0, 0, 0)')),
}), { timeout: 1000 }))`;
const CLICK_BUTTONS = `
  for (const form of document.forms) form.noValidate = true;
  for (const button of document.querySelectorAll('button, [type=submit]')) button.click();`;

/** Opens the only tab of a new browser. Call this early, because it takes longer than loading most pages. */
export async function openTab({ connection }: BrowserProcess): Promise<ProtocolSession> {
  await connection.send('Browser.setDownloadBehavior', { behavior: 'deny' });
  const { targetId } = await connection.send('Target.createTarget', { url: '' });
  const { sessionId } = await connection.send('Target.attachToTarget', { targetId, flatten: true });
  const tab = new ProtocolSession(connection, sessionId, targetId);
  const dismiss = () => tab.send('Page.handleJavaScriptDialog', { accept: false }).catch(() => {});
  tab.on('Page.javascriptDialogOpening', dismiss);
  const domains = ['Log', 'Network', 'Page', 'Runtime'] as const;
  await Promise.all(domains.map((domain) => tab.send(`${domain}.enable`)));
  return tab;
}

/** Loads a page, clicks its buttons, and reports what a visitor would notice. */
export async function testPage(tab: ProtocolSession, pageUrl: URL, blockRequests: () => void) {
  const visit = {
    pathname: '/',
    status: 0,
    /** Paths of the app's scripts, styles, images, and data files that did not load. */
    missing: new Set<string>(),
    /** Addresses on this computer, other than the app's, to which the page sent requests. */
    otherAddresses: new Set<string>(),
    errors: [] as string[],
  };
  let lastRequest = 0;
  let isBlocked = false;
  function noteRequest({ url, method = '' }: { url: string; method?: string }, type = ''): void {
    const { host, hostname, origin } = new URL(url);
    const isOther = host !== pageUrl.host;
    lastRequest = performance.now();
    if (isOther && THIS_COMPUTER.test(hostname)) visit.otherAddresses.add(origin);
    isBlocked ||= !/GET|HEAD/.test(method) || (isOther && /Script|XHR|Fetch/.test(type));
  }

  tab.on('Network.requestWillBeSent', ({ request, type }) => noteRequest(request, type));
  tab.on('Network.webSocketCreated', (socket) => noteRequest(socket));
  tab.on('Network.responseReceived', ({ type, frameId, response: { url, status, mimeType } }) => {
    const { host, pathname } = new URL(url);
    if (type === 'Document' && frameId === tab.targetId) Object.assign(visit, { pathname, status });
    const expected = /Script|Stylesheet|Image|XHR|Fetch/.test(type) && getMimeType(pathname);
    // Some apps respond to requests for missing files with an HTML page, which doesn't count as the requested file.
    const isOtherPage = mimeType === 'text/html' && !`${expected}`.includes('html');
    const isError = status >= 400 && status !== 401 && status !== 403;
    if (host === pageUrl.host && expected && (isError || isOtherPage)) visit.missing.add(pathname);
  });
  tab.on('Log.entryAdded', ({ entry: { source, text } }) => {
    if (source === 'javascript') visit.errors.push(text);
  });
  tab.on('Runtime.exceptionThrown', ({ exceptionDetails: { text, exception } }) =>
    visit.errors.push(exception?.description?.split('\n')[0] ?? text),
  );

  const evaluate = (expression: string) =>
    tab.send('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true });
  let state = { isLoaded: false, isEmpty: false };
  const isQuiet = () => state.isLoaded && performance.now() > lastRequest + QUIET_MS;
  /** Returns false if one of the page's requests was blocked, because the page may be empty only for that reason. */
  const isEmpty = () => state.isEmpty && visit.status < 400 && !isBlocked;
  const { errorText } = await tab.send('Page.navigate', { url: pageUrl.href });
  const deadline = performance.now() + (errorText ? 0 : LOAD_MS);
  while ((!isQuiet() || isEmpty()) && performance.now() < deadline) {
    await wait(50);
    state = (await evaluate(PAGE_STATE).catch(() => null))?.result.value ?? state;
  }
  blockRequests();
  const result = { ...visit, isEmpty: isQuiet() && isEmpty(), errorText };
  await evaluate(CLICK_BUTTONS);
  await wait(CLICK_MS);
  await tab.send('Page.navigate', { url: 'about:blank' });
  return result;
}
