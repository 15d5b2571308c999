import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { isRecord } from '../../../../base/common/is-record';
import { hasText } from '../../../../base/common/non-empty-text';
import { isSameFolder } from '../../../../base/node/canonical-path';
import {
  ensurePrivateDirectory,
  readFileIfPresent,
  writePrivateFileAtomically,
} from '../../../../base/node/private-file';
import type { HandoffRevision } from '../../../shared/runtime-handoff';
import type { PortablePreviewConfig } from '../contract/runtime-handoff';
import type { SecretBaseline, UnfinishedInstallation } from './private-files/private-inventory';

export interface HandoffSourceState {
  source_transport: 'github' | 'forgejo';
  forge_project_id?: string;
  managed_account_id?: string;
  source_handoff_id: string;
  /** The folder of the checkout. */
  project: string;
  base_sha: string;
  /** The revision that was last pushed or checked out. */
  revision: HandoffRevision;
  /** The digests of private files such as `.env` at their last transfer to or from the cloud. */
  secrets: SecretBaseline;
  /** The private files that are being installed at the moment, with their old and new digests. */
  installing?: UnfinishedInstallation;
  /**
   * The configuration of the preview in the cloud. It is saved here, because it can't be read after the cloud sandbox
   * has ended.
   */
  return_preview_config?: PortablePreviewConfig | null;
}

export function statePath(folder: string, apiBaseUrl: string, key: string): string {
  const name = createHash('sha256')
    .update(JSON.stringify([apiBaseUrl, key]))
    .digest('hex');
  return join(folder, `${name}.json`);
}

export async function writeHandoffRecord(folder: string, path: string, record: object) {
  await ensurePrivateDirectory(folder);
  await writePrivateFileAtomically(path, JSON.stringify(record));
}

/**
 * Reads the data that was saved when the checkout's chat was handed over. Throws if it is missing or belongs to another
 * checkout.
 */
export async function loadState(file: string, checkout: string): Promise<HandoffSourceState> {
  const read = async (): Promise<unknown> => JSON.parse((await readFileIfPresent(file)) ?? '');
  const state = await read().catch((cause) => {
    throw new Error(
      'The saved GitHub handoff is unavailable on this computer. Reconnect the original checkout before returning.',
      { cause },
    );
  });
  const isOfCheckout =
    isRecord(state) &&
    typeof state.project === 'string' &&
    isSameFolder(state.project, checkout) &&
    isRecord(state.revision) &&
    hasText(state.source_handoff_id);
  if (!isOfCheckout) {
    throw new Error('The original GitHub checkout is required to return locally.');
  }
  return state as unknown as HandoffSourceState;
}
