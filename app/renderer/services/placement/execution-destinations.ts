import type { Conversation } from '../cloud/conversations/conversation';
import { addQueryParameters, apiPath, errorWithDetails, read } from '../cloud/request';
import { jsonRequest } from '../session/api-fetch';

interface NamedDevice {
  device_id: string;
  name: string | null;
}

/**
 * A computer on which a chat could work. `checkout` is the project's folder on that computer, or null if there is none.
 */
export interface ExecutionDestination {
  device: NamedDevice & {
    status: string;
    origin_runtime_id: string | null;
    runtime_generation: number | null;
  };
  checkout: { id?: string; _id?: string; generation: number } | null;
}

export interface ExecutionDestinations {
  can_transfer: boolean;
  /**
   * Changes each time the chat moves to another computer. Requests to move the chat contain this number, so that the
   * service can refuse outdated requests.
   */
  binding_revision: number | null;
  transfer_blocked_reason: string | null;
  current_host: NamedDevice | null;
  current_device: NamedDevice | null;
  destinations: ExecutionDestination[];
}

export interface TransferRequest {
  expected_binding_revision: number;
  checkout_binding_id: string;
  checkout_generation: number;
  device_id: string;
  origin_runtime_id: string;
  runtime_generation: number;
  git: null;
}

const readDestinations = (path: string, deviceId?: string | null) =>
  read<ExecutionDestinations>(
    addQueryParameters(path, [['device_id', deviceId || null]]),
    errorWithDetails('Failed to list the computers that can run this chat'),
  );

/** Lists the computers on which chats can work, and moves chats between them. */
export const executionDestinationsApi = {
  list: (conversationId: string, deviceId?: string | null) =>
    readDestinations(
      apiPath`/chat/conversations/${conversationId}/execution-destinations`,
      deviceId,
    ),

  listForProject: (projectId: string, deviceId?: string | null) =>
    readDestinations(
      apiPath`/chat/conversations/project-execution-destinations/${projectId}`,
      deviceId,
    ),

  transfer: (conversationId: string, request: TransferRequest) =>
    read<Conversation>(
      apiPath`/chat/conversations/${conversationId}/execution-transfer`,
      errorWithDetails('Failed to move this chat'),
      jsonRequest('POST', request),
    ),
};

/**
 * Creates the request to move a chat to another computer. Throws if the chat can't be moved now, or if the other
 * computer has to reconnect first.
 */
export function createRequestToMoveChat(
  destinations: ExecutionDestinations | null,
  { device, checkout }: ExecutionDestination,
): TransferRequest {
  const revision = destinations?.binding_revision ?? null;
  if (!destinations?.can_transfer || revision === null) {
    throw new Error(
      destinations?.transfer_blocked_reason || 'This chat cannot be moved right now.',
    );
  }
  const checkoutId = checkout?.id ?? checkout?._id;
  const { origin_runtime_id, runtime_generation } = device;
  if (!checkout || !checkoutId || !origin_runtime_id || runtime_generation === null) {
    throw new Error('The selected computer needs to reconnect before this chat can move.');
  }
  return {
    expected_binding_revision: revision,
    checkout_binding_id: checkoutId,
    checkout_generation: checkout.generation,
    device_id: device.device_id,
    origin_runtime_id,
    runtime_generation,
    git: null,
  };
}
