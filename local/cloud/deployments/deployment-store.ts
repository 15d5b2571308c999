import { randomBytes } from 'node:crypto';
import type Database from 'libsql';
import { createPreparedStatementFactory } from '../statements';

/** The stages of a deployment, in order. */
const STAGES = ['queued', 'preparing', 'building', 'deploying', 'verifying'] as const;
export type Stage = (typeof STAGES)[number];

export interface Deployment {
  id: string;
  project_id: string;
  /** The user who published the version. */
  account_id: string;
  /**
   * Where the commit is: “vostrel” for Vostrel Git, “github” for the user's project folder, even if its remote isn't on
   * GitHub.
   */
  source_provider: 'vostrel' | 'github';
  commit_sha: string;
  /** The current stage or the outcome. It remains “live” when the version is replaced or taken offline. */
  status: Stage | 'live' | 'failed' | 'cancelled';
  failure_stage: Stage | null;
  /** Explains to the user why the deployment failed. */
  error: string | null;
  /** A message for the user about a part of the live version that doesn't work, or null if everything works. */
  missing: string | null;
  /** The output of the deployment, which is stored when the deployment has ended. */
  log: string;
  /** Whether the project's address leads to this version. */
  is_deployed: 0 | 1;
  /** Whether the user has canceled the deployment. The deployment may still be in progress. */
  is_cancelled: 0 | 1;
  attempts: number;
  /** Increases with each change of the app's environment variables. */
  environment_version: number;
  /**
   * The app's encrypted environment variables. They are kept only for deployments in progress, for the version that
   * went live last, and for the newest deployment if it failed.
   */
  environment: string | null;
  /**
   * The encrypted environment variables for the next deployment, or null if they haven't changed since this version
   * went live.
   */
  next_environment: string | null;
  /** A JSON list of the environment variables that the version's files declare. */
  declared_names: string | null;
  /** A JSON list of the environment variables that the user still has to enter. */
  awaited_names: string | null;
  created_at: string;
  updated_at: string;
}

type NewDeployment = Pick<
  Deployment,
  'project_id' | 'account_id' | 'source_provider' | 'commit_sha'
>;

const SHOWN_RUNS = 50;
const RUNS_WITH_LOG = 10;
const UNDER_WAY = `status IN (${STAGES.map((stage) => `'${stage}'`).join(', ')})`;
const WITHOUT_LOG =
  'id, project_id, account_id, source_provider, commit_sha, status, failure_stage, error, missing, is_deployed, is_cancelled, attempts, environment_version, environment, next_environment, declared_names, awaited_names, created_at, updated_at';

export const isInProgress = ({ status }: Pick<Deployment, 'status'>) =>
  (STAGES as readonly string[]).includes(status);

