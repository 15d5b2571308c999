import { readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { getErrorMessage } from '../../../base/common/message-of';
import {
  ensurePrivateDirectory,
  writePrivateFileAtomically,
} from '../../../base/node/private-file';
import type { MachineCredentialDetection } from '../../shared/channels/credentials';
import type { MachineCacheState } from '../backend/credentials/credential-manager';
import type { AccountPaths } from './account-paths';

/**
 * Stores which sign-ins were found on this computer, so that the application can use them immediately at its next
 * start. Also writes two files that only help with troubleshooting: the times of the detection, and the credentials
 * that agents use.
 */
export interface SignInDetectionStorage {
  readMachineDetectionState(accountId: string): Promise<MachineCredentialDetection | null>;
  /** Logs an error instead of rejecting, because detection also works without this file. */
  writeMachineDetectionState(
    accountId: string,
    detection: MachineCredentialDetection,
  ): Promise<void>;
  writeMachineCacheState(accountId: string, state: MachineCacheState): Promise<void>;
}

async function writeJson(path: string, content: object): Promise<void> {
  await ensurePrivateDirectory(dirname(path));
  await writePrivateFileAtomically(path, JSON.stringify(content, null, 2));
}

/**
 * Stores which sign-ins to Claude Code and Codex were detected on this computer. `detection.json` is the only file that
 * the application reads; `meta.json` and `cache.json` are for troubleshooting.
 */
export function createDetectedSignInStorage(accountPaths: AccountPaths): SignInDetectionStorage {
  return {
    async readMachineDetectionState(accountId) {
      try {
        return JSON.parse(
          await readFile(await accountPaths.machineDetectionPath(accountId), 'utf8'),
        );
      } catch {
        return null;
      }
    },
    async writeMachineDetectionState(accountId, detection) {
      const { checked_at } = detection;
      const updated_at = new Date().toISOString();
      try {
        await writeJson(await accountPaths.machineDetectionPath(accountId), detection);
        const meta = { account_id: accountId, checked_at, updated_at };
        await writeJson(await accountPaths.machineMetaPath(accountId), meta);
      } catch (error) {
        console.warn('[credentials] Could not keep the machine detection:', getErrorMessage(error));
      }
    },
    async writeMachineCacheState(accountId, state) {
      const { active_coding_source, coding_ready, conversation_ready } = state;
      await writeJson(await accountPaths.machineCachePath(accountId), {
        active_coding_source,
        coding_ready,
        conversation_ready,
        updated_at: new Date().toISOString(),
      });
    },
  };
}
