import { createHash } from 'node:crypto';
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { writeFileAtomicallySync } from '../../../base/node/atomic-file';
import type { AuthUser } from '../../shared/channels/auth';

/** Who was signed in last, so that the window can greet them before the network answers. */
export interface DesktopProfile {
  user: AuthUser;
  /** Of the access token that the user's record came with. */
  tokenIdentity: string;
}

export interface DesktopProfileStorage {
  readProfile(): DesktopProfile | null;
  /** Null forgets the profile. */
  writeProfile(profile: DesktopProfile | null): void;
}

const storedProfile = z.object({
  user: z.looseObject({ id: z.string().min(1), primary_email: z.string() }),
  tokenIdentity: z.string().min(1),
});

/** Each cloud service has a profile of its own. */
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
