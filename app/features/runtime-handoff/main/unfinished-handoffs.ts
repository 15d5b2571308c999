/*
 * Keeps one JSON record per chat on disk while its move is under way, and uses leftover records to
 * cancel moves that were cut off. `note` writes the record and `end` removes it, or keeps it and
 * starts a timer when the service could not be told. A recovery pass reads the records, asks the
 * service for each chat's status, cancels what is still being secured and then deletes the record.
 * The `underWay` set separates moves of this process from leftovers, so recovery leaves running
 * moves alone.
 */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { getErrorMessage } from '../../../../base/common/message-of';
import { getRetryDelayMs } from '../../../../base/common/retry-delay';
import { readFileIfPresent, removeFileIfPresent } from '../../../../base/node/private-file';
import {
  callHandoffService,
  getHandoffApiPath,
  getHandoffStatus,
  RECOVERY_REQUEST_TIMEOUT_MS,
} from './call-handoff-service';
import type { RuntimeHandoffIpcOptions } from './handoff-options';
import { statePath, writeHandoffRecord } from './source-state';

interface UnfinishedHandoff {
  apiBaseUrl: string;
  accountId: string | null;
  conversationId: string;
  /** Null until the cloud service has assigned an ID. */
  handoffId: string | null;
}

type OpenMovesOptions = Pick<
  RuntimeHandoffIpcOptions,
  'apiBaseUrl' | 'getAccessToken' | 'getManagedAccountId' | 'gitStateDirectory'
>;

/**
 * `fileOf` appends this ending and `read` filters by it, so both must use the same value for
 * records to be found again.
 */
const FILE_EXTENSION = '.open.json';

/**
 * Text that can't be parsed gives an empty list, which `flatMap` drops, so one damaged record
 * doesn't block recovery of the others.
 */
function movesIn(text: string | null): UnfinishedHandoff[] {
  try {
    return [JSON.parse(text ?? '')];
  } catch {
    return [];
  }
}

/** Cancels a handoff that the cloud service is still preparing. Returns whether the service has confirmed this. */
export async function cancelHandoff(
  apiBaseUrl: string,
  accessToken: string,
  { conversationId, handoffId }: Pick<UnfinishedHandoff, 'conversationId' | 'handoffId'>,
): Promise<boolean> {
  const { ok } = await callHandoffService(
    apiBaseUrl,
    `${getHandoffApiPath(conversationId)}/abort-securing`,
    {
      operation: 'Cloud handoff recovery',
      method: 'POST',
      headers: { 'X-Handoff-ID': handoffId ?? '' },
      timeoutMs: RECOVERY_REQUEST_TIMEOUT_MS,
      accessToken,
    },
  );
  return ok;
}

/**
 * Stores which chats are being moved to the cloud. A chat can't work anywhere during its move. If the application exits
 * during the move, the move is canceled after the application's next start.
 */
export class UnfinishedHandoffs {
  private readonly underWay = new Set<string>();
  private timer: ReturnType<typeof setTimeout> | undefined;
  private failures = 0;
  private isClosed = false;

  constructor(private readonly options: OpenMovesOptions) {}

  async note(conversationId: string, handoffId: string | null): Promise<void> {
    // Marked before the first `await`, so that a recovery pass running at the same time already
    // skips this chat when its record appears.
    this.underWay.add(conversationId);
    const { apiBaseUrl, gitStateDirectory, getManagedAccountId } = this.options;
    const move: UnfinishedHandoff = {
      apiBaseUrl,
      accountId: getManagedAccountId(),
      conversationId,
      handoffId,
    };
    // The file name depends on the chat and not on the handoff ID, so a later call with the
    // assigned ID uses the same path.
    await writeHandoffRecord(gitStateDirectory, this.fileOf(conversationId), move);
  }

  /** Records that a handoff has ended. `isReported` is false if the cloud service could not be told. */
  async end(conversationId: string, isReported: boolean): Promise<void> {
    // Must come before the cancellation is scheduled, because recovery ignores chats that are in
    // this set.
    this.underWay.delete(conversationId);
    // If the removal fails, the record stays and a later recovery pass deals with it.
    if (isReported) await removeFileIfPresent(this.fileOf(conversationId)).catch(() => {});
    else this.scheduleCancellation();
  }

