import { createHash } from 'node:crypto';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import {
  ensurePrivateDirectory,
  writePrivateFileAtomically,
} from '../../../base/node/private-file';
import { readJsonFile } from '../read-json-file';
import { DIAGNOSTICS_POLICY } from './consent-record';
import { RawLogStore } from './raw-log-store';

const sharingGrantRecord = z.object({
  policy: z.literal(DIAGNOSTICS_POLICY),
  expiresAt: z.number(),
});
type SharingGrantRecord = z.output<typeof sharingGrantRecord>;

/**
 * Identifies one consent to share logs: `scope` is the account, and `epoch` changes each time the user consents again.
 */
export interface GrantIdentity {
  scope: string;
  epoch: string;
}

const remove = (path: string) => rm(path, { recursive: true, force: true, maxRetries: 3 });

export class SharingStore {
  private constructor(
    readonly folder: string,
    readonly identity: GrantIdentity,
    readonly logs: RawLogStore,
  ) {}

  expiresAt = 0;

  /**
   * Opens the folder for logs that are shared under one consent. If the stored consent has expired, empties the folder
   * first. Deletes the folders of all other consents.
   */
  static async open(
    root: string,
    identity: GrantIdentity,
    expiresAt: number,
    now: number,
  ): Promise<SharingStore> {
    const { scope, epoch } = identity;
    const key = createHash('sha256')
      .update(JSON.stringify([scope, epoch]))
      .digest('hex');
    const folder = join(root, key);
    await ensurePrivateDirectory(root);
    for (const name of await readdir(root)) {
      if (name !== key) await remove(join(root, name));
    }
    const record = await readJsonFile(join(folder, 'consent.json'), sharingGrantRecord);
    if (!record || record.expiresAt <= now) await remove(folder);
    await ensurePrivateDirectory(folder);
    await ensurePrivateDirectory(join(folder, 'storage'));
    const logs = new RawLogStore({ rootDir: join(folder, 'logs') });
    const store = new SharingStore(folder, identity, logs);
    await store.renew(expiresAt);
    return store;
  }

  belongsTo = ({ scope, epoch }: GrantIdentity): boolean =>
    this.identity.scope === scope && this.identity.epoch === epoch;

  async renew(expiresAt: number): Promise<void> {
    const record: SharingGrantRecord = { policy: DIAGNOSTICS_POLICY, expiresAt };
    await writePrivateFileAtomically(join(this.folder, 'consent.json'), JSON.stringify(record));
    this.expiresAt = expiresAt;
  }

  /** Closes the log files without deleting them, so that the next start can continue them. */
  suspend = (): Promise<void> => this.logs.close();

  async purge(): Promise<void> {
    await this.logs.close(true);
    await remove(this.folder);
  }
}
