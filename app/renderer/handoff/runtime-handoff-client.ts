/*
 * Sends handoff requests to the cloud service and remembers, in memory, the chats that the cloud
 * runs or that are being moved. Starting, retrying and resuming share one path: post the request,
 * check the answer, then update the memory. Fetching a status only consults the memory, so a
 * caller that wants the result remembered must pass it to reconcileAuthorityStatus. Waking posts a
 * request, marks a remembered cloud chat as waking, and polls until the runtime is connected.
 */
import { isRecord } from '../../../base/common/is-record';
import {
  CLOUD_WAKE,
  type CloudActivity,
  getReasonWhyCloudSandboxCannotResume,
  INCOMPATIBLE_CLOUD,
  isCloudAuthority,
  isHandoffInFlight,
  type RuntimeHandoffStatus,
  supportsStrictActorPlacement,
} from '../../shared/runtime-handoff';
import {
  apiPath,
  errorWithFixedMessage,
  errorWithMessage,
  read,
  send,
} from '../services/cloud/request';
import { wait } from '../services/cloud/wait';
import { apiFetch, jsonRequest } from '../services/session/api-fetch';

const MAX_KNOWN = 256;

/**
 * Throws if the answer isn't an object, or if it moves a chat to the cloud without support for
 * strict placement. The cast itself checks no fields.
 */
function parseRuntimeHandoffStatus(value: unknown): RuntimeHandoffStatus {
  if (!isRecord(value)) throw new Error('The cloud runtime returned an invalid response.');
  const status = value as unknown as RuntimeHandoffStatus;
  // A return to this computer, an idle chat and a failed move are exempt, so their status can
  // still be read from a service with an incompatible protocol version.
  const movesToCloud =
    status.direction === 'to_cloud' && status.phase !== 'idle' && status.phase !== 'failed';
  if (movesToCloud && !supportsStrictActorPlacement(status)) throw new Error(INCOMPATIBLE_CLOUD);
  return status;
}

const pathOf = (conversationId: string) => apiPath`/runtime-handoff/${conversationId}`;

/**
 * Moves chats to the cloud and back, and remembers which chats run in the cloud. This computer must not run these
 * chats, even if the cloud service no longer reports them.
 */
export class RuntimeHandoffClient {
  /**
   * The status of each conversation that runs in the cloud or is being moved. The conversation that was updated last
   * comes last.
   */
  private readonly lastKnownStatus = new Map<string, RuntimeHandoffStatus>();

  start(conversationId: string, request: object): Promise<RuntimeHandoffStatus> {
    return this.postHandoffAction(
      conversationId,
      'start',
      request,
      'Failed to shift this chat to a VM',
    );
  }

  retryRecovery(conversationId: string, handoffId: string): Promise<RuntimeHandoffStatus> {
    const request = { handoff_id: handoffId };
    const fallback = 'Runtime recovery could not be retried';
    return this.postHandoffAction(conversationId, 'retry-recovery', request, fallback);
  }

  resumeLocal(conversationId: string, request: object): Promise<RuntimeHandoffStatus> {
    const fallback = 'Failed to move this chat back to local';
    return this.postHandoffAction(conversationId, 'resume-local', request, fallback);
  }

  /** Returns null if the conversation was never moved between this computer and the cloud. */
  async getStatus(
    conversationId: string,
    signal?: AbortSignal,
  ): Promise<RuntimeHandoffStatus | null> {
    const response = await apiFetch(`${pathOf(conversationId)}/status`, { signal });
    // A 404 normally means that there was no handoff. If the chat is remembered as being in the
    // cloud or moving, null would wrongly suggest that it may run here, so this throws instead.
    if (response.status === 404) {
      if (!this.lastKnownStatus.has(conversationId)) return null;
      throw new Error(
        'Cloud runtime authority could not be confirmed. Local execution is blocked until the connection recovers.',
      );
    }
    const throwError = errorWithMessage('Failed to fetch VM handoff status');
    if (!response.ok) await throwError(response);
    return parseRuntimeHandoffStatus(await response.json());
  }

  /** Wakes the cloud agent and waits until it is connected, which can take several minutes. */
  async wake(conversationId: string, signal?: AbortSignal): Promise<RuntimeHandoffStatus> {
    signal?.throwIfAborted();
    const answer = await read<CloudActivity>(
      `${pathOf(conversationId)}/wake`,
      errorWithMessage('Could not wake the agent. Try again.'),
      { method: 'POST', signal },
    );
    // From here on, a remembered cloud chat counts as disconnected. A successful wake doesn't undo
    // this in the memory; that takes a call of reconcileAuthorityStatus with the returned status.
    this.projectCloudRuntimeState(
      conversationId,
      'waking',
      'The cloud agent is waking and updating. This may take a few minutes.',
    );
    // Even if the service is ready at once, the status must confirm the connection. Otherwise the
    // polling below takes over.
    const status = answer.ready ? await this.connectedStatus(conversationId, signal) : null;
    return status ?? this.waitUntilAwake(conversationId, signal);
  }

