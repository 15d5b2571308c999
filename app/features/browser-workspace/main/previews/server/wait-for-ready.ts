import type { ChildProcess } from 'node:child_process';
import { createSignalWithTimeout } from '../../../../../../base/common/deadline';
import { checkPortReady } from '../../../../../../base/node/check-port-ready';
import {
  hasExited,
  type PreviewProcessManager,
} from '../../../../../../base/node/system/operating-system';
import { getPort, replacePort } from '../../../../../shared/loopback-url';
import {
  PREVIEW_PORT_CONFLICT,
  PREVIEW_TIMEOUT,
  type PreviewConfig,
} from '../../../contract/previews';
import { checkWhetherProcessListensAtUrl, previewAddresses } from './preview-listener-ownership';
import { checkHttpReady, waitForNextReadinessProbe } from './preview-readiness';
import { previewUsesAppReadiness, withPreviewUrl } from './preview-reported-url';
import type { PrintedAddress } from './printed-address';

const PAUSE_MS = 100;
const USUAL_TIMEOUT_MS = 30_000;

export const getReadinessTimeoutMs = ({ readinessCheck }: PreviewConfig): number =>
  readinessCheck.timeoutMs ?? USUAL_TIMEOUT_MS;

/** How to treat a server that has accepted a request before the usual timeout, but hasn't answered it by then. */
interface SlowPageHandling {
  /** The timeout that applies instead of the usual one if it is longer. */
  timeoutMs: number;
  onDetected(): void;
}

/** Checks once whether the server is ready. If it isn't, calls `setReason` with the reason. */
async function isResponding(
  { expectedUrl, readinessCheck }: PreviewConfig,
  signal: AbortSignal,
  setReason: (reason: string) => void,
): Promise<boolean> {
  if (readinessCheck.type === 'port') {
    const { port, host = '127.0.0.1' } = readinessCheck;
    const addresses = await previewAddresses(host);
    const checks = addresses.map((address) => checkPortReady(port, address, signal));
    const isReady = (await Promise.all(checks)).includes(true);
    if (!isReady) setReason(`No server accepts connections on port ${port} of ${host}.`);
    return isReady;
  }
  const { url = expectedUrl, expectStatus } = readinessCheck;
  return checkHttpReady(url, expectStatus, signal, setReason);
}

/**
 * Waits until the page of the child process is ready, and returns its address. Never returns the address of another
 * program. This function doesn't detect that the child process has ended, so the caller must do that. After a timeout,
 * the error's `cause` is the last reason why the page wasn't ready.
 */
export async function waitForReady(
  system: PreviewProcessManager,
  child: ChildProcess,
  config: PreviewConfig,
  cancelled: AbortSignal,
  said: () => PrintedAddress,
  slowPage: SlowPageHandling,
): Promise<string> {
  const timeoutMs = getReadinessTimeoutMs(config);
  const timeout = AbortSignal.timeout(timeoutMs);
  const mayPageBeSlow = config.readinessCheck.type === 'http' && slowPage.timeoutMs > timeoutMs;
  const signal = createSignalWithTimeout(cancelled, mayPageBeSlow ? slowPage.timeoutMs : timeoutMs);
  const asksApp = previewUsesAppReadiness(config);
  const lookAt = (url: string) =>
    asksApp
      ? checkWhetherProcessListensAtUrl(system, new URL(url), child.pid)
      : { ownUrl: url, isPortTaken: false };

  let reason = '';
  const setReason = (text: string) => {
    reason = text;
  };
  const configuredUrl = new URL(config.expectedUrl);
  let isPortTaken = false;
  /** Returns the URLs at which the app may be running, with the most likely URL first. */
  async function findPossibleUrls({
    url,
    ports = [],
    isTaken = false,
  }: PrintedAddress): Promise<string[]> {
    const expected = withPreviewUrl(config, url ?? config.expectedUrl).expectedUrl;
    const expectedPlace = await lookAt(expected);
    if (expectedPlace.ownUrl !== null) return [expectedPlace.ownUrl];
    setReason(`The server is not listening at ${expected}.`);
    const isConfiguredPort = getPort(new URL(expected)) === getPort(configuredUrl);
    isPortTaken ||= isTaken || (isConfiguredPort && expectedPlace.isPortTaken);
    const otherUrls: string[] = [];
    for (const port of isPortTaken ? ports : []) {
      const { ownUrl } = await lookAt(replacePort(configuredUrl, port).href);
      if (ownUrl !== null) otherUrls.push(ownUrl);
    }
    const couldNotListen = isTaken || (isPortTaken && ports.includes(getPort(configuredUrl)));
    if (isConfiguredPort && couldNotListen && otherUrls.length === 0)
      throw new Error(PREVIEW_PORT_CONFLICT);
    return otherUrls;
  }

  /** Requests the page. If the usual timeout ends before the server has answered, reports this and waits longer. */
  async function requestPage(url: string): Promise<boolean> {
    if (mayPageBeSlow) timeout.addEventListener('abort', slowPage.onDetected);
    try {
      return await isResponding(withPreviewUrl(config, url), signal, setReason);
    } finally {
      timeout.removeEventListener('abort', slowPage.onDetected);
    }
  }

  let hasAnswered = false;
  // A server that has just answered a slow request gets another attempt, because it may have printed a new address.
  while (!signal.aborted && (!timeout.aborted || hasAnswered)) {
    hasAnswered = false;
    const { url: reported } = said();
    for (const url of await findPossibleUrls(said())) {
      if (signal.aborted) break;
      hasAnswered = await requestPage(url);
      const isReady =
        hasAnswered &&
        (await lookAt(url)).ownUrl === url &&
        !hasExited(child) &&
        !signal.aborted &&
        said().url === reported;
      if (isReady) return url;
    }
    await waitForNextReadinessProbe(PAUSE_MS, signal).catch(() => {});
  }
  if (cancelled.aborted) throw new Error('Preview start cancelled.');
  throw new Error(PREVIEW_TIMEOUT, { cause: reason });
}
