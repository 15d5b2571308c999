import { randomUUID } from 'node:crypto';
import { nameOfParticipant } from '../../../base/common/name-of-participant';
import { whileTakingPart } from '../../../base/common/while-taking-part';
import { sendToCloud } from '../../../base/node/cloud-request';
import type {
  AskHost,
  GuestQuestion,
} from '../../features/project-source/main/host-actions/guest-question';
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
    ...{ correlationId: requestId, requestId, conversationId, askedBy },
    ...{ toolName: operationName, toolInput: {}, projectPath, description, target, patch },
    ...{
      command: '',
      reason: [question.reason, `In ${projectPath}`].filter(Boolean).join(' '),
      risk: 'high',
    },
    choices: [
      {
        ...{ choiceId: 'allow_once', label: 'Allow once', pattern: '', isDefault: true },
        ...{ behavior: 'allow', grantScope: 'once', risk: 'high' },
      },
    ],
  };
}

/** Asks the user of this computer whether somebody else may do something on it. */
export function createAskHost({ apiBaseUrl, getAccessToken, broker }: AskHostOptions): AskHost {
  return async (question, signal) => {
    const path = `/chat/conversations/${encodeURIComponent(question.conversationId)}/participants`;
    const findName = async () => {
      const request = { accessToken: getAccessToken(), timeoutMs: TIMEOUT_MS, signal };
      const response = await sendToCloud(apiBaseUrl, path, request);
      if (response.ok) return nameOfParticipant(await response.json(), question.guestId);
      throw new Error('The cloud service did not say who asks.');
    };
    const takesPart = async () => (await findName()) !== null;
    const name = await findName();
    if (!name) return false;
    const ask = (until: AbortSignal) => askUser(broker, promptOf(question, name), until);
    // He may have left in the last moment.
    return (await whileTakingPart(takesPart, signal, ask)) && (await takesPart());
  };
}
