/*
 * Checks a request to create a GitHub repository for a project and passes it on to
 * `provisionGitHubRepository`. The request is untyped, so its fields are validated first, and bad
 * input or a project that isn't assigned to GitHub gives a failure result. Errors thrown by the
 * called services aren't caught here. Two fences watch for changes during the work and are handed
 * on together as `isCurrent`.
 */
import { createFence } from '../../../../../base/common/fence';
import { isRecord } from '../../../../../base/common/is-record';
import { hasText } from '../../../../../base/common/non-empty-text';
import { isSameFolder } from '../../../../../base/node/canonical-path';
import { createIpcFailure } from '../../../../shared/ipc-failure';
import type { IpcResult } from '../../../../shared/ipc-result';
import type { GitHubProvisionResult } from '../../contract/github';
import type { CheckoutServices } from '../checkouts/checkout-services';
import { provisionGitHubRepository } from './provision-github-repository';

const REPOSITORY_NAME_PATTERN = /^[A-Za-z0-9_.][\w.-]{0,99}$/;
/**
 * Turns a value of another type into an empty text, which the checks below refuse.
 */
const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

/** Creates a repository for the project on GitHub, with the name and in the account that the user has confirmed. */
export async function createGitHubRepositoryForProject(
  request: unknown,
  { getCheckoutLinkAuth, github, readProjectSource, roots }: CheckoutServices,
): Promise<IpcResult<GitHubProvisionResult>> {
  const { allowPush, projectId, ...texts } = isRecord(request) ? request : {};
  const projectPath = textOf(texts.projectPath);
  const repositoryName = textOf(texts.repositoryName);
  const expectedAccount = textOf(texts.expectedAccount);
  await roots.waitUntilLoaded();
  // Read before the authorization starts, so that the path is authorized for the generation in
  // which the request began.
  const generation = roots.registry.generation();
  const isUnchanged = createFence(
    roots.registry.generation,
    () => getCheckoutLinkAuth()?.accountId,
  );
  if (!hasText(projectPath) || !(await roots.authorize(projectPath, generation))) {
    return createIpcFailure('Project path is not authorized.');
  }
  if (!REPOSITORY_NAME_PATTERN.test(repositoryName)) {
    return createIpcFailure('That repository name is not valid.');
  }
  if (!hasText(expectedAccount)) return createIpcFailure('That GitHub account is not valid.');
  if (!github) return createIpcFailure('Connect GitHub in Settings > Code Backup, then try again.');

  if (projectId !== undefined) {
    // An ID that isn't text leaves `project` null and is refused. It doesn't fall back to the
    // account's provider, which decides only if no ID is given.
    const project = hasText(projectId) ? await readProjectSource(projectId) : null;
    if (project?.provider !== 'github' || !isSameFolder(project.path, projectPath)) {
      return createIpcFailure('This project is not assigned to GitHub.');
    }
  } else if ((await github.account.sourceProvider()) === 'vostrel') {
    return createIpcFailure('This project is not assigned to GitHub.');
  }
  await github.account.assertProjectCreationReady();
  const isConnected = createFence(github.generation);
  const result = await provisionGitHubRepository(
    {
      projectPath,
      repositoryName,
      expectedAccount,
      allowPush: allowPush === true,
      // A function rather than a value, so that both fences are evaluated again at each call.
      isCurrent: () => isUnchanged() && isConnected(),
    },
    { github, sourceProvider: 'github', getGitHubAppIdentity: github.account.appIdentity },
  );
  return { success: true, ...result };
}
