import type { ChildProcess } from 'node:child_process';
import { checkPortReady } from '../../../../../../base/node/check-port-ready';
import {
  hasExited,
  type OperatingSystem,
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

async function answers(
  { expectedUrl, readinessCheck }: PreviewConfig,
  signal: AbortSignal,
  note: (hindrance: string) => void,
): Promise<boolean> {
  if (readinessCheck.type === 'port') {
    const { port, host = '127.0.0.1' } = readinessCheck;
    const addresses = await previewAddresses(host);
    const answers = addresses.map((address) => checkPortReady(port, address, signal));
    const isReady = (await Promise.all(answers)).includes(true);
    if (!isReady) note(`Nobody takes connections on port ${port} of ${host}.`);
    return isReady;
  }
  const { url = expectedUrl, expectStatus } = readinessCheck;
  return checkHttpReady(url, expectStatus, signal, note);
}

/**
 * Answers where the child's page is, once it is there. A page of somebody else's server is never taken
 * for it. `said` is where the server itself says that it is. Whoever asks hears by themselves when the
 * child has ended. What was in the way until the time was over is the failure's cause.
 */
export async function waitForReady(
  system: OperatingSystem,
  child: ChildProcess,
  recipe: PreviewConfig,
  cancelled: AbortSignal,
  said: () => SaidPlace,
): Promise<string> {
  const timeout = AbortSignal.timeout(readinessTimeoutOf(recipe));
  const signal = AbortSignal.any([cancelled, timeout]);
  const asksApp = previewUsesAppReadiness(recipe);
  const lookAt = (url: string) =>
    asksApp ? findOwnPage(system, new URL(url), child.pid) : { own: url, isTaken: false };

  let hindrance = '';
  const note = (text: string) => {
    hindrance = text;
  };
  const wanted = new URL(recipe.expectedUrl);
  /** Somebody else has the port on which the child was to be. */
  let isElsewhere = false;
  /** Where the child listens and its page may be, the likeliest place first. */
  async function ownPlaces({ url, ports = [], isTaken = false }: SaidPlace): Promise<string[]> {
    const expected = withPreviewUrl(recipe, url ?? recipe.expectedUrl).expectedUrl;
    const there = await lookAt(expected);
    if (there.own !== null) return [there.own];
    note(`This server does not listen at ${expected}.`);
    const isWaiting = portOf(new URL(expected)) === portOf(wanted);
    isElsewhere ||= isTaken || (isWaiting && there.isTaken);
    const others: string[] = [];
    for (const port of isElsewhere ? ports : []) {
      const { own } = await lookAt(replacePort(wanted, port).href);
      if (own !== null) others.push(own);
    }
    // Some frameworks keep to themselves that they could not listen, and the app says that it does.
    const isLost = isTaken || (isElsewhere && ports.includes(portOf(wanted)));
    if (isWaiting && isLost && others.length === 0) throw new Error(PREVIEW_PORT_CONFLICT);
    return others;
  }

  while (!signal.aborted) {
    const { url: reported } = said();
    for (const url of await ownPlaces(said())) {
      // Who is asked only now has no time to answer: what was in the way before still holds.
      if (signal.aborted) break;
      const isReady =
        (await answers(withPreviewUrl(recipe, url), signal, note)) &&
        (await lookAt(url)).own === url &&
        !hasExited(child) &&
        !signal.aborted &&
        said().url === reported;
      if (isReady) return url;
    }
    await waitForNextReadinessProbe(PAUSE_MS, signal).catch(() => {});
  }
  if (cancelled.aborted) throw new Error('Preview start cancelled.');
  throw new Error(PREVIEW_TIMEOUT, { cause: hindrance });
}
