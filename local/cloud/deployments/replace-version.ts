import { setTimeout as wait } from 'node:timers/promises';
import type { Deployment } from './deployment-store';
import type { AppRunner } from './app-runner';
import type { RunLog } from './run-log';
import type { Site } from './site';
import { ResourceConflict } from './resource-conflict';
import type { OnOutput } from './version-commands';

interface NewVersion {
  /** Answers once it is in order. */
  start(onOutput: OnOutput, signal: AbortSignal): Promise<Site>;
  /** From here on requests go to it; ends it where that fails. */
  goLive(site: Site): Promise<void>;
  signal: AbortSignal;
  log: RunLog;
}

/** A second server of the app may be later than the one with its pages. */
const LATE_MS = 5000;
const LOOK_EVERY_MS = 200;
/** Visitors wait for it. */
const IN_TURN_MS = 2 * 60_000;
const TOO_SLOW =
  'The new version did not answer within 2 minutes. The former one had to make way for it, and is back.';

const MAKES_WAY =
  'The live version seems to hold what this one needs: it ends first, and this one starts again.\n';

/** Whether it comes to listen on as many ports as the version before. */
async function opensPorts(site: Site, count: number, isOver: () => boolean): Promise<boolean> {
  const deadline = performance.now() + LATE_MS;
  while ((await site.otherPorts()).length < count) {
    if (isOver() || performance.now() > deadline) return false;
    await wait(LOOK_EVERY_MS);
  }
  return true;
}

/**
 * Brings a version to its address while the former one still answers. Where both can't run at once, the
 * former one ends before, and is there again if this one fails.
 */
export async function replaceVersion(
  sites: AppRunner,
  former: Deployment | null,
  { start, goLive, signal, log }: NewVersion,
): Promise<void> {
  if (!former) return goLive(await start(() => {}, signal));
  await sites.succeed(former, async (takeTurn) => {
    const taken = new ResourceConflict();
    let failure: unknown;
    const next = await start(taken.readOutput, signal).catch((error) => {
      failure = error;
      return null;
    });
    const running = await sites.running(former.id);
    const ports = (await running?.otherPorts()) ?? [];
    const saysSo = () => running !== null && taken.mayBeCausedByPorts(ports);
    const isOver = () => signal.aborted || saysSo();
    // Some servers give up without a word when their port is taken.
    const isWhole = !next || (await opensPorts(next, ports.length, isOver));
    if (signal.aborted || (isWhole && !saysSo())) {
      if (!next) throw failure;
      return goLive(next);
    }
    await next?.end();
    log.endLine();
    log.append(MAKES_WAY);
    await takeTurn();
    const limit = AbortSignal.timeout(IN_TURN_MS);
    const site = await start(() => {}, AbortSignal.any([signal, limit])).catch((error) => {
      throw limit.aborted && !signal.aborted ? new Error(TOO_SLOW) : error;
    });
    await opensPorts(site, ports.length, () => signal.aborted);
    await goLive(site);
  });
}
