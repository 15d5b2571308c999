/*
 * Connects the parts that build projects, run them as apps and serve them under
 * `<label>.localhost:<port>`, and offers them as routes of the cloud service. A request to publish
 * merely checks the caller, reserves an address and adds a deployment to the store. The deployment
 * runner is then woken and does the work after the response. Incoming requests are first offered
 * to `answer` and `upgrade`, which decide by the `Host` header whether an app or the service
 * itself is meant. Nearly all parts share the same store, so a change made by a route is visible
 * to the runners.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { join } from 'node:path';
import type { Duplex } from 'node:stream';
import type { Context } from 'hono';
import { z } from 'zod';
import type { ProjectStore } from '../projects/project-store';
import { readBody, readQuery } from '../request-body';
import {
  type CloudContext,
  type CloudEnvironment,
  CloudError,
  type CloudServiceModule,
  type ProjectRole,
} from '../service-module';
import type { AccountStore } from '../sign-in/accounts';
import { createEnvironmentVariableManager } from './app-environments';
import { createAppOutputStore } from './app-output';
import { createRepositoryFinder } from './commit-source';
import { createDeploymentRecord } from './deployment-record';
import { createDeploymentRunner } from './deployment-runs';
import { createDeploymentStore, type Deployment, isInProgress } from './deployment-store';
import { addEnvironmentVariableRoutes } from './environment-routes';
import { createEnvironmentVariableStore } from './environment-store';
import { createAppRunner } from './published-app-runner';
import { startAppVersion } from './site';
import { createAppSubdomain, getAppSubdomain } from './site-label';
import { createCommandRunnerForPublishedApps } from './version-commands';
import { createFolderManagerForPublishedApps } from './version-folders';
import { createWindowRequestTracker } from './window-requests';

interface DeploymentServices {
  context: CloudContext;
  accounts: AccountStore;
  projects: ProjectStore;
  dataFolder: string;
  /** Keeps the service from ending until the returned function is called. */
  holdService(): () => void;
}

const listQuery = z.object({ project_id: z.string() });
/**
 * Only full, lowercase commit hashes are accepted: 40 digits for SHA-1 and up to 64 for SHA-256.
 * An abbreviated hash is refused.
 */
const publishBody = z.object({
  project_id: z.string(),
  expected_sha: z.string().regex(/^[0-9a-f]{40,64}$/),
  source_provider: z.literal('vostrel').optional(),
});

/**
 * Creates the part of the cloud service that builds projects, and publishes each at an address of its own on this
 * computer.
 */
