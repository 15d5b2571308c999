import type { ChildProcess } from 'node:child_process';
import { checkPortReady } from '../../../../../../base/node/check-port-ready';
import {
  hasExited,
  type OperatingSystem,
} from '../../../../../../base/node/system/operating-system';
import { PREVIEW_TIMEOUT, type PreviewConfig } from '../../../contract/previews';
import { ownedPreviewUrl, previewAddresses } from './preview-listener-ownership';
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
 * for it. `reportedUrl` is where the server itself says that it is, if it has. Whoever asks hears by
 * themselves when the child has ended. What was in the way until the time was over is the failure's cause.
 */
export async function waitForReady(
  system: OperatingSystem,
  child: ChildProcess,
  recipe: PreviewConfig,
  cancelled: AbortSignal,
  reportedUrl: () => string | null,
): Promise<string> {
  const timeout = AbortSignal.timeout(readinessTimeoutOf(recipe));
  const signal = AbortSignal.any([cancelled, timeout]);
  const asksApp = previewUsesAppReadiness(recipe);
  const findOwn = (url: string) =>
    asksApp ? ownedPreviewUrl(system, new URL(url), child.pid) : Promise.resolve(url);

  let hindrance = '';
  const note = (text: string) => {
    hindrance = text;
  };
  while (!signal.aborted) {
    const reported = reportedUrl();
    const expected = withPreviewUrl(recipe, reported ?? recipe.expectedUrl);
    const url = await findOwn(expected.expectedUrl);
    if (url === null) note(`This server does not listen at ${expected.expectedUrl}.`);
    // Who is asked only now has no time to answer: what was in the way before still holds.
    else if (!signal.aborted) {
      const isReady =
        (await answers(withPreviewUrl(recipe, url), signal, note)) &&
        (await findOwn(url)) === url &&
        !hasExited(child) &&
        !signal.aborted &&
        reportedUrl() === reported;
      if (isReady) return url;
    }
    await waitForNextReadinessProbe(PAUSE_MS, signal).catch(() => {});
  }
  if (cancelled.aborted) throw new Error('Preview start cancelled.');
  throw new Error(PREVIEW_TIMEOUT, { cause: hindrance });
}
