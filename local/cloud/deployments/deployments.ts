import { z } from 'zod';
import { type CloudArea, type CloudContext, CloudError } from '../area';
import type { ProjectStore } from '../projects/project-store';
import { readQuery } from '../request-body';
import { deploymentRecord } from './deployment-record';
import { createDeploymentStore, type Deployment } from './deployment-store';

const listQuery = z.object({ project_id: z.string() });

/** Builds projects and brings them to addresses of their own. */
export function createDeployments(context: CloudContext, projects: ProjectStore): CloudArea {
  const store = createDeploymentStore(context.database, context.now);

  function addressOf(projectId: string): string | null {
    const label = store.label(projectId);
    return label && context.address().replace('127.0.0.1', `${label}.localhost`);
  }

  const describe = (deployment: Deployment) =>
    deploymentRecord(deployment, {
      projectName: projects.project(deployment.project_id)?.name ?? '',
      address: addressOf(deployment.project_id),
      log: deployment.log,
    });

  return {
    name: 'deployments',
    routes(app) {
      app.get('/deployments', (c) => {
        const { project_id } = readQuery(c, listQuery);
        if (!context.projectRole(c.get('caller').userId, project_id)) {
          throw new CloudError(404, 'project_not_found', 'Project not found.');
        }
        return c.json({ runs: store.shown(project_id).map(describe) });
      });
    },
  };
}
