import { setTimeout as wait } from 'node:timers/promises';
import { SharedFlights } from '../../../base/common/single-flight';
import { getProjectFiles } from '../../../base/node/project/project-files';
import { retryWhileLocked } from '../locked-database';
import type { AppEnvironments } from './app-environments';
import type { AppOutput } from './app-output';
import { buildVersion } from './build-version';
import { getFilesOfBuild, findBuiltFiles, recordBuiltFiles, recordFilesOfFirstStart } from './built-files';
import type { createRepositoryFinder } from './commit-source';
import { adviseOnDefaultAddress } from './default-address';
import type { Deployment, DeploymentStore, Stage } from './deployment-store';
import { checkOutCommitWithSubmodules } from './fetch-version';
import { prepareFirstPageCheck } from './first-page-check';
import { type AppRunner, REPLACED_VERSION_TIMEOUT_MS } from './app-runner';
import { adviseOnLostSessions } from './lost-session-advice';
import { replaceVersion } from './replace-version';
import { describeDeploymentFailure } from './deployment-failure';
import { RunLog } from './run-log';
import { type Site, startVersion } from './site';
import { adviseOnUnstartedServer } from './unstarted-server';
import type { OnOutput, StartCommand } from './version-commands';
import type { VersionFolders } from './version-folders';

interface DeploymentRunOptions {
  store: DeploymentStore;
  sites: AppRunner;
  startCommand: StartCommand;
  environments: AppEnvironments;
  folders: VersionFolders;
  output: AppOutput;
  /** Where the commit is; fails with a sentence for the user. */
  findSource: ReturnType<typeof createRepositoryFinder>;
  /** The name and port under which the app will be found. */
  getAppHost(projectId: string): string;
  /** Keeps the service from ending; answers how to give that up. */
  holdService(): () => void;
}

interface RunUnderWay {
  id: string;
  projectId: string;
  log: RunLog;
  controller: AbortController;
  ended: Promise<void>;
}

const MOST_ATTEMPTS = 2;
const RETRY_MS = 5000;
const WAITING = 'Another publish is being built on this computer. This one follows.\n';
const INTERRUPTED =
  'The publish was interrupted twice. Publish again when this computer has less to do.';

async function orEnd(site: Site, work: () => Promise<void>): Promise<Site> {
  try {
    await work();
    return site;
  } catch (error) {
    await site.end();
    throw error;
  }
}

