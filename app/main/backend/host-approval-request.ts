/*
 * Lets the local user decide on a guest's action, using the chat's state in the cloud as a
 * precondition. It reads the chat and its participants, puts a prompt to the user through the
 * broker while the guest may still ask, and reads the state again before it trusts the answer. An
 * archived chat ends in an error, while a guest without a name or a declined prompt ends in false.
 */
import { randomUUID } from 'node:crypto';
import { HostActionErrorCode } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { askUntilParticipantLeaves } from '../../../base/common/ask-while-participating';
import { isRecord } from '../../../base/common/is-record';
import { nameOfParticipant } from '../../../base/common/name-of-participant';
import { sendToCloud } from '../../../base/node/cloud-request';
import type {
  AskHost,
  GuestQuestion,
} from '../../features/project-source/main/host-actions/guest-question';
import { HostOperationError } from '../../features/project-source/main/host-actions/host-operation';
import type { PermissionPrompt } from '../../shared/permission-prompt';
import { askUser, type Permissions } from './permissions';

export interface HostApprovalRequestOptions {
  apiBaseUrl: string;
  getAccessToken: () => string | null;
  broker: Permissions['broker'];
}

const TIMEOUT_MS = 15_000;

/**
 * Offers a single one-time choice, so an approval covers just this action. The reason joins its
 * non-empty parts: "Needed" and the path /shop give "Needed In /shop", and without a reason only
 * "In /shop" remains.
 */
function createPrompt(question: GuestQuestion, askedBy: string): PermissionPrompt {
  const { conversationId, operationName, projectPath, description, target, patch } = question;
  const requestId = randomUUID();
  return {
    correlationId: requestId,
    requestId,
    conversationId,
    askedBy,
    toolName: operationName,
    toolInput: {},
    projectPath,
    description,
    target,
    patch,
    command: '',
    reason: [question.reason, `In ${projectPath}`].filter(Boolean).join(' '),
    risk: 'high',
    choices: [
      {
        choiceId: 'allow_once',
        label: 'Allow once',
        pattern: '',
        isDefault: true,
        behavior: 'allow',
        grantScope: 'once',
        risk: 'high',
      },
    ],
  };
}

const createArchivedError = () =>
  new HostOperationError(
    HostActionErrorCode.FORBIDDEN,
    'This chat is archived. Send a prompt to bring it back, then try again.',
  );

/** Creates the function that asks the user of this computer whether a collaborator may perform an action on it. */
export function createHostApprovalRequest({
  apiBaseUrl,
  getAccessToken,
  broker,
}: HostApprovalRequestOptions): AskHost {
  return async (question, signal) => {
    const chatPath = `/chat/conversations/${encodeURIComponent(question.conversationId)}`;
    /** Returns null if the chat has been removed. */
    const readFromCloud = async (path: string): Promise<unknown> => {
      // The token is read anew per request, because the user may take longer to answer than a
      // token lasts.
      const request = { accessToken: getAccessToken(), timeoutMs: TIMEOUT_MS, signal };
      const response = await sendToCloud(apiBaseUrl, path, request);
      if (response.ok) return response.json();
      if (response.status === 404) return null;
      throw new Error('The cloud service did not say who asks.');
    };
    const readChatState = async () => {
      // If either read fails with something other than 404, the whole check rejects and nothing is
      // approved.
      const [record, people] = await Promise.all([
        readFromCloud(chatPath),
        readFromCloud(`${chatPath}/participants`),
      ]);
      // A removed chat gives null here and so counts as not archived; refusing it is left to the
      // name check.
      const isArchived = isRecord(record) && record.status === 'archived';
      return { isArchived, name: nameOfParticipant(people, question.guestId) };
    };
    const { isArchived, name } = await readChatState();
    if (isArchived) throw createArchivedError();
    // Refuses without showing a prompt, as the user could not be told who is asking.
    if (!name) return false;
    /** Returns whether to keep asking. Stops when the chat is archived, because nobody would see the question there. */
    const isStillAllowedToAsk = async () => {
      const now = await readChatState();
      return now.name !== null && !now.isArchived;
    };
    // The prompt keeps the name from the first read, even if later reads return a different one.
    const ask = (until: AbortSignal) => askUser(broker, createPrompt(question, name), until);
    const isAllowed = await askUntilParticipantLeaves(isStillAllowedToAsk, signal, ask);
    // Checks once more, because the chat or its participants may have changed just before the user answered.
    const last = await readChatState();
    // Tested before the answer is returned, so that archiving during the question gives the
    // explanatory error and not a plain refusal.
    if (last.isArchived) throw createArchivedError();
    return isAllowed && last.name !== null;
  };
}
