import { setTimeout as wait } from 'node:timers/promises';
import { SharedFlights } from '../../../base/common/single-flight';
import { getProjectFiles } from '../../../base/node/project/project-files';
import { retryWhileLocked } from '../locked-database';
import type { EnvironmentVariableManager } from './app-environments';
import type { AppOutputStore } from './app-output';
import { buildAppVersion } from './build-version';
import {
  findBuiltFiles,
  getBuiltProjectFiles,
  recordBuiltFiles,
  recordFilesBuiltAtFirstStart,
} from './built-files';
import type { createRepositoryFinder } from './commit-source';
import { adviseToReplaceLocalhostAddress } from './default-address';
import { describeDeploymentFailure } from './deployment-failure';
import type { Deployment, DeploymentStore, Stage } from './deployment-store';
import { checkOutCommitWithSubmodules } from './fetch-version';
import { startBrowserToCheckFirstPage } from './first-page-check';
import { getAdviceAboutHttpsOnlySessionCookies } from './lost-session-advice';
import { type AppRunner, REPLACED_VERSION_TIMEOUT_MS } from './published-app-runner';
import { replacePublishedVersion } from './replace-version';
import { RunLog } from './run-log';
import { type Site, startAppVersion } from './site';
import { getWarningIfServerIsNotPublished } from './unstarted-server';
import type { OnOutput, StartCommand } from './version-commands';
import type { VersionFolderManager } from './version-folders';

interface DeploymentRunOptions {
  store: DeploymentStore;
  sites: AppRunner;
  startCommand: StartCommand;
  environments: EnvironmentVariableManager;
  folders: VersionFolderManager;
  output: AppOutputStore;
  /** Finds the repository with the commit, or throws an error with a text for the user. */
  findSource: ReturnType<typeof createRepositoryFinder>;
  /** Returns the host name and port at which a project's app is published. */
  getAppHost(projectId: string): string;
  /** Keeps the service from ending until the returned function is called. */
  holdService(): () => void;
}

interface RunUnderWay {
  id: string;
  projectId: string;
  log: RunLog;
  controller: AbortController;
  ended: Promise<void>;
}

const MAX_ATTEMPTS = 2;
const RETRY_MS = 5000;
const WAITING = 'Waiting until Vostrel has finished publishing another app or version.\n';
const INTERRUPTED =
  'Publishing was interrupted twice, perhaps because the computer ran out of memory. Close some programs, then publish again.';

async function endSiteOnError(site: Site, work: () => Promise<void>): Promise<Site> {
  try {
    await work();
    return site;
  } catch (error) {
    await site.end();
    throw error;
  }
}

/**
 * Builds and publishes deployments. Only one is built at a time, but the next build can begin while an app is still
 * starting.
 */
