import type Database from 'libsql';
import { createPreparedStatementFactory } from '../statements';
import type { Deployment } from './deployment-store';

export function createEnvironmentVariableStore(database: Database.Database) {
  const { one, all, run } = createPreparedStatementFactory(database);
  const findHighestVersion = one<{ version: number | null }>(
    'SELECT max(environment_version) AS version FROM deployments WHERE project_id = ?',
  );
  const findNewestFailedVersion = one<{ version: number | null }>(
    `SELECT max(environment_version) AS version FROM deployments
     WHERE project_id = ? AND status = 'failed' AND environment_version > ?`,
  );
  const names = all<{ name: string }>('SELECT name FROM deployment_variables WHERE project_id = ?');
  const insertName = run(
    'INSERT INTO deployment_variables (project_id, name) VALUES (?, ?) ON CONFLICT DO NOTHING',
  );
  return {
    /** Returns the version that went live last, even if the app is offline now. */
    lastLive: one<Deployment>(
      `SELECT * FROM deployments WHERE project_id = ? AND status = 'live' AND environment IS NOT NULL`,
    ),
    /** Returns the current version number of a project's environment variables. It increases with each change. */
    highestVersion: (projectId: string) => findHighestVersion(projectId)?.version ?? 0,
    /**
     * Finds failed deployments with newer environment variables than the given deployment. Returns the highest version
     * number of these variables, or null if there are no such deployments.
     */
    failedVersion: ({ project_id, environment_version }: Deployment) =>
      findNewestFailedVersion(project_id, environment_version)?.version ?? null,
    addedNames: (projectId: string) => names(projectId).map(({ name }) => name),
    addName: (projectId: string, name: string) => void insertName(projectId, name),
  };
}

export type EnvironmentStore = ReturnType<typeof createEnvironmentVariableStore>;
