import { useCallback, useEffect, useRef, useState } from 'react';
import type { GitHubIntegrationStatus } from '../../../features/project-source/contract/github';
import { deploymentsApi } from '../../services/cloud/deployments/deployments-api';
import { failureText } from '../../services/cloud/errors/failure-text';
import { platformCapabilities } from '../../services/session/platform-capabilities';

const integration = () => platformCapabilities().publish.githubPublishing();

const NOT_COMPLETED = 'GitHub authorization did not complete.';
const NOT_VERIFIED = 'Could not verify GitHub publishing access.';

/** Whether a project on GitHub lacks what publishing it takes, and the way to get it. */
export function useGitHubPublishing(isOnGitHub: boolean) {
  const [missing, setMissing] = useState<GitHubIntegrationStatus['publishing']>();
  const [isAuthorizing, setIsAuthorizing] = useState(false);
  const [error, setError] = useState<string | null>(null);
  /** An answer counts only while nobody has asked anew. */
  const question = useRef({});

  const read = useCallback(async (): Promise<void> => {
    const asked = {};
    question.current = asked;
    const answer = await integration()?.status();
    if (!answer?.success) throw new Error(answer?.error || NOT_VERIFIED);
    if (question.current === asked) setMissing(answer.status.publishing);
  }, []);

  useEffect(() => {
    if (!isOnGitHub) return;
    let stop = () => {};
    let isLeft = false;
    void deploymentsApi.capabilities().then(({ isGitHubAppRequired }) => {
      if (isLeft || !isGitHubAppRequired) return;
      const look = () => void (document.hidden || read().catch(() => {}));
      look();
      window.addEventListener('focus', look);
      document.addEventListener('visibilitychange', look);
      stop = () => {
        window.removeEventListener('focus', look);
        document.removeEventListener('visibilitychange', look);
      };
    });
    return () => {
      isLeft = true;
      question.current = {};
      stop();
    };
  }, [isOnGitHub, read]);

  async function authorize(): Promise<void> {
    if (isAuthorizing) return;
    question.current = {};
    setIsAuthorizing(true);
    setError(null);
    try {
      const answer = await integration()?.connect();
      if (!answer?.success) throw new Error(answer?.error || NOT_COMPLETED);
      await read();
    } catch (failure) {
      setError(failureText(failure, NOT_COMPLETED));
    } finally {
      setIsAuthorizing(false);
    }
  }
  return { missing, isAuthorizing, error, authorize };
}