export function createDeploymentModule(services: DeploymentServices) {
  const { context, accounts, projects, dataFolder, holdService } = services;
  const store = createDeploymentStore(context.database, context.now);
  const startCommand = createCommandRunnerForPublishedApps();
  const versions = join(dataFolder, 'deployments');
  const savedFiles = join(dataFolder, 'saved-files');
  const folders = createFolderManagerForPublishedApps({
    store,
    versionsFolder: versions,
    savedFilesFolder: savedFiles,
  });
  const environmentStore = createEnvironmentVariableStore(context.database);
  // Asks for the address at each use, so nothing here needs the port while the module is being
  // created.
  const port = () => Number(new URL(context.address()).port);
  // The project needs a label first, which `reserveAddress` provides. With the label `shop` and
  // port 4000, this returns `shop.localhost:4000`.
  const hostOf = (projectId: string) => `${store.label(projectId)}.localhost:${port()}`;
  const addressOf = (projectId: string) => `http://${hostOf(projectId)}`;
  const environments = createEnvironmentVariableManager({
    store,
    known: environmentStore,
    versions,
    appData: join(dataFolder, 'app-data'),
    addressOf,
    key: context.keyFor('app-environments'),
  });

  const requests = createWindowRequestTracker();
  const output = createAppOutputStore(folders.of);
  const sites = createAppRunner({
    store,
    // Starts a version that has already been published, hence `wasLive`. The secrets have to be
    // hidden before the app starts, because its output goes straight to the log, which the API
    // returns.
    async start(run, signal) {
      const { variables, secrets } = await environments.of(run);
      const log = output.of(run.id);
      log.hide(secrets);
      log.note('Starting the app.');
      const version = { folder: folders.of(run.id), variables, wasLive: true as const };
      return startAppVersion({ ...version, startCommand, signal, onOutput: log.append });
    },
    onEnded: (id, reason) => output.of(id).note(reason),
  });
  // The account of the host is looked up once, when the module is created, and not again for each
  // deployment.
  const runs = createDeploymentRunner({
    store,
    sites,
    startCommand,
    environments,
    folders,
    output,
    getAppHost: hostOf,
    holdService,
    findSource: createRepositoryFinder(dataFolder, projects, accounts.byProfile('host').id),
  });

  /** Reserves an address for the project's app. The address stays the same if the project is renamed. */
  function reserveAddress(projectId: string): void {
    if (store.label(projectId)) return;
    const label = createAppSubdomain(projects.project(projectId)?.name ?? '');
    // Tries `bank`, then `bank-2`, `bank-3` and so on, until the store accepts a label. The loop
    // has no other end, so `takeLabel` must return a false value only if the label can't be used.
    for (let count = 1; ; count += 1) {
      if (store.takeLabel(projectId, count === 1 ? label : `${label}-${count}`)) return;
    }
  }

  // Without a folder, the record has no information about saved files. Only the list of
  // deployments passes one, and only for the owner.
  const describe = (run: Deployment, folder?: string) =>
    createDeploymentRecord(run, {
      projectName: projects.project(run.project_id)?.name ?? '',
      address: addressOf(run.project_id),
      log: runs.logOf(run),
      savedFiles: folder
        ? { folder, data_folder: environments.dataFolderOf(run.project_id) }
        : undefined,
    });

  // Outsiders get the same error as for a project that doesn't exist, so they can't find out which
  // IDs are in use.
  function requireMember(c: Context<CloudEnvironment>, projectId: string): ProjectRole {
    const role = context.projectRole(c.get('caller').userId, projectId);
    if (role) return role;
    throw new CloudError(404, 'project_not_found', 'Project not found.');
  }

  /**
   * Throws an error if the caller isn't the project's owner. Apps run on the owner's computer, so only the owner may
   * decide what they do.
   */
  function requireOwner(c: Context<CloudEnvironment>, projectId: string): void {
    // A caller who isn't a member has already received error 404 here, so 403 is for members who
    // don't own the project.
    if (requireMember(c, projectId) === 'owner') return;
    throw new CloudError(403, 'owner_only', 'Only the project owner can do this.');
  }

  // Finds the deployment named in the path for any member of its project. Routes that change
  // something have to call `requireOwner` as well.
  function requestedRun(c: Context<CloudEnvironment>): Deployment {
    const run = store.read(c.req.param('run') ?? '');
    if (run && context.projectRole(c.get('caller').userId, run.project_id)) return run;
    throw new CloudError(404, 'deployment_not_found', 'This version was not found.');
  }

  let isClosed = false;

  /** Ends the apps of deleted projects, then deletes the files that these apps have stored. */
  async function tidy(): Promise<void> {
    // This has to finish first, because an app that is still running could write to the folders
    // that are deleted next.
    await runs.tidy();
    // While the service is closing, all projects count as known, so that nothing more is deleted.
    const isKnown = (projectId: string) => isClosed || projects.project(projectId) !== null;
    // `isKnown` reads `isClosed` at each call, so closing the service also affects a cleanup that
    // has already begun.
    await environments.tidy(isKnown);
    await folders.tidy(isKnown);
  }

  const module: CloudServiceModule = {
    name: 'deployments',
    start() {
      // Deployments begin after the cleanup, and `finally` lets them begin even if the cleanup
      // fails.
      void tidy().finally(runs.wake);
      // Doesn't depend on the cleanup. The tracker learns about the window from the requests that
      // `answer` records.
      void requests.waitUntilWindowLoaded().then(sites.wake);
    },
    routes(app) {
      addEnvironmentVariableRoutes(app, {
        store,
        known: environmentStore,
        environments,
        requireMember,
        requireOwner,
        requestedRun,
        describe,
        wake: runs.wake,
      });

      app.get('/deployments/capabilities', (c) =>
        c.json({ lean_publish_enabled: true, github_app_required: false }),
      );

      app.get('/deployments/usage', (c) => {
        const published = projects
          .projectsOf(c.get('caller').userId)
          .filter(({ id }) => store.deployedOf(id));
        // The plan, the limit and `available` are constants. Only the list of published projects
        // is computed.
        return c.json({
          plan_name: 'Local',
          limit: null,
          available: 1,
          projects: published.map(({ id, name }) => ({ project_id: id, project_name: name })),
        });
      });

      app.get('/deployments', async (c) => {
        const { project_id } = readQuery(c, listQuery);
        const role = requireMember(c, project_id);
        // Other members get the same list, but without the folders on the owner's computer.
        const saved = role === 'owner' ? await folders.savedBefore(project_id) : null;
        // Within this handler, `runs` is the list of deployments and hides the deployment runner
        // of the same name.
        const runs = store.shown(project_id);
        return c.json({ runs: runs.map((run) => describe(run, saved?.get(run.id))) });
      });

      // Lists the files that the live version has stored in its code folder. The next version begins without them.
      app.get('/deployments/saved-files', async (c) => {
        const { project_id } = readQuery(c, listQuery);
        requireOwner(c, project_id);
        const live = store.deployedOf(project_id);
        return c.json({ names: live ? await folders.savedBy(live) : [] });
      });

      // There is no `await` in this handler, so two requests for the same commit can't both pass
      // the check and add a deployment.
      app.post('/deployments', (c) => {
        const { project_id, expected_sha, source_provider = 'github' } = readBody(c, publishBody);
        requireOwner(c, project_id);
        // A canceled deployment can still be under way until its build has stopped. It is left out
        // here, so that the same commit can be published again immediately.
        const underWay = store.underWayOf(project_id).filter((run) => !run.is_cancelled);
        const existingRun = underWay.find((run) => run.commit_sha === expected_sha);
        if (existingRun) return c.json(describe(existingRun));
        // Cancels deployments that still wait for the user to enter variables. If they continued later, they would
        // replace the newer version that is published now.
        for (const run of underWay) if (run.awaited_names) runs.cancel(run);
        // Has to come before `describe`, which puts the address into the response.
        reserveAddress(project_id);
        const run = store.add({
          project_id,
          source_provider,
          commit_sha: expected_sha,
          account_id: c.get('caller').userId,
        });
        runs.wake();
        return c.json(describe(run));
      });

      app.post('/deployments/:run/cancel', (c) => {
        const run = requestedRun(c);
        requireOwner(c, run.project_id);
        if (!isInProgress(run)) {
          throw new CloudError(
            409,
            'deployment_ended',
            'Publishing could not be canceled, because it has already ended.',
          );
        }
        runs.cancel(run);
        // Canceling changes the stored deployment, so it is read again. `run` still has the state
        // from before.
        return c.json(describe(store.read(run.id) ?? run));
      });

      app.post('/deployments/:run/undeploy', (c) => {
        const run = requestedRun(c);
        requireOwner(c, run.project_id);
        if (!run.is_deployed) {
          throw new CloudError(409, 'not_published', 'This version is not published.');
        }
        // The version is marked as offline before its removal begins, and the response doesn't
        // wait for the removal. The status remains `live`, because it records how the deployment
        // ended.
        const offline = store.change(run.id, { is_deployed: 0 });
        void runs.removeVersion(run.id);
        return c.json(describe(offline ?? run));
      });
    },
    async close() {
      // Has to be set before anything is awaited, so that a cleanup under way stops treating
      // projects as deleted.
      isClosed = true;
      await Promise.all([runs.close(), sites.close()]);
    },
  };

  return {
    module,
    /** Ends the published apps of deleted projects, and deletes the files of these apps. */
    tidy: () => void tidy(),
    /** Responds to a request for a published app. Returns false if the request is for the service itself. */
    answer(request: IncomingMessage, response: ServerResponse): boolean {
      // A label counts even if no app is online under it. The request is then answered by `sites`,
      // for example with 404, and never reaches the routes of the service.
      const label = getAppSubdomain(request.headers.host, port());
      if (label) void sites.answer(label, request, response);
      else requests.recordRequest(request);
      return label !== null;
    },
    // Makes the same decision for connections that switch protocols, such as WebSockets. `head`
    // contains bytes that Node.js has already read after the request headers, so they have to be
    // passed on or the app would miss them.
    upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): boolean {
      const label = getAppSubdomain(request.headers.host, port());
      if (label) void sites.upgrade(label, request, socket, head);
      return label !== null;
    },
  };
}
