/*
 * Opens a repository session for a checkout folder through the cloud service. The resolver reads
 * the scope of the current request, chooses a conversation or project as the target, and connects
 * with git commands and backend requests that follow the time limit of a pull request read. It
 * returns null where no session is available, and throws for other failures. A finished session
 * stays in `openRepositoryApplications` until its holder, its timer or a sign-out closes it.
 */
import type { RepositoryRuntimeProofResponse } from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import type {
  RepositoryApplicationOptions,
  RepositoryTarget,
} from 'vostrel-sidecar-runtime/repository/connect-repository-client';
import type { RepositoryClient } from 'vostrel-sidecar-runtime/repository/repository-client';
import type { RunGit } from 'vostrel-sidecar-runtime/repository/verify-checkout';
import { GIT_TIMEOUT_MS, GitUnanswered, runGitCommand } from '../../../../../base/node/git';
import { type GitHubBackend, githubBackendRequest } from './github-backend-request';
import {
  forgetCachedGitHubClient,
  getCurrentHostActionScope,
  openRepositoryApplications,
  type RepositoryApplicationResolver,
  type RepositoryApplicationScope,
} from './repository-application';

export interface RepositorySessionOptions extends GitHubBackend {
  getRuntimeProof: () => Promise<RepositoryRuntimeProofResponse | null>;
  /** Returns the project's ID, or null if the folder belongs to no project. */
  projectId: (root: string) => Promise<string | null>;
  connectRepositoryApplication: (
    options: RepositoryApplicationOptions,
  ) => Promise<RepositoryClient>;
  host: Omit<RepositoryApplicationOptions['host'], 'runGit'>;
}

/**
 * Longer than the two minutes for which a shared session is reused, so a session taken from that
 * cache still has about three minutes left.
 */
const SESSION_LIFETIME_MS = 300_000;

const createTimedGit =
  (scope: RepositoryApplicationScope | undefined): RunGit =>
  async (folder, args) => {
    const signal = scope?.read?.signal;
    signal?.throwIfAborted();
    // With 4,000 ms left, git gets at most 4,000 ms. Outside a pull request read, `Infinity`
    // leaves `GIT_TIMEOUT_MS` as the limit.
    const timeLeft = signal && scope?.deadline ? scope.deadline.getTime() - Date.now() : Infinity;
    // The lower bound covers a deadline that has just passed: -20 becomes 1.
    const timeoutMs = Math.max(1, Math.min(GIT_TIMEOUT_MS, timeLeft));
    const { code, stdout, stderr, spawnError } = await runGitCommand(args, folder, { timeoutMs });
    // Comes before the exit code, so that a command that ran past the deadline fails with the
    // timeout error and not with git's message.
    signal?.throwIfAborted();
    if (code === 0) return stdout;
    const message = stderr.trim() || 'Git did not complete.';
    throw spawnError ? new GitUnanswered(message) : new Error(message);
  };

const returnNullIfUnavailable = (
  session: Promise<RepositoryClient>,
): Promise<RepositoryClient | null> =>
  session.catch((error) => {
    const { code } = error as { code?: unknown };
    if (code === 'CONNECTION_REQUIRED' || code === 'REPOSITORY_UNAVAILABLE') return null;
    throw error;
  });

/** Closes the session after a maximum lifetime, even if it is still in use. */
function closeAfterLifetime(session: RepositoryClient): RepositoryClient {
  const close = async () => {
    clearTimeout(timer);
    // Removed before the wait, so that a sign-out in the meantime doesn't close the session again.
    openRepositoryApplications.delete(limited);
    await session.close();
  };
  const limited: RepositoryClient = Object.create(session, { close: { value: close } });
  const timer = setTimeout(() => void close().catch(() => {}), SESSION_LIFETIME_MS);
  // Lets the process exit while the timer is still running.
  timer.unref();
  openRepositoryApplications.add(limited);
  return limited;
}

export function desktopRepositoryApplicationResolver(
  options: RepositorySessionOptions,
): RepositoryApplicationResolver {
  const { connectRepositoryApplication, getAccountId, getRuntimeProof, projectId } = options;

  async function targetOf(
    root: string,
    scope: RepositoryApplicationScope | undefined,
  ): Promise<RepositoryTarget | null> {
    if (scope?.conversationId) {
      return { kind: 'conversation', conversation_id: scope.conversationId };
    }
    const project_id = await projectId(root);
    return project_id ? { kind: 'project', project_id } : null;
  }

  return async (root) => {
    // Noted before the first `await`, to be compared with the account after connecting.
    const account = getAccountId();
    const scope = getCurrentHostActionScope();
    if (scope && !scope.enabled) return null;
    const signal = scope?.read?.signal;
    signal?.throwIfAborted();
    const proof = await getRuntimeProof();
    // A request from the cloud service needs only a proof. Other callers also need a runtime that
    // reports support for sessions.
    const canOpenSession = scope !== undefined || proof?.repositoryClientAvailable;
    if (!proof?.proof || !canOpenSession) return null;
    if (!account) throw new Error('Sign in to Vostrel before using a repository.');
    const target = await targetOf(root, scope);
    if (!target) return null;

    const session = await returnNullIfUnavailable(
      connectRepositoryApplication({
        root,
        target,
        request: { ...scope, signal },
        host: { ...options.host, runGit: createTimedGit(scope) },
        backend: (phase, fields) =>
          githubBackendRequest(options, '/agents/sidecar/runtimes/repository-session', {
            method: 'POST',
            body: { target, phase, ...fields },
            signal,
            proof: proof.proof,
          }).catch((error) => {
            // Applies to later requests of an open session too, so that the next caller doesn't
            // get a session that was just refused.
            forgetCachedGitHubClient(root);
            throw error;
          }),
      }),
    );
    if (!session) return null;
    // The session isn't in `openRepositoryApplications` yet, so a sign-out while it was connecting
    // couldn't close it.
    if (getAccountId() !== account) {
      await session.close();
      throw new Error('Your Vostrel account changed. Retry the repository operation.');
    }
    return closeAfterLifetime(session);
  };
}
