import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { hostname } from 'node:os';
import { join } from 'node:path';
import { z } from 'zod';

const LONGEST_DEVICE_NAME = 128;
const NAMELESS_DEVICE = 'My computer';

const stored = z.object({
  machineId: z.string().catch(''),
  sessionId: z.string().nullable().catch(null),
  userId: z.string().nullable().catch(null),
  metadata: z.record(z.string(), z.unknown()).catch({}),
});

export interface SessionStorageOptions {
  userDataPath: string;
  storeName?: string;
  hostName?: () => string;
}

/** What this installation is known by, and which account its agent runtime last worked for. */
export class SessionStorage {
  private readonly path: string;
  private readonly hostName: () => string;
  private values: z.infer<typeof stored>;

  constructor({
    userDataPath,
    storeName = 'vostrel-session',
    hostName = hostname,
  }: SessionStorageOptions) {
    this.path = join(userDataPath, `${storeName}.json`);
    this.hostName = hostName;
    this.values = stored.parse(this.read());
    if (!this.values.machineId) this.write({ machineId: randomUUID() });
  }

  getMachineId = (): string => this.values.machineId;
  getSessionId = (): string | null => this.values.sessionId;
  getUserId = (): string | null => this.values.userId;
  getMetadata = (): Record<string, unknown> => this.values.metadata;

  setSessionId(sessionId: string | null): void {
    this.write({ sessionId });
  }

  setUserId(userId: string | null): void {
    this.write({ userId });
  }

  setMetadataKey(key: string, value: unknown): void {
    this.write({ metadata: { ...this.values.metadata, [key]: value } });
  }

  /** Chosen once: it stays when the computer is renamed. */
  getDeviceName(): string {
    const { deviceName } = this.values.metadata;
    if (typeof deviceName === 'string' && deviceName) return deviceName;
    const name = this.hostName().trim().slice(0, LONGEST_DEVICE_NAME) || NAMELESS_DEVICE;
    this.setMetadataKey('deviceName', name);
    return name;
  }

  private read(): unknown {
    let text: string;
    try {
      text = readFileSync(this.path, 'utf8');
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ENOENT') return {};
      // A new identity in the place of one that cannot be read would part this device from its work.
      throw error;
    }
    try {
      return JSON.parse(text) ?? {};
    } catch {
      console.warn(`[session] ${this.path} is damaged; this device gets a new identity.`);
      return {};
    }
  }

  private write(change: Partial<z.infer<typeof stored>>): void {
    const values = { ...this.values, ...change };
    mkdirSync(join(this.path, '..'), { recursive: true });
    writeFileSync(`${this.path}.tmp`, JSON.stringify(values, null, 2), { mode: 0o600 });
    renameSync(`${this.path}.tmp`, this.path);
    this.values = values;
  }
}
