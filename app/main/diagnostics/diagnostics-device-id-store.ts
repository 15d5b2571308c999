import { createHmac, randomBytes, randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { z } from 'zod';
import { SharedFlights } from '../../../base/common/single-flight';
import {
  ensurePrivateDirectory,
  writePrivateFileAtomically,
} from '../../../base/node/private-file';
import { readJsonFile } from '../read-json-file';

const deviceRecord = z.object({
  version: z.literal(1),
  deviceId: z.string().min(1),
  installKey: z.string().min(1),
});
type DiagnosticsDeviceRecord = z.output<typeof deviceRecord>;

/** Stores the ID that identifies this installation to the cloud service, and the key for hashing account IDs. */
export class DiagnosticsDeviceIdStore {
  private readonly path: string;
  private readonly reads = new SharedFlights<DiagnosticsDeviceRecord>();

  constructor(private readonly folder: string) {
    this.path = join(folder, 'device.json');
  }

  getDeviceId = async (): Promise<string> => (await this.record()).deviceId;

  /**
   * Returns a hash that identifies an account on this computer. Without this computer's key, nobody can find out which
   * account it is.
   */
  accountScope = async (subject: string): Promise<string> => {
    const { installKey } = await this.record();
    return createHmac('sha256', Buffer.from(installKey, 'base64')).update(subject).digest('hex');
  };

  /** Simultaneous calls share one read, because each of them could otherwise create a different device ID. */
  private record = () =>
    this.reads.run(
      'record',
      async () => (await readJsonFile(this.path, deviceRecord)) ?? this.renew(),
    );

  private async renew(): Promise<DiagnosticsDeviceRecord> {
    const record: DiagnosticsDeviceRecord = {
      version: 1,
      deviceId: randomUUID(),
      installKey: randomBytes(32).toString('base64'),
    };
    await ensurePrivateDirectory(this.folder);
    await writePrivateFileAtomically(this.path, JSON.stringify(record));
    return record;
  }
}
