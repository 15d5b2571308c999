import { type SentRequest, stubService } from '../service-fixture';

interface Operation {
  action_id: string;
  operation_name: string;
  payload: Record<string, unknown>;
}

const operationOf = ({ body }: SentRequest) => body as Operation;
export const result = (fields: object) => ({ response: { result: fields } });
export const failure = (code: string, facts: object = {}) => ({
  response: { error: { code, message: '', retryable: false, ...facts } },
});

/** Answers the operations in turn; everything else is the conversation. */
export function stubHost(answers: unknown[], hostStatus = 'offline') {
  const conversation = { id: 'c', host_runtime: { status: hostStatus } };
  const service = stubService(({ path }) =>
    path.endsWith('/execute') ? answers.shift() : conversation,
  );
  const operations = () =>
    service.sent.filter(({ path }) => path.endsWith('/execute')).map(operationOf);
  return { operations, conversation };
}
