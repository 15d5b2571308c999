import type { ChildProcess } from 'node:child_process';
import { checkPortReady } from '../../../../../../base/node/check-port-ready';
import {
  hasExited,
  type ProcessFunctions,
} from '../../../../../../base/node/system/operating-system';
import { portOf, replacePort } from '../../../../../shared/loopback-url';
import {
  PREVIEW_PORT_CONFLICT,
  PREVIEW_TIMEOUT,
  type PreviewConfig,
} from '../../../contract/previews';
import type { SaidPlace } from './announced-place';
import { findOwnPage, previewAddresses } from './preview-listener-ownership';
import { checkHttpReady, waitForNextReadinessProbe } from './preview-readiness';
import { previewUsesAppReadiness, withPreviewUrl } from './preview-reported-url';

const PAUSE_MS = 100;
const USUAL_TIMEOUT_MS = 30_000;

export const readinessTimeoutOf = ({ readinessCheck }: PreviewConfig): number =>
  readinessCheck.timeoutMs ?? USUAL_TIMEOUT_MS;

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
    if (!isReady) setReason(`Nobody takes connections on port ${port} of ${host}.`);
    return isReady;
  }
  const { url = expectedUrl, expectStatus } = readinessCheck;
  return checkHttpReady(url, expectStatus, signal, setReason);
}

/**
 * Waits until the page of the child process is ready, and returns its address. Never returns the address of another
 * program. The caller has to notice the end of the child process itself. After a timeout, the error's `cause` is the
 * last reason why the page wasn't ready.
 */
export async function waitForReady(
  system: ProcessFunctions,
  child: ChildProcess,
  config: PreviewConfig,
  cancelled: AbortSignal,
  said: () => SaidPlace,
): Promise<string> {
  const timeout = AbortSignal.timeout(readinessTimeoutOf(config));
  const signal = AbortSignal.any([cancelled, timeout]);
  const asksApp = previewUsesAppReadiness(config);
  const lookAt = (url: string) =>
    asksApp ? findOwnPage(system, new URL(url), child.pid) : { own: url, isTaken: false };

  let reason = '';
  const setReason = (text: string) => {
    reason = text;
  };
  const configuredUrl = new URL(config.expectedUrl);
  /** Whether another program uses the port on which the child process was expected. */
  let isPortTaken = false;
  /** Returns the addresses at which the child process may serve its page, the most likely one first. */
  async function ownPlaces({ url, ports = [], isTaken = false }: SaidPlace): Promise<string[]> {
    const expected = withPreviewUrl(config, url ?? config.expectedUrl).expectedUrl;
    const expectedPlace = await lookAt(expected);
    if (expectedPlace.own !== null) return [expectedPlace.own];
    setReason(`This server does not listen at ${expected}.`);
    const isConfiguredPort = portOf(new URL(expected)) === portOf(configuredUrl);
    isPortTaken ||= isTaken || (isConfiguredPort && expectedPlace.isTaken);
    const otherUrls: string[] = [];
    for (const port of isPortTaken ? ports : []) {
      const { own } = await lookAt(replacePort(configuredUrl, port).href);
      if (own !== null) otherUrls.push(own);
    }
    // Some frameworks don't report that the port is in use, and the app prints the port as if it were listening there.
    const couldNotListen = isTaken || (isPortTaken && ports.includes(portOf(configuredUrl)));
    if (isConfiguredPort && couldNotListen && otherUrls.length === 0)
      throw new Error(PREVIEW_PORT_CONFLICT);
    return otherUrls;
  }

  while (!signal.aborted) {
    const { url: reported } = said();
    for (const url of await ownPlaces(said())) {
      // Stops after a timeout, because another check would fail immediately and replace the actual reason.
      if (signal.aborted) break;
      const isReady =
        (await isResponding(withPreviewUrl(config, url), signal, setReason)) &&
        (await lookAt(url)).own === url &&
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