  cancelInterruptedHandoffs = async (): Promise<void> => {
    // A pass that is started directly replaces a waiting retry.
    clearTimeout(this.timer);
    try {
      // Chats are handled one after another, and the first error ends the pass. Records already
      // dealt with are gone by then, so the retry continues with the rest.
      for (const move of await this.read()) await this.cancelInterruptedHandoff(move);
      this.failures = 0;
    } catch (error) {
      console.warn(
        '[runtime-handoff] an interrupted move could not be undone:',
        getErrorMessage(error),
      );
      this.scheduleCancellation();
    }
  };

  close(): void {
    // Clearing the timer doesn't stop a pass that is already running. The flag keeps that pass
    // from setting a new timer when it fails.
    this.isClosed = true;
    clearTimeout(this.timer);
  }

  private fileOf(conversationId: string): string {
    const { apiBaseUrl, gitStateDirectory } = this.options;
    return statePath(gitStateDirectory, apiBaseUrl, conversationId) + FILE_EXTENSION;
  }

  private scheduleCancellation(): void {
    if (this.isClosed) return;
    // Counted before the delay is computed, so the first retry uses 1. A successful pass sets the
    // count back to 0.
    this.failures += 1;
    clearTimeout(this.timer);
    this.timer = setTimeout(
      () => void this.cancelInterruptedHandoffs(),
      getRetryDelayMs(this.failures),
    );
  }

  private async read(): Promise<UnfinishedHandoff[]> {
    const { apiBaseUrl, gitStateDirectory: folder } = this.options;
    // A folder that can't be read, for example because it doesn't exist yet, counts as having no
    // records.
    const names = await readdir(folder).catch(() => []);
    const texts = names
      .filter((name) => name.endsWith(FILE_EXTENSION))
      .map((name) => readFileIfPresent(join(folder, name)));
    const moves = (await Promise.all(texts)).flatMap(movesIn);
    // Records for another service address stay on disk untouched.
    return moves.filter(
      (move) => move.apiBaseUrl === apiBaseUrl && !this.underWay.has(move.conversationId),
    );
  }

  private async cancelInterruptedHandoff({
    accountId,
    conversationId,
    handoffId,
  }: UnfinishedHandoff): Promise<void> {
    const { apiBaseUrl, getAccessToken, getManagedAccountId } = this.options;
    const accessToken = await getAccessToken();
    // Throwing keeps the record and leads to a retry, by which time a user may have signed in.
    if (!accessToken) throw new Error('No user is signed in.');
    // A move of another account is skipped without an error, and its record stays for a pass under
    // that account.
    if (accountId !== getManagedAccountId()) return;
    const answer = await callHandoffService(
      apiBaseUrl,
      `${getHandoffApiPath(conversationId)}/status`,
      {
        operation: 'Cloud handoff status recovery',
        timeoutMs: RECOVERY_REQUEST_TIMEOUT_MS,
        accessToken,
      },
    );
    const status = getHandoffStatus(answer);
    // Status 404 means that the chat was deleted, so there is nothing to cancel.
    if (!status && answer.status !== 404) throw new Error(`Status ${answer.status}.`);
    // A record without an ID matches whichever handoff is being secured. With a recorded `h1` and
    // a reported `h2`, nothing is canceled and just the record is removed.
    const isOpen = status?.phase === 'securing' && (!handoffId || status.handoff_id === handoffId);
    // Checked again because a new move of this chat may have begun during the requests above.
    if (isOpen && !this.underWay.has(conversationId)) {
      const move = { conversationId, handoffId: status.handoff_id ?? '' };
      if (!(await cancelHandoff(apiBaseUrl, accessToken, move))) throw new Error('Refused.');
    }
    // A new move would use the same file, so deleting it now would lose that move's record.
    if (!this.underWay.has(conversationId)) await removeFileIfPresent(this.fileOf(conversationId));
  }
}