export function createDeploymentStore(database: Database.Database, now: () => number) {
  const time = () => new Date(now()).toISOString();
  const { one, all, run } = createPreparedStatementFactory(database);
  const read = one<Deployment>('SELECT * FROM deployments WHERE id = ?');
  const insert = run(
    `INSERT INTO deployments (id, project_id, account_id, source_provider, commit_sha, status,
       created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, 'queued', ?, ?)`,
  );
  const update = run(
    `UPDATE deployments SET status = ?, failure_stage = ?, error = ?, missing = ?, log = ?, is_deployed = ?,
       is_cancelled = ?, attempts = ?, environment_version = ?, environment = ?, next_environment = ?,
       declared_names = ?, awaited_names = ?, updated_at = ? WHERE id = ?`,
  );
  const takeOthersOffline = run(
    'UPDATE deployments SET is_deployed = 0, updated_at = ? WHERE project_id = ? AND id <> ? AND is_deployed',
  );
  const forgetFormerValues = run(
    `UPDATE deployments SET environment = NULL, next_environment = NULL
     WHERE project_id = ? AND id <> ? AND status = 'live'`,
  );
  const forgetFailedValues = run(
    `UPDATE deployments SET environment = NULL WHERE project_id = ? AND status = 'failed'`,
  );
  /** Returns the deployments of a project that haven't ended, oldest first. */
  const underWayOf = all<Deployment>(
    `SELECT * FROM deployments WHERE project_id = ? AND ${UNDER_WAY} ORDER BY rowid`,
  );
  const newest = all<Omit<Deployment, 'log'>>(
    `SELECT ${WITHOUT_LOG} FROM deployments WHERE project_id = ?1 AND (is_deployed OR (status = 'live' AND environment IS NOT NULL) OR rowid IN (
       SELECT rowid FROM deployments WHERE project_id = ?1 ORDER BY rowid DESC LIMIT ${SHOWN_RUNS}
     )) ORDER BY rowid DESC`,
  );
  const readLabel = one<{ label: string }>(
    'SELECT label FROM deployment_addresses WHERE project_id = ?',
  );
  const insertLabel = run(
    'INSERT INTO deployment_addresses (project_id, label) VALUES (?, ?) ON CONFLICT DO NOTHING',
  );

  const readDeployedAt = one<Deployment>(
    `SELECT d.* FROM deployments d JOIN deployment_addresses a ON a.project_id = d.project_id
     WHERE a.label = ? AND d.is_deployed`,
  );
  const noteVisit = run('UPDATE deployment_addresses SET visited_at = ? WHERE project_id = ?');
  const deployedByVisit = all<{ id: string }>(
    `SELECT d.id FROM deployments d JOIN deployment_addresses a ON a.project_id = d.project_id
     WHERE d.is_deployed ORDER BY max(coalesce(a.visited_at, ''), d.updated_at) DESC`,
  );
  const deployedByLabel = new Map<string, Deployment>();

  /** Changes a deployment. Returns null if the deployment was deleted with its project. */
  function change(id: string, changes: Partial<Deployment>): Deployment | null {
    const before = read(id);
    if (!before) return null;
    const next = { ...before, ...changes };
    deployedByLabel.clear();
    update(
      next.status,
      next.failure_stage,
      next.error,
      next.missing,
      next.log,
      next.is_deployed,
      next.is_cancelled,
      next.attempts,
      next.environment_version,
      next.status === 'cancelled' ? null : next.environment,
      next.next_environment,
      next.declared_names,
      isInProgress(next) ? next.awaited_names : null,
      time(),
      id,
    );
    return read(id);
  }

  return {
    read,
    change,

    /** Adds a deployment. `complete` runs in the same transaction, so if it fails, no deployment is added. */
    add: (
      { project_id, account_id, source_provider, commit_sha }: NewDeployment,
      complete: (id: string) => unknown = () => {},
    ): Deployment =>
      database.transaction(() => {
        const id = `dep_${randomBytes(8).toString('hex')}`;
        insert(id, project_id, account_id, source_provider, commit_sha, time(), time());
        complete(id);
        forgetFailedValues(project_id);
        return read(id) as Deployment;
      })(),

    /**
     * Returns the newest deployments of a project, and the version that went live last, even if it is older. Only the
     * newest ones include their log.
     */
    shown(projectId: string): Deployment[] {
      return newest(projectId).map((deployment, place) => ({
        ...deployment,
        log: place < RUNS_WITH_LOG ? (read(deployment.id)?.log ?? '') : '',
      }));
    },
    /** Returns all deployments that haven't ended, oldest first, except those that wait for values from the user. */
    waiting: all<Deployment>(
      `SELECT * FROM deployments WHERE ${UNDER_WAY} AND awaited_names IS NULL ORDER BY rowid`,
    ),
    /** Returns the version to which a project's address leads. */
    deployedOf: one<Deployment>('SELECT * FROM deployments WHERE project_id = ? AND is_deployed'),

    /** Makes the project's address lead to this version. */
    goLive: (id: string, log: string, missing: string | null): Deployment | null =>
      database.transaction(() => {
        const live = change(id, { status: 'live', is_deployed: 1, log, missing });
        if (!live) return null;
        takeOthersOffline(time(), live.project_id, id);
        forgetFormerValues(live.project_id, id);
        return live;
      })(),

    isBusy: (projectId: string) =>
      underWayOf(projectId).some(({ awaited_names }) => awaited_names === null),
    underWayOf,

    label: (projectId: string) => readLabel(projectId)?.label ?? null,
    /** Reserves the label, which becomes the host name of the app. Returns false if another project has it. */
    takeLabel: (projectId: string, label: string) => insertLabel(projectId, label) > 0,
    /**
     * Returns the deployment that serves the subdomain `label`. The result is cached, because every request to an app
     * needs it.
     */
    deployedAt(label: string): Deployment | null {
      const cachedDeployment = deployedByLabel.get(label) ?? readDeployedAt(label);
      if (cachedDeployment) deployedByLabel.set(label, cachedDeployment);
      return cachedDeployment;
    },
    /** Records that the project's app is being used. */
    noteVisit: (projectId: string) => void noteVisit(time(), projectId),
    /** Returns the IDs of all live versions, most recently visited first. Going live counts as a visit. */
    deployedByVisit: () => deployedByVisit().map(({ id }) => id),
    /** Must be called after projects were deleted, because the cache may still contain their deployments. */
    forgetAddresses: () => deployedByLabel.clear(),
  };
}

export type DeploymentStore = ReturnType<typeof createDeploymentStore>;
