import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join, sep } from 'node:path';
import { getErrorMessage } from '../../../base/common/message-of';
import { createInstallScript } from './install-script';
import {
  createMacUpdateJournal,
  getUpdatesFolder,
  type MacUpdateJournal,
  type UpdateJournalStore,
} from './update-journal';

const INSTALL_FOLDER = 'mac-install-';

/** Starts the script as a detached process, which continues after the application has quit. Returns its process ID. */
export type SpawnInstallHelper = (scriptPath: string) => { pid?: number };

export const defaultSpawnInstallHelper: SpawnInstallHelper = (scriptPath) => {
  const helper = spawn('/bin/bash', [scriptPath], { detached: true, stdio: 'ignore' });
  // Ignores the error if the script can't be started. The caller notices that there is no process ID.
  helper.on('error', () => {});
  helper.unref();
  return { pid: helper.pid };
};

/** Returns the path of the application bundle that contains a program, or null if there is none. */
export function defaultResolveMacAppBundlePath(executable = process.execPath): string | null {
  const parts = executable.split(sep);
  const bundleIndex = parts.findLastIndex((part) => part.endsWith('.app'));
  return bundleIndex === -1 ? null : parts.slice(0, bundleIndex + 1).join(sep);
}

const removeIfGiven = (path: string | undefined) =>
  path ? rm(path, { recursive: true, force: true }).catch(() => {}) : undefined;

export async function cleanupMacUpdateJournalArtifacts(journal: MacUpdateJournal): Promise<void> {
  const { backupPath, stagingPath, helperScriptPath } = journal;
  await Promise.all([backupPath, stagingPath, helperScriptPath].map(removeIfGiven));
}

/**
 * Removes the folders of earlier update installations. Keeps the folder of the latest installation, whose progress is
 * recorded in `journal`.
 */
export async function pruneOrphanMacInstallDirs(
  userDataPath: string,
  journal: MacUpdateJournal | null,
): Promise<void> {
  const folder = getUpdatesFolder(userDataPath);
  const current = [journal?.stagingPath, journal?.helperScriptPath].filter(Boolean);
  const names = await readdir(folder).catch(() => []);
  const orphans = names
    .filter((name) => name.startsWith(INSTALL_FOLDER))
    .map((name) => join(folder, name))
    .filter((path) => !current.some((keptPath) => keptPath?.startsWith(path + sep)));
  await Promise.all(orphans.map(removeIfGiven));
}

export interface MacUpdateInstallOptions {
  targetVersion: string;
  artifactPath: string;
  appBundlePath: string;
  /** The application's bundle identifier, which the new version must have as well. */
  applicationId: string;
  parentPid: number;
  attempt: number;
  workFolder: string;
  journalStore: UpdateJournalStore;
  spawnInstallHelper: SpawnInstallHelper;
  toolFolders?: string;
}

export type InstallStart = { success: true } | { success: false; error: string };

/** Prepares the installation of an update, and starts a script that carries it out once the application has quit. */
export async function startMacUpdateInstall(
  options: MacUpdateInstallOptions,
): Promise<InstallStart> {
  const { targetVersion, artifactPath, appBundlePath, parentPid, attempt, journalStore } = options;
  if (!existsSync(artifactPath)) {
    return { success: false, error: `Update file not found: ${artifactPath}` };
  }
  if (!existsSync(appBundlePath)) {
    return { success: false, error: `App bundle not found: ${appBundlePath}` };
  }
  const startedAt = new Date();
  const installId = `${parentPid}-${startedAt.getTime()}`;
  const safeVersion = targetVersion.replace(/[^A-Za-z0-9._-]/g, '_');
  const installFolder = join(options.workFolder, `${INSTALL_FOLDER}${safeVersion}-${installId}`);
  const bundleName = basename(appBundlePath);
  const record = {
    phase: 'installing' as const,
    targetVersion,
    artifactPath,
    appBundlePath,
    attempt,
    backupPath: join(
      dirname(appBundlePath),
      `${bundleName}.update-backup-${safeVersion}-${installId}`,
    ),
    stagingPath: join(installFolder, 'staging'),
    helperScriptPath: join(installFolder, 'install.sh'),
    startedAt: startedAt.toISOString(),
  };
  try {
    await mkdir(installFolder, { recursive: true, mode: 0o700 });
    await journalStore.write(createMacUpdateJournal(record));
    const script = createInstallScript({
      ...record,
      journalPath: journalStore.filePath,
      newAppPath: `${appBundlePath}.update-new-${installId}`,
      installFolder,
      bundleIdentifier: options.applicationId,
      parentPid,
      toolFolders: options.toolFolders,
    });
    await writeFile(record.helperScriptPath, script, { mode: 0o700 });
    const { pid } = options.spawnInstallHelper(record.helperScriptPath);
    if (!pid) throw new Error('Could not start the update installer.');
    await journalStore
      .write(createMacUpdateJournal({ ...record, helperPid: pid }))
      .catch((error) => console.warn('[updater] failed to note the install script', error));
    return { success: true };
  } catch (error) {
    const journal = createMacUpdateJournal({ ...record, phase: 'downloaded' });
    await journalStore.write(journal).catch(() => {});
    return { success: false, error: getErrorMessage(error) };
  }
}
