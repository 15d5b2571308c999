import { randomBytes } from 'node:crypto';
import type Database from 'libsql';
import { createStatements } from '../statements';

/** The stages that a run goes through, in their order. */
const STAGES = ['queued', 'preparing', 'building', 'deploying', 'verifying'] as const;
export type Stage = (typeof STAGES)[number];

export interface Deployment {
  id: string;
  project_id: string;
  /** Who published it. */
  account_id: string;
  /** "vostrel" where Vostrel Git has the commit; else it lies in the user's own folder. */
  source_provider: 'vostrel' | 'github';
  commit_sha: string;
  /** "live" also when the version was replaced or taken offline since. */
  status: Stage | 'live' | 'failed' | 'cancelled';
  failure_stage: Stage | null;
  /** A sentence for the user. */
  error: string | null;
  /** Of a live version: what does not work all the same, for the user. */
  missing: string | null;
  /** What the run printed, once it has ended. */
  log: string;
  /** The project's address leads to this version. */
  is_deployed: 0 | 1;
  /** The user wants it cancelled; it may not have ended yet. */
  is_cancelled: 0 | 1;
  attempts: number;
  /** Grows with each change of the app's values; 0 until the run has got them. */
  environment_version: number;
  /** Encrypted values. Kept for runs under way, the version that went live last, and the newest run if it failed. */
  environment: string | null;
  /** JSON of the variables that the version's own files declare, once the run has its values. */
  declared_names: string | null;
  /** JSON of the names for whose values the run waits. */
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
  'id, project_id, account_id, source_provider, commit_sha, status, failure_stage, error, missing, is_deployed, is_cancelled, attempts, environment_version, environment, declared_names, awaited_names, created_at, updated_at';

export const isInProgress = ({ status }: Pick<Deployment, 'status'>) =>
  (STAGES as readonly string[]).includes(status);

export function createDeploymentStore(database: Database.Database, now: () => number) {
  const time = () => new Date(now()).toISOString();
  const { one, all, run } = createStatements(database);
  const read = one<Deployment>('SELECT * FROM deployments WHERE id = ?');
  const insert = run(
    `INSERT INTO deployments (id, project_id, account_id, source_provider, commit_sha, status,
       created_at, updated_at)
     VALUES (?, ?, ?, ?, ?, 'queued', ?, ?)`,
  );
  const update = run(
    `UPDATE deployments SET status = ?, failure_stage = ?, error = ?, missing = ?, log = ?, is_deployed = ?,
       is_cancelled = ?, attempts = ?, environment_version = ?, environment = ?, declared_names = ?,
       awaited_names = ?, updated_at = ? WHERE id = ?`,
  );
  const takeOthersOffline = run(
    'UPDATE deployments SET is_deployed = 0, updated_at = ? WHERE project_id = ? AND id <> ? AND is_deployed',
  );
  const forgetFormerValues = run(
    `UPDATE deployments SET environment = NULL WHERE project_id = ? AND id <> ? AND status = 'live'`,
  );
  const forgetFailedValues = run(
    `UPDATE deployments SET environment = NULL WHERE project_id = ? AND status = 'failed'`,
  );
  /** What has not ended, the oldest first. */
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

  /** Null when the run has gone with its project. */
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

    /** What `complete` adds to the new run is there from its beginning, or there is no run. */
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

    /** The newest runs of a project, and the one that was live last however old it is; only the very newest bring their log. */
    shown(projectId: string): Deployment[] {
      return newest(projectId).map((deployment, place) => ({
        ...deployment,
        log: place < RUNS_WITH_LOG ? (read(deployment.id)?.log ?? '') : '',
      }));
    },
    /** What is to be built, the oldest first: whoever waits for values holds up nobody. */
    waiting: all<Deployment>(
      `SELECT * FROM deployments WHERE ${UNDER_WAY} AND awaited_names IS NULL ORDER BY rowid`,
    ),
    /** The version to which a project's address leads. */
    deployedOf: one<Deployment>('SELECT * FROM deployments WHERE project_id = ? AND is_deployed'),

    /** From here on the project's address leads to this version. */
    goLive: (id: string, log: string, missing: string | null): Deployment | null =>
      database.transaction(() => {
        const live = change(id, { status: 'live', is_deployed: 1, log, missing });
        if (!live) return null;
        takeOthersOffline(time(), live.project_id, id);
        forgetFormerValues(live.project_id, id);
        return live;
      })(),

    /** Something is built for the project, or will be without anybody's doing. */
    isBusy: (projectId: string) =>
      underWayOf(projectId).some(({ awaited_names }) => awaited_names === null),
    underWayOf,

    label: (projectId: string) => readLabel(projectId)?.label ?? null,
    /** False when another project has the label. */
    takeLabel: (projectId: string, label: string) => insertLabel(projectId, label) > 0,
    /** The version that a label leads to; every request to an app asks for it. */
    deployedAt(label: string): Deployment | null {
      const known = deployedByLabel.get(label) ?? readDeployedAt(label);
      if (known) deployedByLabel.set(label, known);
      return known;
    },
    /** Somebody uses the project's app. */
    noteVisit: (projectId: string) => void noteVisit(time(), projectId),
    /** The live versions, the one that was visited last first. Going live counts as a visit. */
    deployedByVisit: () => deployedByVisit().map(({ id }) => id),
    /** After projects were removed, whose runs go with them. */
    forgetAddresses: () => deployedByLabel.clear(),
  };
}

export type DeploymentStore = ReturnType<typeof createDeploymentStore>;
