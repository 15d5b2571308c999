/*
 * Asks the host, through the permission broker, to allow or refuse one action of a collaborator.
 * The chat's record and participant list are read from the cloud three times or more: before the
 * prompt, while it is open to decide whether it may stay, and after the answer. Approval therefore
 * needs both the host's consent and a collaborator who is still in an unarchived chat when the
 * answer comes in.
 */
import { randomUUID } from 'node:crypto';
import { HostActionErrorCode } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { askUnlessParticipantLeavesChat } from '../../../base/common/ask-while-participating';
import { isRecord } from '../../../base/common/is-record';
import { formatParticipantName } from '../../../base/common/name-of-participant';
import { sendToCloud } from '../../../base/node/cloud-request';
import type {
  AskHostToAllowAction,
  HostQuestion,
} from '../../features/project-source/main/host-actions/describe-operation';
import { HostOperationError } from '../../features/project-source/main/host-actions/host-operation';
import type { PermissionPrompt } from '../../shared/permission-prompt';
import { askUser, type PermissionPrompts } from './permission-prompts';

export interface HostPermissionRequesterOptions {
  apiBaseUrl: string;
  getAccessToken: () => string | null;
  broker: PermissionPrompts['broker'];
}

const TIMEOUT_MS = 15_000;

function createPrompt(question: HostQuestion, askedBy: string): PermissionPrompt {
  const { conversationId, operationName, projectPath, description, target, patch } = question;
  // One new id serves as both correlation and request id; the broker's claim looks up the prompt
  // by it.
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

/**
 * Thrown as a host operation error with a code, so that an archived chat can be told apart from a
 * refusal, which is a plain false.
 */
const createArchivedError = () =>
  new HostOperationError(
    HostActionErrorCode.FORBIDDEN,
    'This chat is archived. Send a prompt to unarchive it, then try again.',
  );

/** Creates the function that asks the user of this computer whether a collaborator may perform an action on it. */
export function createCollaboratorPermissionPrompt({
  apiBaseUrl,
  getAccessToken,
  broker,
}: HostPermissionRequesterOptions): AskHostToAllowAction {
  return async (question, signal) => {
    // The id is encoded because it becomes a path segment; a slash in it would otherwise address
    // another resource.
    const chatPath = `/chat/conversations/${encodeURIComponent(question.conversationId)}`;
    // Resolves to null on 404, so a removed chat is an ordinary result. Other failures throw,
    // because an unknown chat state must not lead to approval.
    const readFromCloud = async (path: string): Promise<unknown> => {
      // The caller's signal also cancels these reads, so an abandoned question does not wait for
      // the time limit.
      const request = { accessToken: getAccessToken(), timeoutMs: TIMEOUT_MS, signal };
      const response = await sendToCloud(apiBaseUrl, path, request);
      if (response.ok) return response.json();
      if (response.status === 404) return null;
      throw new Error(
        'Vostrel could not find out which collaborator sent this request. Try again.',
      );
    };
    const readChatState = async () => {
      // Both reads run in parallel and describe roughly the same moment; one failing read rejects
      // the pair.
      const [record, people] = await Promise.all([
        readFromCloud(chatPath),
        readFromCloud(`${chatPath}/participants`),
      ]);
      const isArchived = isRecord(record) && record.status === 'archived';
      return { isArchived, name: formatParticipantName(people, question.guestId) };
    };
    const { isArchived, name } = await readChatState();
    if (isArchived) throw createArchivedError();
    // Somebody who is not a named participant is refused before the host sees anything.
    if (!name) return false;
    // Returning false here withdraws the open prompt. It does not tell archiving from leaving; the
    // read after the prompt does that.
    const isStillAllowedToAsk = async () => {
      const now = await readChatState();
      return now.name !== null && !now.isArchived;
    };
    // Uses the signal it is handed, not the outer one, because the prompt must also close when the
    // collaborator leaves.
    const ask = (askSignal: AbortSignal) =>
      askUser(broker, createPrompt(question, name), askSignal);
    const isAllowed = await askUnlessParticipantLeavesChat(isStillAllowedToAsk, signal, ask);
    // Reads the chat once more, because it may have been archived, or the collaborator may have left, just before the
    // user answered.
    const latestState = await readChatState();
    if (latestState.isArchived) throw createArchivedError();
    // Consent alone is not enough: if the host allows the action but the collaborator has just
    // left, the result is false.
    return isAllowed && latestState.name !== null;
  };
}
