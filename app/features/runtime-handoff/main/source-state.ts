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

/** What a return has to know of the move before it. */
export interface HandoffSourceState {
  source_transport: 'github' | 'forgejo';
  forge_project_id?: string;
  managed_account_id?: string;
  source_handoff_id: string;
  /** The checkout. */
  project: string;
  /** The commit that left this computer. */
  base_sha: string;
  /** What was pushed or checked out last. */
  revision: HandoffRevision;
  /** The private files as they were sent or installed last. */
  secrets: SecretBaseline;
  /** While they are being installed: what was there, and what comes. */
  installing?: UnfinishedInstallation;
  /** The cloud's preview, kept while its sandbox ends; absent until it was read. */
  return_preview_config?: PortablePreviewConfig | null;
}

/** Another cloud service, or another conversation, has another file. */
export function statePath(folder: string, apiBaseUrl: string, key: string): string {
  const name = createHash('sha256')
    .update(JSON.stringify([apiBaseUrl, key]))
    .digest('hex');
  return join(folder, `${name}.json`);
}

export async function writeHandoffFile(folder: string, file: string, value: object) {
  await ensurePrivateDirectory(folder);
  await writePrivateFileAtomically(file, JSON.stringify(value));
}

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
