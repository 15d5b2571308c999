/*
 * Shows the agent's open request for environment variables in a chat, passes the user's answer on,
 * and then resumes the agent with a prompt that names the variables. The displayed request comes
 * from an initial load and from change events, of which the events take precedence. A successful
 * answer starts the resume loop, which also runs on mount and when sending becomes possible, so
 * answers left over from before are delivered too. Failures to save appear in the returned object,
 * while failures to resume go to `showError`.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { getErrorMessage } from '../../../../base/common/message-of';
import type {
  DisplayedEnvRequest,
  EnvRequestAnswer,
} from '../../../features/browser-workspace/contract/env-requests';
import { getBrowserWorkspacesApi } from '../../services/platform/main-process';
import type { ChatController, PendingEnvValues } from '../chat-controller';
import { describeEnvSaveError } from './describe-env-refusal';

interface EnvRequestInputs {
  conversationId: string | null;
  /** Whether a prompt can be sent. */
  transportAvailable: boolean;
  sendResumptionMessage: ChatController['sendEnvResumptionMessage'];
  showError(error: string): void;
}

/**
 * An empty list joins to an empty string, which `||` turns into `none`; `A` and `B` give `A, B`.
 */
const joinNames = (names: readonly string[]) => names.join(', ') || 'none';

/**
 * Tells the agent which of the requested environment variables the user has provided or skipped, without their values.
 * Sends one prompt for each of the agent's requests.
 */
async function sendResumptions(
  conversationId: string,
  send: EnvRequestInputs['sendResumptionMessage'],
): Promise<void> {
  const workspaces = getBrowserWorkspacesApi();
  // Each pass takes one pending answer, and the loop relies on the acknowledgement to remove it,
  // since otherwise the next pass would get the same one again.
  for (;;) {
    const response = await workspaces?.getPendingEnvResumption(conversationId);
    if (!response?.success) {
      throw new Error(response?.error || 'Failed to load the pending env resumption.');
    }
    if (!response.resumption) return;
    const { requestId, written, skipped } = response.resumption;
    const text = `Env values written for: ${joinNames(written)}; skipped: ${joinNames(skipped)}`;
    // Must finish before the acknowledgement: if sending fails, the answer stays pending and the
    // next run sends it again with the same `env-resumption:` key.
    await send(conversationId, text, `env-resumption:${requestId}`);
    const acknowledged = await workspaces?.ackPendingEnvResumption(requestId);
    if (!acknowledged?.success) {
      throw new Error(acknowledged?.error || 'Failed to acknowledge the env resumption.');
    }
  }
}

export function useEnvRequestResumption({
  conversationId,
  transportAvailable,
  sendResumptionMessage,
  showError,
}: EnvRequestInputs): PendingEnvValues | null {
  const [request, setRequest] = useState<DisplayedEnvRequest | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [busy, setBusy] = useState(false);

  useEffect(() => {
    setRequest(null);
    setError(null);
    const workspaces = getBrowserWorkspacesApi();
    if (!conversationId || !workspaces) return;
    // Set by a change event or by the cleanup. The initial load may resolve after either, and its
    // older result must then not replace the current request.
    let isNewer = false;
    const unsubscribe = workspaces.onEnvRequestChanged((change) => {
      if (change.conversationId !== conversationId) return;
      isNewer = true;
      setRequest(change.request);
      setError(null);
    });
    workspaces.getPendingEnvRequest(conversationId).then(
      (answer) => {
        if (!isNewer) setRequest(answer.success ? answer.request : null);
      },
      () => {},
    );
    return () => {
      isNewer = true;
      unsubscribe();
    };
  }, [conversationId]);

  // A ref changes at once, without waiting for a render. Two loops running together could read the
  // same pending answer and send it twice.
  const resuming = useRef(false);
  const resumeAgent = useCallback(async () => {
    if (!conversationId || !transportAvailable || !getBrowserWorkspacesApi() || resuming.current)
      return;
    resuming.current = true;
    try {
      await sendResumptions(conversationId, sendResumptionMessage);
    } catch (failure) {
      showError(getErrorMessage(failure) || 'Failed to resume after env submission.');
    } finally {
      resuming.current = false;
    }
  }, [conversationId, transportAvailable, sendResumptionMessage, showError]);
  // Runs again whenever the callback changes, for example when `transportAvailable` becomes true.
  // With nothing pending, the loop ends after its first query.
  useEffect(() => void resumeAgent(), [resumeAgent]);

  // Shared by submit and dismiss. It leaves `request` alone on success, because a change event may
  // already have put a newer one there. Without a bridge, `answering` is undefined and the
  // fallback error is shown.
  const handleAnswer = async (
    answering: Promise<EnvRequestAnswer> | undefined,
    fallbackError: string,
  ): Promise<void> => {
    setBusy(true);
    setError(null);
    try {
      const response = await answering;
      // Not awaited, so `busy` ends once the answer is saved and not only after the agent has been
      // told.
      if (response?.success) void resumeAgent();
      else setError((response && describeEnvSaveError(response)) || fallbackError);
    } catch (failure) {
      setError(getErrorMessage(failure) || fallbackError);
    } finally {
      setBusy(false);
    }
  };

  // After a switch to another chat, the first render still holds the old request, because the
  // effect that clears it runs later.
  if (!request || request.conversationId !== conversationId) return null;
  return {
    request,
    busy,
    error,
    submit: (answer) =>
      handleAnswer(
        getBrowserWorkspacesApi()?.submitPendingEnvRequest({ conversationId, ...answer }),
        'Failed to write env values.',
      ),
    dismiss: () =>
      handleAnswer(
        getBrowserWorkspacesApi()?.dismissPendingEnvRequest({
          conversationId,
          requestId: request.requestId,
        }),
        'Failed to dismiss env request.',
      ),
  };
}
