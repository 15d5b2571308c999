/*
 * Gives a caller access to a project's repository in two phases: "prepare" describes the
 * repository, and "credential" returns a username and a password for it. Requests from the desktop
 * and from agents prove their origin in different ways, then both lead to a project id and to the
 * same role check. The project's source provider decides whether GitHub or Vostrel Git answers.
 * Nothing is remembered between the phases, so each request goes through all checks again.
 */
import { z } from 'zod';
import { getGitHubAddresses } from '../../../base/common/github-addresses';
import { isSameRepositoryName } from '../../../base/common/repository-name';
import { forgeRemoteUrl } from '../../../base/common/vostrel-git-addresses';
import type { ConversationActors } from '../conversation-actor';
import type { ConversationStore } from '../conversations/conversation-store';
import type { GetRepositoryCredential } from '../github/repository-credential';
import type { ProjectStore } from '../projects/project-store';
import { type Caller, type CloudContext, CloudError } from '../service-module';
import type { GitTokenIssuer } from './git-tokens';
import type { RepositoryStore } from './repositories';

/**
 * These fields are shared by both request bodies, so a change here affects desktop and agent
 * requests alike.
 */
const question = {
  phase: z.enum(['prepare', 'credential']),
  credential_kind: z.enum(['api', 'git', 'findings']).optional(),
};

export const sessionBody = z.object({
  ...question,
  target: z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('conversation'), conversation_id: z.string() }),
    z.object({ kind: z.literal('project'), project_id: z.string() }),
  ]),
});

/**
 * Names the command that the agent claims to be running. These values count for nothing until
 * speaksForCommand has confirmed them together with the proof.
 */
export const commandSessionBody = z.object({
  ...question,
  origin_runtime_id: z.string(),
  runtime_generation: z.number(),
  command_id: z.string(),
});

export interface RepositorySessionServices {
  context: CloudContext;
  projects: Pick<ProjectStore, 'project'>;
  conversations: Pick<ConversationStore, 'conversation'>;
  actors: Pick<ConversationActors, 'speaksForRuntime' | 'speaksForCommand'>;
  repositories: RepositoryStore;
  tokens: GitTokenIssuer;
  githubCredential: GetRepositoryCredential;
  /** Returns the address of the git host. */
  address(): Promise<string>;
}

type Phase = z.output<typeof sessionBody>['phase'];

/**
 * Used alike for a missing project, a caller without a role and a GitHub answer without a
 * repository, so the caller can't tell these cases apart.
 */
const denied = () =>
  new CloudError(403, 'ACCESS_DENIED', 'You do not have access to this project.');

/** Creates repository sessions. They give programs on a user's computer temporary access to a project's repository. */
export function createRepositoryAccessService(services: RepositorySessionServices) {
  const { context, projects, conversations, actors, repositories, tokens } = services;

  // Finds the project of a conversation, but only if the caller takes part in it. It doesn't throw
  // otherwise: a foreign conversation and one without a project give the same empty result, and
  // the decision is left to open.
  const projectOf = ({ userId }: Caller, conversationId: string): string => {
    const takesPart = context.conversationRole(userId, conversationId) !== null;
    return (takesPart && conversations.conversation(conversationId)?.project_id) || '';
  };

  async function onGitHub(caller: Caller, project_id: string, role: string, phase: Phase) {
    const credential = await services.githubCredential(caller, {
      target: { kind: 'project', project_id },
      // Only checks whether the user may read the repository, even for a push. GitHub itself checks whether the user
      // may push.
      purpose: 'read',
    });
    if (!('repository_id' in credential)) throw denied();
    // The credential carries two names, the requested one and the current one. If they are
    // "Team/App" and "team/app", the URL keeps "Team/App"; if the current one is "team/site", the
    // URL uses that.
    const { password, expires_at, repository_full_name: name, current_full_name: now } = credential;
    if (phase === 'credential') {
      // Both times are in milliseconds, and the result is rounded down to whole seconds so that it
      // never overstates the validity: 90,500 ms left gives 90.
      const expires_in = Math.floor((Date.parse(expires_at) - context.now()) / 1000);
      return { username: 'x-access-token', password, expires_at, expires_in };
    }
    // Keeps the upper and lower case of the requested name, unless the repository was renamed.
    const fullName = isSameRepositoryName(now, name) ? name : now;
    return {
      repository_context: {
        canonical_url: `https://${getGitHubAddresses(process.env).host}/${fullName}.git`,
        repositoryId: credential.repository_id,
        provider: 'github',
        provider_login: credential.github_login,
        role,
      },
    };
  }

  async function onVostrelGit(caller: Caller, projectId: string, role: string, phase: Phase) {
    // Checked in both phases, so no token is issued for a repository that doesn't exist yet.
    if (!(await repositories.exists(projectId))) {
      throw new CloudError(
        404,
        'REPOSITORY_UNAVAILABLE',
        'This project has no repository on the git server Vostrel Git yet.',
      );
    }
    if (phase === 'credential') {
      // The token is bound to the caller and this project. It is renamed to password, and the
      // issuer's remaining fields are passed on as they are.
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
        role,
      },
    };
  }

  async function open(caller: Caller, projectId: string, phase: Phase) {
    const project = projects.project(projectId);
    const projectRole = context.projectRole(caller.userId, projectId);
    // This is the one place where access to the project is decided, so both entry points must go
    // through it. Project ids that arrive here may come straight from a request.
    if (!project || !projectRole) throw denied();
    const role = projectRole === 'owner' ? 'host' : 'collaborator';
    // Any provider other than "github" is served by Vostrel Git.
    const answer = project.source_provider === 'github' ? onGitHub : onVostrelGit;
    return answer(caller, projectId, role, phase);
  }

  return {
    async forDesktop(
      caller: Caller,
      proof: string,
      { target, phase }: z.output<typeof sessionBody>,
    ) {
      // The proof has to belong to a runtime of this user. It says nothing about the project,
      // which open checks afterwards.
      if (!actors.speaksForRuntime(caller.userId, proof)) {
        throw new CloudError(
          403,
          'AUTHENTICATION_REQUIRED',
          'The program that runs your agents is not connected to the cloud service. Try again in a moment.',
        );
      }
      const projectId =
        target.kind === 'project' ? target.project_id : projectOf(caller, target.conversation_id);
      return open(caller, projectId, phase);
    },

    /** Opens a session for an agent. The request must come from the agent runtime that is running the given command. */
    async forCommand(
      caller: Caller,
      conversationId: string,
      proof: string,
      { phase, ...claimed }: z.output<typeof commandSessionBody>,
    ) {
      // The user id is taken from the authenticated caller and not from the body, so a request
      // can't claim a command in another user's name.
      const command = {
        userId: caller.userId,
        commandId: claimed.command_id,
        originRuntimeId: claimed.origin_runtime_id,
        generation: claimed.runtime_generation,
      };
      if (!actors.speaksForCommand(conversationId, command, proof)) {
        const message = 'This agent is no longer running.';
        throw new CloudError(403, 'EXECUTION_UNAVAILABLE', message);
      }
      // The project follows from the conversation and can't be chosen in the body, so an agent
      // reaches only the project it is working on, and only while the caller has a role there.
      return open(caller, projectOf(caller, conversationId), phase);
    },
  };
}
