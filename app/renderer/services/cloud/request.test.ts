import { expect, it } from 'vitest';
import { ApiResponseError } from '../session/api-error';
import { withCode, withDetails, withMessage, withSentence, withStatus } from './request';

it.each([withDetails, withMessage, withCode, withStatus, withSentence])(
  'when the service refuses a request, the error from %o contains the status',
  async (form) => {
    const refusal = form('Failed')(Response.json({ detail: 'Gone' }, { status: 410 }));
    await expect(refusal).rejects.toBeInstanceOf(ApiResponseError);
    await expect(refusal).rejects.toMatchObject({ status: 410 });
  },
);
