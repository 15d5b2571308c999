import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import {
  ensurePrivateDirectory,
  removeFileIfPresent,
  writePrivateFileAtomically,
} from '../../../base/node/private-file';
import { readJsonFile } from '../read-json-file';

const JOURNAL_SCHEMA_VERSION = 1;
/** How long an installation counts as running if the process ID of its script is unknown. */
const INSTALL_IN_PROGRESS_WINDOW_MS = 2 * 60 * 1000;
const LIVE_HELPER_MAX_MS = 30 * 60 * 1000;

const updateJournal = z.looseObject({
  schemaVersion: z.literal(JOURNAL_SCHEMA_VERSION),
  phase: z.enum(['downloaded', 'installing', 'installed', 'failed', 'rolled-back']),
  targetVersion: z.string(),
  artifactPath: z.string(),
  updatedAt: z.string(),
  attempt: z.number(),
  appBundlePath: z.string().optional(),
  backupPath: z.string().optional(),
  stagingPath: z.string().optional(),
  helperScriptPath: z.string().optional(),
  helperPid: z.number().optional(),
  startedAt: z.string().optional(),
  error: z.string().optional(),
});
/** The progress of an installation. It is also written by the install script. */
export type MacUpdateJournal = z.output<typeof updateJournal>;

export const createMacUpdateJournal = (
  record: Omit<MacUpdateJournal, 'schemaVersion' | 'updatedAt'>,
): MacUpdateJournal => {
  const givenEntries = Object.entries(record).filter(([, value]) => value);
  return updateJournal.parse({
    ...Object.fromEntries(givenEntries),
    schemaVersion: JOURNAL_SCHEMA_VERSION,
    updatedAt: new Date().toISOString(),
  });
};

export interface UpdateJournalStore {
  readonly filePath: string;
  read(): Promise<MacUpdateJournal | null>;
  write(journal: MacUpdateJournal): Promise<void>;
  clear(): Promise<void>;
}

export const getUpdatesFolder = (userDataPath: string): string => join(userDataPath, 'updates');

/** Stores the progress of an update installation in a file, so that the next start can finish it or clean up. */
export function createFileAppUpdateJournalStore(userDataPath: string): UpdateJournalStore {
  const folder = getUpdatesFolder(userDataPath);
  const filePath = join(folder, 'mac-update-journal.json');
  return {
    filePath,
    read: () => readJsonFile(filePath, updateJournal),
    async write(journal) {
      await ensurePrivateDirectory(folder);
      await writePrivateFileAtomically(filePath, `${JSON.stringify(journal, null, 2)}\n`);
    },
    clear: () => removeFileIfPresent(filePath).catch(() => {}),
  };
}

function isProcessAlive(id: number): boolean {
  try {
    process.kill(id, 0);
    return true;
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
}

/**
 * Returns whether this process must exit because an update is being installed. The new version is started afterwards by
 * the install script.
 */
export const isUpdateBeingInstalled = async (userDataPath: string): Promise<boolean> =>
  isMacInstallInProgress(await createFileAppUpdateJournalStore(userDataPath).read(), Date.now());

/** Returns whether an install script is about to replace this application. */
export function isMacInstallInProgress(journal: MacUpdateJournal | null, now: number): boolean {
  if (journal?.phase !== 'installing' || !journal.helperScriptPath) return false;
  const age = now - Date.parse(journal.updatedAt);
  if (Number.isNaN(age) || !existsSync(journal.helperScriptPath)) return false;
  return journal.helperPid
    ? age < LIVE_HELPER_MAX_MS && isProcessAlive(journal.helperPid)
    : age < INSTALL_IN_PROGRESS_WINDOW_MS;
}
