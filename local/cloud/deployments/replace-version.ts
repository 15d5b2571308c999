import { setTimeout as wait } from 'node:timers/promises';
import type { Deployment } from './deployment-store';
import type { AppRunner } from './published-app-runner';
import { ResourceConflict } from './resource-conflict';
import type { RunLog } from './run-log';
import type { Site } from './site';
import type { OnOutput } from './version-commands';

interface NewVersion {
  /** Starts the new version of the app, and returns it once its first page has been checked. */
  start(onOutput: OnOutput, signal: AbortSignal): Promise<Site>;
  /** Sends all further requests to the new version. If this fails, the new version is ended. */
  goLive(site: Site): Promise<void>;
  signal: AbortSignal;
  log: RunLog;
}

/** How long to wait for the app's other servers, which may start later than the server that provides its pages. */
const OTHER_SERVERS_TIMEOUT_MS = 5000;
const CHECK_INTERVAL_MS = 200;
/** The time limit for starting a version after the former one has ended. It is short, because visitors have to wait. */
const MAX_INTERRUPTION_MS = 2 * 60_000;
const TOO_SLOW =
  'The new version did not respond within 2 minutes. The previous version is online again.';

const FORMER_ENDS_FIRST =
  'The new version seems to need the live version’s port or database. Stopping the live version, then restarting the new one.\n';

/**
 * Starts the new version after the old one has stopped. Visitors wait in the meantime. Throws an error if this takes
 * too long.
 */
async function startDuringInterruption({ start, signal }: NewVersion): Promise<Site> {
  const timeLimit = AbortSignal.timeout(MAX_INTERRUPTION_MS);
  try {
    return await start(() => {}, AbortSignal.any([signal, timeLimit]));
  } catch (error) {
    const wasTooSlow = timeLimit.aborted && !signal.aborted;
    throw wasTooSlow ? new Error(TOO_SLOW) : error;
  }
}

async function waitForPorts(site: Site, count: number, isOver: () => boolean): Promise<boolean> {
  const deadline = performance.now() + OTHER_SERVERS_TIMEOUT_MS;
  while ((await site.otherPorts()).length < count) {
    if (isOver() || performance.now() > deadline) return false;
    await wait(CHECK_INTERVAL_MS);
  }
  return true;
}

/**
 * Replaces the live version with a new one, without an interruption if both versions can run at the same time.
 * Otherwise, stops the live version first, and starts it again if the new one fails.
 */
export async function replacePublishedVersion(
  appRunner: AppRunner,
  formerVersion: Deployment | null,
  newVersion: NewVersion,
): Promise<void> {
  const { start, goLive, signal, log } = newVersion;
  if (!formerVersion) return goLive(await start(() => {}, signal));

  await appRunner.replaceLiveVersion(formerVersion, async (endFormerVersion) => {
    const conflict = new ResourceConflict();
    let startError: unknown;
    const newSite = await start(conflict.readOutput, signal).catch((error) => {
      startError = error;
      return null;
    });

    const formerSite = await appRunner.running(formerVersion.id);
    const formerPorts = (await formerSite?.otherPorts()) ?? [];
    const hasConflict = () => formerSite !== null && conflict.mayBeCausedByPorts(formerPorts);
    const isOver = () => signal.aborted || hasConflict();
    // Waits until the new version listens on as many ports as the former one. If there are fewer, a port was probably
    // taken, which some servers don't report.
    const hasAllServers = !newSite || (await waitForPorts(newSite, formerPorts.length, isOver));

    // If both versions can run side by side, stopping the old one wouldn't fix the new one's error. So the start isn't
    // tried again.
    const canRunTogether = hasAllServers && !hasConflict();
    if (canRunTogether || signal.aborted) {
      if (!newSite) throw startError;
      return goLive(newSite);
    }

    await newSite?.end();
    log.endLine();
    log.append(FORMER_ENDS_FIRST);
    await endFormerVersion();
    const restartedSite = await startDuringInterruption(newVersion);
    await waitForPorts(restartedSite, formerPorts.length, () => signal.aborted);
    await goLive(restartedSite);
  });
}
