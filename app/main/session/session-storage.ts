import { createHash, randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { dirname, join } from 'node:path';
import { z } from 'zod';
import { getErrorMessage } from '../../../base/common/message-of';
import { writeFileAtomicallySync } from '../../../base/node/atomic-file';

const LONGEST_DEVICE_NAME = 128;
const NAMELESS_DEVICE = 'My computer';
/** Matches the device's ID. The ID comes first in the file, so even a truncated file still contains it. */
const MACHINE_ID = /"machineId": "([0-9a-f-]{36})"/;
const ID = /^[0-9a-f-]{36}$/;

const stored = z.object({
  machineId: z.string().catch(''),
  sessionId: z.string().nullable().catch(null),
  userId: z.string().nullable().catch(null),
  metadata: z.record(z.string(), z.unknown()).catch({}),
});

export interface SessionStorageOptions {
  userDataPath: string;
  homeFolder: string;
  storeName?: string;
  hostName?: () => string;
}

/** Stores the ID and name of this computer, and the account for which the agent runtime was last started. */
export class SessionStorage {
  private readonly path: string;
  /**
   * The path of a file with a copy of the device's ID. The file is outside the user-data folder, because people delete
   * that folder to start afresh.
   */
  private readonly idPath: string;
  private readonly hostName: () => string;
  private values: z.infer<typeof stored>;

  constructor({
    userDataPath,
    homeFolder,
    storeName = 'vostrel-session',
    hostName = hostname,
  }: SessionStorageOptions) {
    this.path = join(userDataPath, `${storeName}.json`);
    const folderName = createHash('sha256').update(this.path).digest('hex').slice(0, 32);
    this.idPath = join(homeFolder, '.vostrel', 'devices', folderName);
    this.hostName = hostName;
    this.values = this.read();
    const keptId = this.readKeptId();
    if (!this.values.machineId) this.write({ machineId: keptId ?? randomUUID() });
    if (keptId !== this.values.machineId) this.keepId();
  }

  getMachineId = (): string => this.values.machineId;
  getSessionId = (): string | null => this.values.sessionId;
  getUserId = (): string | null => this.values.userId;

  setSessionId(sessionId: string | null): void {
    this.write({ sessionId });
  }

  setUserId(userId: string | null): void {
    this.write({ userId });
  }

  setMetadataKey(key: string, value: unknown): void {
    this.write({ metadata: { ...this.values.metadata, [key]: value } });
  }

  /** Returns the device's name. It is chosen once, and stays the same when the computer is renamed. */
  getDeviceName(): string {
    const { deviceName } = this.values.metadata;
    if (typeof deviceName === 'string' && deviceName) return deviceName;
    const name = this.hostName().trim().slice(0, LONGEST_DEVICE_NAME) || NAMELESS_DEVICE;
    try {
      this.setMetadataKey('deviceName', name);
    } catch (error) {
      console.warn('[session] could not store the device name', getErrorMessage(error));
    }
    return name;
  }

  private read(): z.infer<typeof stored> {
    let text = '{}';
    try {
      text = readFileSync(this.path, 'utf8');
    } catch (error) {
      // Throws an error if the file exists but can't be read. Continuing without the file could create a new device ID,
      // which would cut this computer off from its chats.
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') {
        throw new Error(`${this.path} cannot be read: ${getErrorMessage(error)}`);
      }
    }
    try {
      return stored.parse(JSON.parse(text));
    } catch {
      // Tries to find the device's ID in the damaged file, because a new ID would cut this computer off from its chats.
      const [, machineId] = MACHINE_ID.exec(text) ?? [];
      console.warn(
        `[session] ${this.path} is damaged. Only this device's ID may have been recovered.`,
      );
      return stored.parse({ machineId });
    }
  }

  private readKeptId(): string | null {
    try {
      const id = readFileSync(this.idPath, 'utf8');
      return ID.test(id) ? id : null;
    } catch {
      return null;
    }
  }

  private keepId(): void {
    try {
      mkdirSync(dirname(this.idPath), { recursive: true, mode: 0o700 });
      writeFileAtomicallySync(this.idPath, this.values.machineId, 0o600);
    } catch (error) {
      console.warn('[session] could not back up the device’s ID', getErrorMessage(error));
    }
  }

  private write(change: Partial<z.infer<typeof stored>>): void {
    const values = { ...this.values, ...change };
    try {
      mkdirSync(dirname(this.path), { recursive: true });
      writeFileAtomicallySync(this.path, JSON.stringify(values, null, 2), 0o600);
    } catch (error) {
      throw new Error(`${this.path} cannot be written: ${getErrorMessage(error)}`);
    }
    this.values = values;
  }
}
