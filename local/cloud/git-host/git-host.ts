import { join } from 'node:path';
import { z } from 'zod';
import type { AccessChanges } from '../access-changes';
import { type CloudArea, type CloudContext, CloudError } from '../area';
import type { ProjectStore } from '../projects/project-store';
import { readBody } from '../request-body';
import type { Accounts } from '../sign-in/accounts';
import { createGitListener } from './git-listener';
import { createGitRequests } from './git-requests';
import { createGitTokens } from './git-tokens';
import { createPullRequests } from './pull-requests/pull-requests';
import { createRepositories } from './repositories';

export interface GitHostServices {
  context: CloudContext;
  accounts: Accounts;
  projects: ProjectStore;
  access: AccessChanges;
  dataFolder: string;
}

const tokenBody = z.object({ project_id: z.string(), scope: z.literal('write') });

const pullRequestBody = z.looseObject({ project_id: z.string(), action: z.string() });

/** Vostrel Git: holds the history and the backups of projects that have no other home. */
export function createGitHost({
  context,
  accounts,
  projects,
  access,
  dataFolder,
}: GitHostServices): CloudArea {
  const tokens = createGitTokens(context);
  const repositories = createRepositories(join(dataFolder, 'repositories'));
  const pullRequests = createPullRequests({
    context,
    accounts,
    repositories,
    async address() {
      const place = await listener.place();
      if (place) return place.address;
      throw new CloudError(503, 'git_host_unavailable', 'Vostrel Git is not available now.', true);
    },
  });
  const requests = createGitRequests({ context, tokens, repositories, pullRequests });
  const listener = createGitListener({ requests, repositories, dataFolder, now: context.now });

  /** The project of somebody who may have a token for it. */
  function ownedProject(userId: string, projectId: string) {
    const project = projects.project(projectId);
    const role = context.projectRole(userId, projectId);
    if (!project || !role) throw new CloudError(404, 'project_not_found', 'Project not found.');
    // The host has files of his that no commit has.
    if (role !== 'owner') {
      throw new CloudError(403, 'owner_only', 'Only the project owner can do this.');
    }
    if (project.source_provider === 'github') {
      throw new CloudError(400, 'forge_token_project_is_linked', 'This project is kept on GitHub.');
    }
    return project;
  }

  async function prepareRepository(projectId: string, name: string): Promise<void> {
    try {
      await repositories.prepare(projectId, name);
    } catch (error) {
      console.error('[git-host] a repository could not be made', error);
      throw new CloudError(
        503,
        'forge_repository_failed',
        'The repository for this project could not be made.',
        true,
      );
    }
  }

  return {
    name: 'git-host',
    start: () => void listener.place(),
    close: listener.close,

    routes(app) {
      app.get('/forge/custody', async (c) => {
        const place = await listener.place();
        return c.json({
          enabled: place !== null,
          push_base_url: place?.address ?? null,
          certificate: place?.certificate ?? null,
          // Backups need no cloud sandboxes.
          handoff_required: false,
        });
      });

      app.post('/forge/tokens', async (c) => {
        const caller = c.get('caller');
        const { project_id, scope } = readBody(c, tokenBody);
        const { name, source_provider } = ownedProject(caller.userId, project_id);
        await prepareRepository(project_id, name);
        if (source_provider === null) {
          projects.update(project_id, { source_provider: 'vostrel' });
          for (const member of projects.members(project_id)) {
            access.project(member.account_id, project_id, 'granted');
          }
        }
        const { token, expires_at } = await tokens.issue({ ...caller, projectId: project_id });
        return c.json({ project_id, scope, token, expires_at });
      });

      app.post('/forge/pull-requests', async (c) => {
        const { project_id, ...wanted } = readBody(c, pullRequestBody);
        const answer = await pullRequests.perform(c.get('caller'), project_id, wanted);
        // Here the comments come without the frame that tells of further pages.
        const isFramed = wanted.action === 'comments.list';
        return c.json(isFramed ? (answer as { items: unknown[] }).items : answer);
      });
    },
  };
}
