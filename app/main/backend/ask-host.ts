import { randomUUID } from 'node:crypto';
import { HostActionErrorCode } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { isRecord } from '../../../base/common/is-record';
import { nameOfParticipant } from '../../../base/common/name-of-participant';
import { whileTakingPart } from '../../../base/common/while-taking-part';
import { sendToCloud } from '../../../base/node/cloud-request';
import type {
  AskHost,
  GuestQuestion,
} from '../../features/project-source/main/host-actions/guest-question';
import { HostOperationError } from '../../features/project-source/main/host-actions/host-operation';
import type { PermissionPrompt } from '../../shared/permission-prompt';
import { askUser, type Permissions } from './permissions';

export interface AskHostOptions {
  apiBaseUrl: string;
  getAccessToken: () => string | null;
  broker: Permissions['broker'];
}

const TIMEOUT_MS = 15_000;

function promptOf(question: GuestQuestion, askedBy: string): PermissionPrompt {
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

const archived = () =>
  new HostOperationError(
    HostActionErrorCode.FORBIDDEN,
    'This chat is archived. Send a prompt to bring it back, then try again.',
  );

/** Asks the user of this computer whether somebody else may do something on it. */
export function createAskHost({ apiBaseUrl, getAccessToken, broker }: AskHostOptions): AskHost {
  return async (question, signal) => {
    const chat = `/chat/conversations/${encodeURIComponent(question.conversationId)}`;
    /** Null once the chat is removed. */
    const read = async (path: string): Promise<unknown> => {
      const request = { accessToken: getAccessToken(), timeoutMs: TIMEOUT_MS, signal };
      const response = await sendToCloud(apiBaseUrl, path, request);
      if (response.ok) return response.json();
      if (response.status === 404) return null;
      throw new Error('The cloud service did not say who asks.');
    };
    const lookUp = async () => {
      const [record, people] = await Promise.all([read(chat), read(`${chat}/participants`)]);
      const isArchived = isRecord(record) && record.status === 'archived';
      return { isArchived, name: nameOfParticipant(people, question.guestId) };
    };
    const { isArchived, name } = await lookUp();
    if (isArchived) throw archived();
    if (!name) return false;
    /** Nobody sees what is asked in an archived chat. */
    const mayAsk = async () => {
      const now = await lookUp();
      return now.name !== null && !now.isArchived;
    };
    const ask = (until: AbortSignal) => askUser(broker, promptOf(question, name), until);
    const isAllowed = await whileTakingPart(mayAsk, signal, ask);
    // Either may have changed in the last moment.
    const last = await lookUp();
    if (last.isArchived) throw archived();
    return isAllowed && last.name !== null;
  };
}
