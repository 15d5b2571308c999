/*
 * Answers credential requests for Git by turning the target into a repository name, obtaining the
 * caller's GitHub token and then asking GitHub about that repository with the same token. A
 * project target is checked for the caller's role before the token is obtained. A setup target
 * names no repository, so its answer depends on the GitHub user's id alone. The returned password
 * is the connection's token, and `purpose` affects the checks but not the token.
 */
import { z } from 'zod';
import { repositoryName } from '../projects/project-record';
import type { ProjectStore } from '../projects/project-store';
import { optional } from '../request-fields';
import { type Caller, type CloudContext, CloudError } from '../service-module';
import type { GitHubClient } from './github-client';
import {
  createGitHubConnectionRequiredError,
  type GitHubConnectionManager,
} from './github-connections';

/**
 * One half of a name such as `ann/shop`: 1 to 100 characters, starting with a letter or digit. A
 * half such as `..` therefore doesn't match.
 */
const PART = '[A-Za-z0-9][A-Za-z0-9_.-]{0,99}';
const fullName = z.string().regex(new RegExp(`^${PART}/${PART}$`));

export const credentialBody = z.object({
  target: z.discriminatedUnion('kind', [
    z.object({ kind: z.literal('project'), project_id: z.string() }),
    z.object({
      kind: z.literal('repository'),
      full_name: fullName,
      repository_id: optional(z.string()),
    }),
    z.object({ kind: z.literal('setup'), github_user_id: z.number() }),
  ]),
  purpose: z.enum(['read', 'write']),
});

type CredentialRequest = z.output<typeof credentialBody>;

const unavailable = () =>
  new CloudError(
    404,
    'REPOSITORY_UNAVAILABLE',
    'Your GitHub App has no access to this repository. Add the repository in the App’s settings on GitHub.',
  );
const denied = (message: string) => new CloudError(403, 'ACCESS_DENIED', message);

/**
 * Returns a function that creates temporary credentials for one repository. Git and `gh` on the caller's computer use
 * them.
 */
export function createRepositoryCredentialProvider(
  context: CloudContext,
  projects: Pick<ProjectStore, 'project'>,
  connections: Pick<GitHubConnectionManager, 'credential'>,
  github: Pick<GitHubClient, 'repository'>,
) {
  function repositoryOf({ userId }: Caller, target: CredentialRequest['target']) {
    // The id can be compared later with the one that GitHub reports for this name.
    if (target.kind === 'repository') return { name: target.full_name, id: target.repository_id };
    if (target.kind === 'setup') return null;
    const project = projects.project(target.project_id);
    if (!project || !context.projectRole(userId, target.project_id)) {
      throw denied('You do not have access to this project.');
    }
    // A project's derived name must pass the same pattern as a name from a request. Otherwise,
    // `data` is undefined and the request ends with 404.
    const name = fullName.safeParse(repositoryName(project)).data;
    if (!name) throw unavailable();
    return { name, id: null };
  }

  return async function answer(caller: Caller, { target, purpose }: CredentialRequest) {
    const requestedRepository = repositoryOf(caller, target);
    // Separates `token` and `refuse` from the rest, because the rest is spread into the answer.
    const { token, refuse, ...credential } = await connections.credential(caller.userId);
    const answered = { password: token, ...credential };
    if (target.kind === 'setup' && target.github_user_id !== credential.github_user_id) {
      throw createGitHubConnectionRequiredError();
    }
    if (!requestedRepository) return answered;

    const repository = await github.repository(token, requestedRepository.name);
    // GitHub no longer accepts the token. `refuse` reports this to the connection before the
    // caller is told to connect again.
    if (repository === 'signed-out') {
      refuse();
      throw createGitHubConnectionRequiredError();
    }
    if (!repository) throw unavailable();
    // A name can pass to a different repository, whose id then differs. GitHub's id is a number
    // here, so 42 is compared as `'42'`. Without a requested id, the name alone decides.
    const isOtherRepository =
      requestedRepository.id !== null && requestedRepository.id !== String(repository.id);
    if (isOtherRepository) throw unavailable();
    // Refuses only an explicit `false`. If GitHub's answer contains no permissions, the credential
    // is still returned.
    if (purpose === 'write' && repository.permissions?.push === false) {
      throw denied('Your GitHub account has no permission to push to this repository.');
    }
    // Returns the repository's current name as well, because the request may contain a former one.
    return {
      ...answered,
      repository_id: String(repository.id),
      repository_full_name: requestedRepository.name,
      current_full_name: repository.full_name,
    };
  };
}

export type GetRepositoryCredential = ReturnType<typeof createRepositoryCredentialProvider>;
