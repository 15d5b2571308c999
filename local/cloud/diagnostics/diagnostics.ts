/*
 * Serves the routes with which a computer reads or changes its consent to share logs, and uploads
 * them. Consents belong to the caller's account together with the device ID from a header. Each
 * answer contains the current `consent_epoch`, and an upload is accepted only if it sends this
 * value back.
 */
import type { Context } from 'hono';
import { readBody } from '../request-body';
import {
  type CloudContext,
  type CloudEnvironment,
  CloudError,
  type CloudServiceModule,
} from '../service-module';
import { consentChange, createLogConsentStore } from './consents';
import { createDiagnosticLogStore } from './shared-logs';

/** How long a computer may upload logs before it has to check the user's consent again. */
const PROOF_TTL_SECONDS = 24 * 60 * 60;
/**
 * This is 256 × 1024. A batch of exactly this length is still accepted.
 */
const LARGEST_BATCH = 262_144;

/**
 * Returns the device ID, which has 1 to 100 characters. A missing header is treated like an empty
 * one and leads to the same error.
 */
function deviceOf(c: Context<CloudEnvironment>): string {
  const id = c.req.header('X-Vostrel-Device-Id') ?? '';
  if (id === '' || id.length > 100) {
    throw new CloudError(
      422,
      'invalid_request',
      'The header X-Vostrel-Device-Id is missing or too long.',
    );
  }
  return id;
}

/** Receives the logs that users have agreed to send. Accepts no logs if `logFolder` is null. */
export function createDiagnosticsModule(
  context: CloudContext,
  logFolder: string | null,
): CloudServiceModule {
  const consents = createLogConsentStore(context);
  const logs = logFolder === null ? null : createDiagnosticLogStore(logFolder, context.now);

  // `enabled` is true only for `allowed`, so a user who hasn't decided counts as not sharing.
  const answer = (consent: ReturnType<typeof consents.read>) => ({
    state: consent.state,
    revision: consent.revision,
    policy_version: consent.policy_version,
    consent_epoch: consent.consent_epoch,
    enabled: consent.state === 'allowed',
    proof_ttl_seconds: PROOF_TTL_SECONDS,
    upload_available: logs !== null,
  });

  return {
    name: 'diagnostics',
    routes(app) {
      app.get('/diagnostics/consent', (c) =>
        c.json(answer(consents.read(c.get('caller').userId, deviceOf(c)))),
      );
      app.put('/diagnostics/consent', (c) => {
        const change = readBody(c, consentChange);
        return c.json(answer(consents.change(c.get('caller').userId, deviceOf(c), change)));
      });
      app.post('/diagnostics/v1/logs', async (c) => {
        // Reads the consent again for each upload, so a withdrawal applies from the next batch on.
        // Allowing again creates a new epoch, and batches with the earlier one are still refused.
        const { consent_epoch } = consents.read(c.get('caller').userId, deviceOf(c));
        const isAllowed =
          consent_epoch !== null && consent_epoch === c.req.header('X-Vostrel-Diagnostics-Epoch');
        if (!logs || !isAllowed) {
          throw new CloudError(403, 'not_shared', 'Log sharing is turned off on this computer.');
        }
        const batch = c.get('body');
        if (batch.length > LARGEST_BATCH) {
          throw new CloudError(413, 'request_too_large', 'The log batch is too large.');
        }
        await logs.saveBatch(batch);
        return c.body(null, 200, { 'Content-Type': 'application/x-protobuf' });
      });
    },
    async close() {
      logs?.close();
    },
  };
}
