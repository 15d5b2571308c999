import { SubmitPromptRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import type { CloudRequests } from '../../../../local/agent-runtime/cloud/cloud-requests';
import { PromptSubmission } from '../../../../local/agent-runtime/cloud/prompt-submission';
import type { PromptSubmissionPayload } from '../../../shared/prompt-submission';
import { createHostCommandService } from './host-command-service';
import { createSubmitPromptRequest } from './submit-prompt-request';

/**
 * Sends a prompt through the real code of the main process and the agent runtime, for tests. Only the cloud service and
 * the connection between the two processes are simulated. Returns the result, and the data that the cloud service would
 * receive.
 */
export async function submitPromptThroughRuntime(
  payload: PromptSubmissionPayload,
  accountId: string,
) {
  let posted: unknown;
  const runtime = new PromptSubmission({
    accountId: () => accountId,
    originRuntimeId: () => 'desk',
    rememberCheckoutState: () => {},
    requests: {
      json: async ({ body }) => {
        posted = JSON.parse(JSON.stringify(body));
        return {};
      },
    } as Pick<CloudRequests, 'json'> as CloudRequests,
  });
  const service = createHostCommandService({
    promptContextService: { buildForSubmit: async () => undefined },
    getBackend: () => ({
      isReady: () => true,
      getRuntimeAvailability: () => ({
        connected: true,
        promptSubmissionAvailable: true,
        reconnecting: false,
      }),
      cancelSidecarConversation: async () => {},
      submitSidecarPrompt(submission) {
        const wire = SubmitPromptRequest.encode(createSubmitPromptRequest(submission)).finish();
        return runtime.submit(SubmitPromptRequest.decode(wire));
      },
    }),
  });
  const result = await service.submitPrompt(structuredClone(payload));
  return { result, posted };
}
