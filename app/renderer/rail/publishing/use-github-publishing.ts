/*
 * Tracks which GitHub setup a project still lacks and runs the authorization. If the project is on
 * GitHub and the GitHub App is required, an effect reads the status at once and again when the
 * window gets focus or its visibility changes, skipping hidden pages. `authorize` connects first
 * and then reads the status anew. Both share `latestRequest`, which decides whether an answer may
 * still be stored.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import type { GitHubIntegrationStatus } from '../../../features/project-source/contract/github';
import { deploymentsApi } from '../../services/cloud/deployments/deployments-api';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import { platformCapabilities } from '../../services/session/platform-capabilities';

const integration = () => platformCapabilities().publish.githubPublishing();

const AUTHORIZATION_FAILED = 'GitHub authorization did not complete.';
const VERIFICATION_FAILED = 'Could not verify GitHub publishing access.';

/**
 * Returns the setup that is still missing before a project that is stored on GitHub can be published. Also returns a
 * function that asks the user for authorization on GitHub.
 */
export function useGitHubPublishing(isProjectOnGitHub: boolean) {
  const [missing, setMissing] = useState<GitHubIntegrationStatus['publishing']>();
  const [isAuthorizing, setIsAuthorizing] = useState(false);
  const [error, setError] = useState<string | null>(null);
  /** The latest request. Responses to earlier ones are ignored. */
  const latestRequest = useRef({});

  const read = useCallback(async (): Promise<void> => {
    // Each empty object is equal only to itself, so it serves as a unique mark for this request.
    // If a second read starts before the first has ended, the first answer is dropped even if it
    // arrives last.
    const request = {};
    latestRequest.current = request;
    const answer = await integration()?.status();
    if (!answer?.success) throw new Error(answer?.error || VERIFICATION_FAILED);
    if (latestRequest.current === request) setMissing(answer.status.publishing);
  }, []);

  useEffect(() => {
    if (!isProjectOnGitHub) return;
    let stop = () => {};
    // The listeners are added only after the capabilities have arrived. If the cleanup ran before
    // that, `stop` was still empty, so this flag has to keep them from being added.
    let isLeft = false;
    void deploymentsApi.capabilities().then(({ isGitHubAppRequired }) => {
      if (isLeft || !isGitHubAppRequired) return;
      // A failed check in the background is ignored and leaves `missing` as it was. Only
      // `authorize` shows errors.
      const checkIfVisible = () => void (document.hidden || read().catch(() => {}));
      checkIfVisible();
      window.addEventListener('focus', checkIfVisible);
      document.addEventListener('visibilitychange', checkIfVisible);
      stop = () => {
        window.removeEventListener('focus', checkIfVisible);
        document.removeEventListener('visibilitychange', checkIfVisible);
      };
    });
    return () => {
      isLeft = true;
      // Makes a read that is still running outdated, so that its answer isn't stored after the
      // cleanup.
      latestRequest.current = {};
      stop();
    };
  }, [isProjectOnGitHub, read]);

  async function authorize(): Promise<void> {
    if (isAuthorizing) return;
    // Drops the answer of a check that began before the authorization and may not reflect it.
    latestRequest.current = {};
    setIsAuthorizing(true);
    setError(null);
    try {
      const answer = await integration()?.connect();
      if (!answer?.success) throw new Error(answer?.error || AUTHORIZATION_FAILED);
      await read();
    } catch (failure) {
      setError(getFailureMessage(failure, AUTHORIZATION_FAILED));
    } finally {
      setIsAuthorizing(false);
    }
  }
  return { missing, isAuthorizing, error, authorize };
}
