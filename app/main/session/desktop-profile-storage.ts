import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { writeFileAtomicallySync } from '../../../base/node/atomic-file';
import type { AuthUser } from '../../shared/channels/auth';

/** The profile of the user who was signed in last. The window displays it until the cloud service has responded. */
export interface DesktopProfile {
  user: AuthUser;
  /** Identifies the account to which the profile belongs. It is taken from the access token. */
  tokenIdentity: string;
}

export interface DesktopProfileStorage {
  readProfile(): DesktopProfile | null;
  /** Stores the profile, or deletes the stored one if it is null. */
  writeProfile(profile: DesktopProfile | null): void;
}

const storedProfile = z.object({
  user: z.looseObject({ id: z.string().min(1), primary_email: z.string() }),
  tokenIdentity: z.string().min(1),
});

/** Returns the storage for the last user's profile. Each cloud service has a separate one. */
export function desktopProfileStorage(userData: string, apiBase: string): DesktopProfileStorage {
  const folder = join(userData, 'secrets');
  const service = createHash('sha256').update(apiBase.replace(/\/+$/, '')).digest('hex');
  const path = join(folder, `desktop-profile-${service}.json`);
  return {
    readProfile() {
      try {
        return storedProfile.parse(JSON.parse(readFileSync(path, 'utf8')));
      } catch {
        return null;
      }
    },
    writeProfile(profile) {
      if (!profile) {
        rmSync(path, { force: true });
        return;
      }
      mkdirSync(folder, { recursive: true, mode: 0o700 });
      writeFileAtomicallySync(path, JSON.stringify(profile), 0o600);
    },
  };
}
