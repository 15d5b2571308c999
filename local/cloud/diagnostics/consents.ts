import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { type CloudContext, CloudError } from '../service-module';
import { createPreparedStatementFactory } from '../statements';

export const consentChange = z.object({
  state: z.enum(['allowed', 'denied']),
  policy_version: z.string().min(1).max(100),
  /** The revision that the sender knows. The change is refused if there is a newer one. */
  expected_revision: z.number().int().min(0),
  /** Identifies the change. It stays the same if the request is repeated. */
  change_id: z.string().min(1).max(100),
});
type ConsentChange = z.output<typeof consentChange>;

interface ConsentRow {
  state: 'unset' | 'allowed' | 'denied';
  revision: number;
  policy_version: string;
  consent_epoch: string | null;
  change_id: string | null;
}

const UNDECIDED: ConsentRow = {
  state: 'unset',
  revision: 0,
  policy_version: '',
  consent_epoch: null,
  change_id: null,
};

/** Stores for each account and computer whether the user has agreed to share logs. */
export function createLogConsentStore({ database }: Pick<CloudContext, 'database'>) {
  const { one, run } = createPreparedStatementFactory(database);
  const select = one<ConsentRow>(
    `SELECT state, revision, policy_version, consent_epoch, change_id
     FROM diagnostics_consents WHERE account_id = ? AND device_id = ?`,
  );
  const replace = run(
    `INSERT OR REPLACE INTO diagnostics_consents
     (account_id, device_id, state, revision, policy_version, consent_epoch, change_id)
     VALUES (?, ?, ?, ?, ?, ?, ?)`,
  );

  const read = (accountId: string, deviceId: string) => select(accountId, deviceId) ?? UNDECIDED;

  return {
    read,
    change(accountId: string, deviceId: string, change: ConsentChange): ConsentRow {
      const current = read(accountId, deviceId);
      // If the ID is the same, the client has repeated a request whose response was lost.
      if (current.change_id === change.change_id) return current;
      if (current.revision !== change.expected_revision) {
        throw new CloudError(
          409,
          'stale_revision',
          'This setting has changed in the meantime. Check it, then try again.',
        );
      }
      const epoch = change.state === 'allowed' ? randomUUID() : null;
      const { state, policy_version, change_id } = change;
      const revision = current.revision + 1;
      replace(accountId, deviceId, state, revision, policy_version, epoch, change_id);
      return { state, revision, policy_version, consent_epoch: epoch, change_id };
    },
  };
}
