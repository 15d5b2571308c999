import type { Context, Hono } from 'hono';
import { z } from 'zod';
import { MAX_SECRET_BYTES, MAX_SECRETS } from '../../../base/node/redaction';
import { readBody, readQuery } from '../request-body';
import { type CloudEnvironment, CloudError } from '../service-module';
import type { AppValues, EnvironmentVariableManager } from './app-environments';
import { SERVICE_VARIABLES } from './declared-variables';
import { type Deployment, type DeploymentStore, isInProgress } from './deployment-store';
import type { EnvironmentStore } from './environment-store';

interface EnvironmentRouteOptions {
  store: DeploymentStore;
  known: EnvironmentStore;
  environments: EnvironmentVariableManager;
  requireMember(c: Context<CloudEnvironment>, projectId: string): unknown;
  /** Throws an error if the caller isn't the project's owner. */
  requireOwner(c: Context<CloudEnvironment>, projectId: string): void;
  requestedRun(c: Context<CloudEnvironment>): Deployment;
  describe(run: Deployment): unknown;
  /** Starts the next deployment if none is being built. */
  wake(): void;
}

/**
 * The name under which the API lists a project's app. Every app has the same name, because each project has only one.
 */
const SERVICE = 'app';

const refuse = (code: string, message: string) => new CloudError(422, code, message);

/** Returns why a variable can't have this name, or null if it can. */
function explainInvalidName(name: string): string | null {
  if (SERVICE_VARIABLES.includes(name))
    return `Vostrel sets ${name} automatically. Use another name.`;
  if (/^[A-Za-z_]\w{0,255}$/.test(name)) return null;
  return 'Use letters, numbers, and underscores in the names of variables.';
}

/**
 * Returns why a variable can't have this value, or null if it can. The returned text never contains the value, because
 * the text may be displayed and logged.
 */
function explainInvalidValue(name: string, value: string): string | null {
  if (value === '') return `Enter a value for ${name}.`;
  if (Buffer.byteLength(value) > MAX_SECRET_BYTES)
    return `The value of ${name} is over 8 KB. Use a shorter one.`;
  if (/[\r\n]/.test(value)) return `The value of ${name} has several lines. Encode it with Base64.`;
  return value.includes('\0') ? `The value of ${name} contains a null character. Remove it.` : null;
}

function requireValidValues(given: AppValues): void {
  const entries = Object.entries(given);
  if (entries.length === 0) throw refuse('value_missing', 'Enter at least one value.');
  for (const [name, value] of entries) {
    const problem = explainInvalidName(name) ?? explainInvalidValue(name, value);
    if (problem) throw refuse('invalid_value', problem);
  }
}

const values = z.record(z.string(), z.string());

const inputBody = z.object({ values });
const namesBody = z.object({
  project_id: z.string(),
  names: z.array(z.string()).min(1).max(MAX_SECRETS),
});
const updateBody = z.object({
  project_id: z.string(),
  base_version: z.int(),
  values,
  additions: z.array(z.object({ service: z.literal(SERVICE), name: z.string() })).default([]),
});