/** Takes runs from their commits to their addresses. One is built at a time, while others start. */
export function createDeploymentRunner(options: DeploymentRunOptions) {
  const { store, sites, startCommand, environments, folders, output } = options;
  /** One for each project, so that its runs keep their order. */
  const underWay = new Map<string, RunUnderWay>();
  /** Two builds at once would leave the user little of his computer. */
  let builder: RunUnderWay | null = null;
  const leaving = new SharedFlights<void>();
  let isClosed = false;

  function letOthersBuild(started: RunUnderWay): void {
    if (builder !== started) return;
    builder = null;
    wake();
  }

  async function build(run: Deployment, running: RunUnderWay): Promise<void> {
    const { log, controller } = running;
    const { signal } = controller;
    const version = folders.of(run.id);
    const enter = async (status: Stage) => {
      signal.throwIfAborted();
      await retryWhileLocked(() => store.change(run.id, { status }));
    };
    await enter('preparing');
    const host = options.getAppHost(run.project_id);
    await using firstPage = await prepareFirstPageCheck(host, folders.of(`${run.id}.browser`));
    const { repository, folders: ownFolders } = await options.findSource(run);
    await checkOutCommitWithSubmodules(repository, run.commit_sha, version, ownFolders, signal);
    const environment = await environments.settle(run.id);
    if (!environment) {
      // It waits for the user.
      await removeVersion(run.id);
      signal.throwIfAborted();
      return;
    }
    log.hide(environment.secrets);
    const started = { folder: version, variables: environment.variables, startCommand };

    await enter('building');
    const brought = await findBuiltFiles(version);
    await buildVersion({ ...started, log, signal });
    await recordBuiltFiles(version, brought);

    await enter('deploying');
    // An app may take minutes to answer.
    letOthersBuild(running);
    const former = store.deployedOf(run.project_id);
    let missing: string | null = null;
    let printed = log;
    await replaceVersion(sites, former, {
      signal,
      log,
      async start(hear, limit) {
        const onOutput: OnOutput = (...text) => {
          printed.append(...text);
          hear(...text);
        };
        const site = await startVersion({ ...started, signal: limit, onOutput });
        return orEnd(site, async () => {
          await enter('verifying');
          await recordFilesOfFirstStart(version, former && folders.of(former.id));
          const files = getProjectFiles(version);
          const found = [
            await firstPage.check(site, files, limit),
            await adviseOnLostSessions(version),
            await adviseOnDefaultAddress(version, environment.variables, `http://${host}`),
            await adviseOnUnstartedServer(site, files, await getFilesOfBuild(version)),
          ];
          missing = found.filter(Boolean).join(' ') || null;
        });
      },
      async goLive(site) {
        await orEnd(site, () =>
          retryWhileLocked(() => {
            signal.throwIfAborted();
            store.goLive(run.id, log.text, missing);
          }),
        );
        // What it prints from here on is no publish's any more.
        printed = output.of(run.id);
        printed.hide(environment.secrets);
        sites.take(run.id, site);
        if (former) void removeVersion(former.id, REPLACED_VERSION_TIMEOUT_MS);
      },
    });
  }

  const removeVersion = (id: string, patienceMs?: number): Promise<void> =>
    leaving.run(id, async () => {
      await sites.retire(id, patienceMs);
      await folders.remove(id);
      output.forget(id);
    });

  async function follow(run: Deployment, running: RunUnderWay): Promise<void> {
    const { log, controller } = running;
    try {
      if (run.attempts >= MOST_ATTEMPTS) throw new Error(INTERRUPTED);
      await retryWhileLocked(() => store.change(run.id, { attempts: run.attempts + 1 }));
      await build(run, running);
    } catch (error) {
      // The next start begins it anew, and in an empty folder.
      if (isClosed) return;
      log.endLine();
      const isCancelled = controller.signal.aborted;
      const settled = store.read(run.id);
      const stage = settled?.status as Stage | undefined;
      const given = settled ? environments.givenNames(settled) : [];
      const former = store.deployedOf(run.project_id);
      const live = former && { folder: folders.of(former.id), log: former.log };
      const failed = { folder: folders.of(run.id), log: log.text, given, live };
      const reason = isCancelled ? null : await describeDeploymentFailure(error, failed);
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
    if (builder || isClosed) return;
    const next = store.waiting().find(({ project_id }) => !underWay.has(project_id));
    if (!next) return;
    const release = options.holdService();
    const running: RunUnderWay = {
      id: next.id,
      projectId: next.project_id,
      log: new RunLog(),
      controller: new AbortController(),
      ended: Promise.resolve(),
    };
    // The service ended before the run did.
    if (next.is_cancelled) running.controller.abort();
    builder = running;
    underWay.set(next.project_id, running);
    running.ended = follow(next, running)
      .catch(async (error) => {
        console.error('[deployments] a run could not be recorded', error);
        await wait(RETRY_MS);
      })
      .finally(() => {
        underWay.delete(running.projectId);
        // The project may have been removed while the run was ending.
        if (!isClosed && !store.read(running.id)) void removeVersion(running.id);
        if (builder === running) builder = null;
        release();
        wake();
      });
  }

  const runningOf = (id: string) => [...underWay.values()].find((running) => running.id === id);

  /** Ends and removes what no record knows any more, and what a killed build left behind. */
  async function tidy(): Promise<void> {
    store.forgetAddresses();
    for (const { id, controller } of underWay.values()) if (!store.read(id)) controller.abort();
    const settle = async (id: string) => {
      const run = store.read(id);
      if (run?.is_deployed) await folders.completeNote(run);
      else if (!runningOf(id)) await removeVersion(id);
    };
    await Promise.all((await folders.all()).map(settle));
  }

  return {
    wake,
    removeVersion,
    tidy,
    /** What the run has printed so far, or why it hasn't begun. */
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
