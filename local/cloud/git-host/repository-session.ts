import { z } from 'zod';
import { forgeRemoteUrl } from '../../../base/common/forge-remote';
import { type Caller, type CloudContext, CloudError } from '../area';
import type { ConversationActors } from '../conversation-actor';
import type { ConversationStore } from '../conversations/conversation-store';
import type { ProjectStore } from '../projects/project-store';
import type { GitTokens } from './git-tokens';
import type { Repositories } from './repositories';

export const sessionBody = z.object({
  target: z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('conversation'), conversation_id: z.string() }),
    z.object({ kind: z.literal('project'), project_id: z.string() }),
  ]),
  phase: z.enum(['prepare', 'credential']),
  credential_kind: z.enum(['api', 'git', 'findings']).optional(),
});

export interface RepositorySessionServices {
  context: CloudContext;
  projects: Pick<ProjectStore, 'project'>;
  conversations: Pick<ConversationStore, 'conversation'>;
  actors: Pick<ConversationActors, 'speaksForRuntime'>;
  repositories: Repositories;
  tokens: GitTokens;
  /** Where the host is found. */
  address(): Promise<string>;
}

/** Tells the programs of a desktop which repository they work on, and lets them in there for a while. */
export function createRepositorySession(services: RepositorySessionServices) {
  const { context, projects, conversations, actors, repositories, tokens } = services;

  function projectOf(
    { userId }: Caller,
    target: z.output<typeof sessionBody>['target'],
  ): string | undefined {
    if (target.kind === 'project') return target.project_id;
    const { conversation_id } = target;
    const takesPart = context.conversationRole(userId, conversation_id) !== null;
    return (takesPart && conversations.conversation(conversation_id)?.project_id) || undefined;
  }

  return async function answer(
    caller: Caller,
    proof: string,
    { target, phase }: z.output<typeof sessionBody>,
  ) {
    if (!actors.speaksForRuntime(caller.userId, proof)) {
      throw new CloudError(403, 'AUTHENTICATION_REQUIRED', 'No agent runtime has this proof.');
    }
    const projectId = projectOf(caller, target) ?? '';
    const project = projects.project(projectId);
    const role = context.projectRole(caller.userId, projectId);
    if (!project || !role) {
      throw new CloudError(403, 'ACCESS_DENIED', 'This project is not open to you.');
    }
    if (project.source_provider === 'github') {
      const message = 'GitHub is not connected.';
      throw new CloudError(409, 'GITHUB_CONNECTION_REQUIRED', message);
    }
    if (!(await repositories.exists(projectId))) {
      throw new CloudError(404, 'REPOSITORY_UNAVAILABLE', 'This project has no repository yet.');
    }
    if (phase === 'credential') {
      const { token, ...validity } = await tokens.issue({ ...caller, projectId });
      return { username: 'x-access-token', password: token, ...validity };
    }
    const address = await services.address();
    return {
      repository_context: {
        canonical_url: forgeRemoteUrl(address, projectId),
        repositoryId: projectId,
        provider: 'vostrel',
        product_url_base: address,
        role: role === 'owner' ? 'host' : 'collaborator',
      },
    };
  };
}
