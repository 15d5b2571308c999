import { type SentRequest, stubCloudService } from '../service-fixture';

interface Operation {
  action_id: string;
  operation_name: string;
  payload: Record<string, unknown>;
}

const getOperation = ({ body }: SentRequest) => body as Operation;
export const result = (fields: object) => ({ response: { result: fields } });
export const failure = (code: string, facts: object = {}) => ({
  response: { error: { code, message: '', retryable: false, ...facts } },
});

/**
 * Simulates the cloud service. It responds to host operations with `responses`, one after the other, and to all other
 * requests with a chat whose host has the status `hostStatus`.
 */
export function stubHostResponses(responses: unknown[], hostStatus = 'offline') {
  const conversation = { id: 'c', host_runtime: { status: hostStatus } };
  const service = stubCloudService(({ path }) =>
    path.endsWith('/execute') ? responses.shift() : conversation,
  );
  const operations = () =>
    service.sent.filter(({ path }) => path.endsWith('/execute')).map(getOperation);
  return { operations, conversation };
}