export function createDeploymentRunner(options: DeploymentRunOptions) {
  const { store, sites, startCommand, environments, folders, output } = options;
  /**
   * The deployments in progress, by project. Each project has only one at a time, so that its versions are published in
   * order.
   */
  const underWay = new Map<string, RunUnderWay>();
  /** The deployment that is being built. Two builds at once would slow the user's computer down too much. */
  let beingBuilt: RunUnderWay | null = null;
  const removals = new SharedFlights<void>();
  let isClosed = false;

  function letOthersBuild(started: RunUnderWay): void {
    if (beingBuilt !== started) return;
    beingBuilt = null;
    wake();
  }

  async function buildAndPublish(run: Deployment, running: RunUnderWay): Promise<void> {
    const { log, controller } = running;
    const { signal } = controller;
    const version = folders.of(run.id);
    const enterStage = async (status: Stage) => {
      signal.throwIfAborted();
      await retryWhileLocked(() => store.change(run.id, { status }));
    };
    await enterStage('preparing');
    const host = options.getAppHost(run.project_id);
    await using firstPage = await startBrowserToCheckFirstPage(
      host,
      folders.of(`${run.id}.browser`),
    );
    const { repository, folders: ownFolders } = await options.findSource(run);
    await checkOutCommitWithSubmodules(repository, run.commit_sha, version, ownFolders, signal);
    const environment = await environments.settle(run.id);
    if (!environment) {
      // Deletes the version's files, because the deployment was deleted or is waiting for the user to enter values. If
      // the deployment continues, the commit is checked out again.
      await removeVersion(run.id);
      signal.throwIfAborted();
      return;
    }
    log.hide(environment.secrets);
    const started = { folder: version, variables: environment.variables, startCommand };

    await enterStage('building');
    const filesBeforeBuild = await findBuiltFiles(version);
    await buildAppVersion({ ...started, log, signal });
    await recordBuiltFiles(version, filesBeforeBuild);

    await enterStage('deploying');
    // Lets the next deployment start building while this app starts, which may take minutes.
    letOthersBuild(running);
    const former = store.deployedOf(run.project_id);
    let missing: string | null = null;
    let currentLog = log;

    async function checkVersion(site: Site, limit: AbortSignal): Promise<void> {
      await enterStage('verifying');
      await recordFilesBuiltAtFirstStart(version, former && folders.of(former.id));
      const files = getProjectFiles(version);
      const remarks = [
        await firstPage.check(site, files, limit),
        await getAdviceAboutHttpsOnlySessionCookies(version),
        await adviseToReplaceLocalhostAddress(version, started.variables, `http://${host}`),
        await getWarningIfServerIsNotPublished(site, files, await getBuiltProjectFiles(version)),
      ];
      missing = remarks.filter(Boolean).join(' ') || null;
    }

    await replacePublishedVersion(sites, former, {
      signal,
      log,
      async start(onTextOfStart, limit) {
        const onOutput: OnOutput = (...text) => {
          currentLog.append(...text);
          onTextOfStart(...text);
        };
        const site = await startAppVersion({ ...started, signal: limit, onOutput });
        return endSiteOnError(site, () => checkVersion(site, limit));
      },
      async goLive(site) {
        await endSiteOnError(site, () =>
          retryWhileLocked(() => {
            signal.throwIfAborted();
            store.goLive(run.id, log.text, missing);
          }),
        );
        // From here on, the output belongs to the log of the live app, not to that of the deployment.
        currentLog = output.of(run.id);
        currentLog.hide(environment.secrets);
        sites.take(run.id, site);
        if (former) void removeVersion(former.id, REPLACED_VERSION_TIMEOUT_MS);
      },
    });
  }

  const removeVersion = (id: string, patienceMs?: number): Promise<void> =>
    removals.run(id, async () => {
      await sites.retire(id, patienceMs);
      await folders.remove(id);
      output.forget(id);
    });

  function explainFailure(run: Deployment, log: RunLog, error: unknown): Promise<string> {
    const latestRun = store.read(run.id);
    const liveVersion = store.deployedOf(run.project_id);
    return describeDeploymentFailure(error, {
      folder: folders.of(run.id),
      log: log.text,
      given: latestRun ? environments.givenNames(latestRun) : [],
      live: liveVersion && { folder: folders.of(liveVersion.id), log: liveVersion.log },
    });
  }

  async function runDeployment(run: Deployment, running: RunUnderWay): Promise<void> {
    const { log, controller } = running;
    try {
      if (run.attempts >= MAX_ATTEMPTS) throw new Error(INTERRUPTED);
      await retryWhileLocked(() => store.change(run.id, { attempts: run.attempts + 1 }));
      await buildAndPublish(run, running);
    } catch (error) {
      // If the service is shutting down, leaves the deployment unfinished. After the next start, the service repeats it
      // in an empty folder.
      if (isClosed) return;
      log.endLine();
      const isCancelled = controller.signal.aborted;
      const stage = store.read(run.id)?.status as Stage | undefined;
      const reason = isCancelled ? null : await explainFailure(run, log, error);
      await removeVersion(run.id);
      const ending = {
        status: isCancelled ? 'cancelled' : 'failed',
        failure_stage: stage,
        error: reason,
        log: log.text,
      } as const;
      await retryWhileLocked(() => store.change(run.id, ending));
    }
  }

  function wake(): void {
    if (beingBuilt || isClosed) return;
    const nextRun = store.waiting().find(({ project_id }) => !underWay.has(project_id));
    if (!nextRun) return;
    const release = options.holdService();
    const running: RunUnderWay = {
      id: nextRun.id,
      projectId: nextRun.project_id,
      log: new RunLog(),
      controller: new AbortController(),
      ended: Promise.resolve(),
    };
    if (nextRun.is_cancelled) running.controller.abort();
    beingBuilt = running;
    underWay.set(nextRun.project_id, running);
    running.ended = runDeployment(nextRun, running)
      .catch(async (error) => {
        console.error('[deployments] the state of a deployment could not be stored', error);
        await wait(RETRY_MS);
      })
      .finally(() => {
        underWay.delete(running.projectId);
        // If the project was deleted before the deployment ended, its files are no longer needed.
        if (!isClosed && !store.read(running.id)) void removeVersion(running.id);
        if (beingBuilt === running) beingBuilt = null;
        release();
        wake();
      });
  }

  const runningOf = (id: string) => [...underWay.values()].find((running) => running.id === id);

  /**
   * Cancels the deployments of deleted projects, and deletes versions that are neither live nor in progress, which a
   * crash may have left.
   */
  async function tidy(): Promise<void> {
    store.forgetAddresses();
    for (const { id, controller } of underWay.values()) if (!store.read(id)) controller.abort();
    const removeIfUnused = async (id: string) => {
      if (isClosed) return;
      const run = store.read(id);
      if (run?.is_deployed) await folders.ensureBuildRecord(run);
      else if (!runningOf(id)) await removeVersion(id);
    };
    await Promise.all((await folders.all()).map(removeIfUnused));
  }

  return {
    wake,
    removeVersion,
    tidy,
    /** Returns the deployment's output so far, or why it hasn't started yet. */
    logOf(run: Deployment): string {
      const running = runningOf(run.id);
      if (running) return running.log.text;
      if (underWay.size > 0 && run.status === 'queued') return WAITING;
      return run.is_deployed ? run.log + output.of(run.id).text : run.log;
    },

    cancel(run: Deployment): void {
      const running = runningOf(run.id);
      if (running) {
        store.change(run.id, { is_cancelled: 1 });
        running.controller.abort();
      } else {
        const failure_stage = run.awaited_names ? 'preparing' : 'queued';
        store.change(run.id, { status: 'cancelled', failure_stage, is_cancelled: 1 });
      }
    },

    async close(): Promise<void> {
      isClosed = true;
      const running = [...underWay.values()];
      for (const { controller } of running) controller.abort();
      await Promise.all(running.map(({ ended }) => ended));
    },
  };
}
