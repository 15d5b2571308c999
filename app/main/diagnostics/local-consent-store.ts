import { join } from 'node:path';
import {
  ensurePrivateDirectory,
  removeFileIfPresent,
  writePrivateFileAtomically,
} from '../../../base/node/private-file';
import { readJsonFile } from '../read-json-file';
import { type LocalConsentRecord, localConsentRecord, NO_CONSENT } from './consent-record';

/**
 * Stores whether an account has agreed to share diagnostic logs. Each account has its own file, which is named after
 * the hashed account ID.
 */
export class LocalConsentStore {
  constructor(private readonly folder: string) {}

  read = async (scope: string): Promise<LocalConsentRecord> =>
    (await readJsonFile(this.path(scope), localConsentRecord)) ?? NO_CONSENT;

  async write(scope: string, record: LocalConsentRecord): Promise<void> {
    await ensurePrivateDirectory(this.folder);
    await writePrivateFileAtomically(this.path(scope), JSON.stringify(record));
  }

  remove = (scope: string): Promise<void> => removeFileIfPresent(this.path(scope));

  private path = (scope: string) => join(this.folder, `${scope}.json`);
}