  /** Reports activity, so that the cloud service keeps the agent awake. */
  async touch(conversationId: string): Promise<void> {
    const refusal = errorWithFixedMessage('Could not update cloud activity.');
    await send(`${pathOf(conversationId)}/activity`, { method: 'POST' }, refusal);
  }

  /**
   * Makes no request. A result other than null keeps isLocallyHostedConversation from treating the
   * chat as hosted here.
   */
  getCachedAuthorityStatus(conversationId: string): RuntimeHandoffStatus | null {
    return this.lastKnownStatus.get(conversationId) ?? null;
  }

  /**
   * Remembers the status, or forgets the conversation if the status is, for example, idle or a
   * failed move to the cloud. Returns its argument, so that it can end a chain of calls.
   */
  reconcileAuthorityStatus(status: RuntimeHandoffStatus): RuntimeHandoffStatus {
    const { conversation_id: id } = status;
    // Setting an existing key would leave it at its old position in the map. Deleting it first
    // moves the conversation to the end, which makes the first key the one updated longest ago.
    this.lastKnownStatus.delete(id);
    if (isCloudAuthority(status) || isHandoffInFlight(status)) this.lastKnownStatus.set(id, status);
    const [oldest] = this.lastKnownStatus.keys();
    // A call adds at most one entry, so removing one is enough to return to the limit.
    if (this.lastKnownStatus.size > MAX_KNOWN && oldest) this.lastKnownStatus.delete(oldest);
    return status;
  }

  /**
   * Changes the remembered status without asking the service. The phase and direction stay the
   * same, so the chat still counts as run by the cloud. Unknown chats and chats the cloud doesn't
   * run yet are left alone.
   */
  projectCloudRuntimeState(conversationId: string, state: string, message: string): void {
    const knownStatus = this.lastKnownStatus.get(conversationId);
    if (!knownStatus || !isCloudAuthority(knownStatus)) return;
    this.reconcileAuthorityStatus({
      ...knownStatus,
      runtime_connected: false,
      cloud_runtime_state: state,
      status_message: message,
    });
  }

  private async postHandoffAction(
    conversationId: string,
    action: string,
    request: object,
    fallback: string,
  ): Promise<RuntimeHandoffStatus> {
    const path = `${pathOf(conversationId)}/${action}`;
    const answer = await read(path, errorWithMessage(fallback), jsonRequest('POST', request));
    // Parsing comes first: if it throws, the memory stays as it was.
    return this.reconcileAuthorityStatus(parseRuntimeHandoffStatus(answer));
  }

  /**
   * Returns null both if there is no handoff and if the runtime isn't connected yet. Errors from
   * getStatus are passed on and end the waking.
   */
  private async connectedStatus(
    conversationId: string,
    signal?: AbortSignal,
  ): Promise<RuntimeHandoffStatus | null> {
    const status = await this.getStatus(conversationId, signal);
    return status?.runtime_connected === true ? status : null;
  }

  private async waitUntilAwake(
    conversationId: string,
    signal?: AbortSignal,
  ): Promise<RuntimeHandoffStatus> {
    // The deadline is only checked before each round, so a request or wait that began in time may
    // end after it.
    const deadline = performance.now() + CLOUD_WAKE.deadlineMs;
    let delay = CLOUD_WAKE.firstDelayMs;
    while (performance.now() < deadline) {
      signal?.throwIfAborted();
      const activity = await read<CloudActivity>(
        `${pathOf(conversationId)}/activity`,
        errorWithMessage('Could not check cloud wake progress.'),
        { signal },
      );
      const reason = getReasonWhyCloudSandboxCannotResume(activity);
      if (reason) {
        // Stores the reason before throwing, so that the remembered status shows it too, not only
        // the caller that gets the error.
        this.projectCloudRuntimeState(conversationId, 'degraded', reason);
        throw new Error(reason);
      }
      const status = activity.ready ? await this.connectedStatus(conversationId, signal) : null;
      if (status) return status;
      await wait(delay, signal);
      // With a first delay of 1 second and a limit of 10, the waits are 1, 2, 4, 8, 10 and then 10
      // again.
      delay = Math.min(delay * 2, CLOUD_WAKE.longestDelayMs);
    }
    throw new Error('The agent has not connected yet. Try waking it again.');
  }
}

export const runtimeHandoffClient = new RuntimeHandoffClient();