/** Adds the routes for the environment variables of published apps. No response contains a value. */
export function addEnvironmentVariableRoutes(
  app: Hono<CloudEnvironment>,
  options: EnvironmentRouteOptions,
) {
  const { store, known, environments, requireMember, requireOwner, requestedRun } = options;
  const { describe, wake } = options;

  const lastVersion = (projectId: string) =>
    store.deployedOf(projectId) ?? known.lastLive(projectId);

  function liveVersion(projectId: string): Deployment {
    const live = lastVersion(projectId);
    if (live) return live;
    throw new CloudError(409, 'not_published', 'Publish the app first.');
  }

  /**
   * Returns the version to publish with the new values. This is usually the live version. If a newer version has failed
   * with an error that mentions one of the given variables, returns the newer version.
   */
  function versionToPublish(live: Deployment, given: AppValues): Deployment {
    const runs = store.shown(live.project_id);
    const isLive = ({ commit_sha }: Deployment) => commit_sha === live.commit_sha;
    const newerRuns = runs.slice(0, runs.findLastIndex(isLive));
    const newest = newerRuns.find((run) => !isLive(run)) ?? live;
    const wordsInError = newest.status === 'failed' ? newest.error?.split(/\W+/) : null;
    return Object.keys(given).some((name) => wordsInError?.includes(name)) ? newest : live;
  }

  /**
   * Throws an error if a value belongs to an unknown variable that the user hasn't explicitly added, or if there would
   * be too many values.
   */
  async function requireKnown(live: Deployment, given: AppValues, added: string[]): Promise<void> {
    const givenNames = Object.keys(given);
    const existingNames = (await environments.describe(live)).map(({ name }) => name);
    const repeatedName = added.find((name) => existingNames.includes(name));
    // Clients repeat a request if they get no response, so adding the same value twice is no error.
    if (repeatedName && !environments.has(live, given))
      throw new CloudError(409, 'name_declared', `The app already has a variable ${repeatedName}.`);

    const knownNames = [...existingNames, ...added];
    const unknownName = givenNames.find((name) => !knownNames.includes(name));
    if (unknownName) throw refuse('unknown_name', `The app has no variable ${unknownName}.`);

    const namesWithValue = new Set([...environments.givenNames(live), ...givenNames]);
    if (namesWithValue.size > MAX_SECRETS) {
      throw refuse(
        'too_many_values',
        `An app can have at most ${MAX_SECRETS} environment variables.`,
      );
    }
  }

  app.get('/deployments/environment', async (c) => {
    const { project_id } = readQuery(c, z.object({ project_id: z.string() }));
    requireMember(c, project_id);
    const live = liveVersion(project_id);
    return c.json({
      project_id,
      verified_version: live.environment_version,
      unverified_candidate_version: known.failedVersion(live),
      modules: [{ service: SERVICE, variables: await environments.describe(live) }],
    });
  });

  app.put('/deployments/environment', async (c) => {
    const { project_id, base_version, values: given, additions } = readBody(c, updateBody);
    requireOwner(c, project_id);
    requireValidValues(given);
    const { id } = liveVersion(project_id);
    const added = additions.map((one) => one.name);
    await requireKnown(liveVersion(project_id), given, added);
    // From here on, there is no `await`, so that nothing can change between these checks and the creation of the
    // deployment.
    const live = liveVersion(project_id);
    const answer = (run: Deployment) =>
      c.json({ configured_names: Object.keys(given), deployment: describe(run) });
    // If a client repeats a request because the response was lost, returns the deployment that the first request
    // created.
    const saved = store
      .underWayOf(project_id)
      .find((run) => !run.is_cancelled && environments.has(run, given));
    if (saved) return answer(saved);
    if (store.isBusy(project_id)) {
      const text =
        'The environment variables were not saved, because a version is being published. Save them again when publishing has finished.';
      throw new CloudError(409, 'publish_under_way', text);
    }
    if (live.id !== id || live.environment_version !== base_version) {
      const text =
        'The app’s environment variables have changed in the meantime. Check them, then save your values again.';
      throw new CloudError(409, 'environment_changed', text);
    }
    // Stores the values even if the deployment fails, so that publishing again applies them.
    environments.saveValuesForNextDeployment(live, given);
    if (!live.is_deployed) {
      return c.json({ configured_names: Object.keys(given), deployment: null });
    }
    const version = versionToPublish(live, given);
    const run = store.add(version, (runId) => environments.addValues(runId, given, version));
    wake();
    return answer(run);
  });

  app.post('/deployments/environment/names', (c) => {
    const { project_id, names } = readBody(c, namesBody);
    requireMember(c, project_id);
    const problem = names.map(explainInvalidName).find(Boolean);
    if (problem) throw refuse('invalid_name', problem);
    for (const variableName of names) known.addName(project_id, variableName);
    return c.json({ names, is_published: lastVersion(project_id) !== null });
  });

  app.post('/deployments/:run/environment-input', (c) => {
    const { values: given } = readBody(c, inputBody);
    const run = requestedRun(c);
    requireOwner(c, run.project_id);
    requireValidValues(given);
    const awaited: string[] = JSON.parse(run.awaited_names ?? '[]');
    if (awaited.length === 0) {
      if (isInProgress(run) && environments.has(run, given)) return c.json(describe(run));
      throw new CloudError(
        409,
        'no_input_awaited',
        'The environment variables were not saved, because publishing is no longer waiting for them.',
      );
    }
    const missingName = awaited.find((name) => !(name in given));
    if (missingName) throw refuse('value_missing', `Enter a value for ${missingName}.`);
    const awaitedValues = Object.entries(given).filter(([name]) => awaited.includes(name));
    const continuedRun = environments.addValues(run.id, Object.fromEntries(awaitedValues));
    wake();
    return c.json(describe(continuedRun ?? run));
  });
}
